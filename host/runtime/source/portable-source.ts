import { basename } from 'node:path'

const EXCLUDED_NAMES = new Set([
  'node_modules',
  '.git',
  '.vite-cache',
  '.cache',
  '.parcel-cache',
  '.pnpm-store',
  '.turbo',
])

/** Front-end files, pictures and texts: the running server does not read them again after its start. */
const FRONTEND_ENDING =
  /\.(jsx|tsx|css|scss|sass|less|html|svg|png|jpg|jpeg|gif|webp|avif|ico|woff|woff2|ttf|otf|md)$/i

export function isExcludedName(name: string): boolean {
  return EXCLUDED_NAMES.has(name)
}

export function isEnvFileName(name: string): boolean {
  return name === '.env' || (name.startsWith('.env.') && !name.endsWith('.example'))
}

/** What a person would keep in version control: no installed packages, caches, logs or secrets. */
export function isPortableSourcePath(path: string): boolean {
  const name = basename(path)
  return !EXCLUDED_NAMES.has(name) && !isEnvFileName(name) && !/\.(log|pid)$/i.test(name)
}

/** What the app's page can show: neither the assistant's notes nor the tests. */
export function isShownSourcePath(path: string): boolean {
  return isPortableSourcePath(path) && path !== 'APP.md' && !/\.(test|spec)\.\w+$/.test(path)
}

/** What the app's server was started from. */
export function isBackendSourcePath(path: string): boolean {
  const portable = isPortableSourcePath(path) || isEnvFileName(basename(path))
  return portable && path.split(/[/\\]/, 1)[0] !== 'dist' && !FRONTEND_ENDING.test(path)
}
