/*
 * Lists the project's files and answers simple questions about their paths, which use forward
 * slashes and have no leading one.
 */
import { readdirSync } from 'node:fs'
import { dirname, join, posix } from 'node:path'
import { GENERATED } from './setup/programs.mjs'

export const root = dirname(import.meta.dirname)

/** Every file of the project that is not generated, relative to its root. */
export function projectFiles(folder = ''): string[] {
  // Names in `GENERATED` are skipped at every depth.
  return readdirSync(join(root, folder), { withFileTypes: true })
    .filter(({ name }) => !GENERATED.has(name))
    .flatMap((entry) => {
      const path = posix.join(folder, entry.name)
      return entry.isDirectory() ? projectFiles(path) : [path]
    })
}

export const isTest = (file: string) => /\.test\.m?[jt]s$/.test(file)

/**
 * The slash keeps `hosts/a.ts` from counting as within `host`.
 */
export const within = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`)
