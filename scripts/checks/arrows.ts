import { posix } from 'node:path'
import { isTest, within } from '../project-files.ts'

interface Arrow {
  of: string
  /** What it may import beside the files of its own area. */
  from: string[]
  /** Of what it may use only the types. */
  types?: string[]
}

const EVERYONE = ['host', 'platform', 'runtime/app-sync', 'package.json']
const SERVICE = ['host/core', 'host/workspaces/paths.ts', 'runtime/app-sync']
const NEIGHBOURS = ['host', 'platform']

/** The first line that fits a file counts. A file that none fits is an error, so a new folder gets its line. */
const ARROWS: Arrow[] = [
  { of: 'runtime/app-sync', from: [] },
  { of: 'platform', from: [] },
  {
    of: 'shell',
    from: ['shell', 'runtime/app-sync/protocol/invite-code.mts', 'host/core/environment-fault.ts'],
    types: ['host/core'],
  },
  { of: 'host/core', from: ['runtime/app-sync', 'platform/desktop/json-chunks.ts', 'package.json'] },
  { of: 'host/app/main.ts', from: EVERYONE },
  { of: 'host/app/start', from: EVERYONE },
  { of: 'host/workspaces/kernel', from: EVERYONE },
  { of: 'host/workspaces/channels', from: EVERYONE },
  // Sharing is three layers, each built on those before it.
  {
    of: 'host/membership',
    from: [...SERVICE, 'host/mesh/mesh-error.ts', 'host/mesh/app-bridge/sync-capability.ts'],
    types: NEIGHBOURS,
  },
  { of: 'host/mesh', from: [...SERVICE, 'host/membership'], types: NEIGHBOURS },
  { of: 'host/collaboration', from: [...SERVICE, 'host/membership', 'host/mesh'], types: NEIGHBOURS },
  { of: 'host', from: SERVICE, types: NEIGHBOURS },
  { of: 'workspace-template', from: ['workspace-template'] },
  { of: 'design-packs', from: ['design-packs'] },
]

const IMPORT =
  /^(?:import|export)\s+(type\s)?(?:[^'"]*?\sfrom\s+)?['"](\.[^'"]+)['"]|\bimport\(['"](\.[^'"]+)['"]\)/gm

/** Tests, measurements and build scripts may import anything, and no product file imports them. */
const isScaffolding = (file: string) =>
  isTest(file) || file.includes('/testing/') || within(file, 'tests') || within(file, 'scripts')

/** Such as `host/runtime` or `platform/desktop`. */
const areaOf = (file: string) => file.split('/').slice(0, 2).join('/')

/** What is wrong with the imports of one source file. */
export function wrongImports(file: string, text: string): string[] {
  if (isScaffolding(file)) return []
  const arrow = ARROWS.find(({ of }) => within(file, of))
  if (!arrow) return [`${file} lies in a folder that has no import rule`]
  return [...text.matchAll(IMPORT)].flatMap(([, isType, declared, dynamic]) => {
    const target = posix.join(posix.dirname(file), declared ?? dynamic ?? '')
    const allowed = [areaOf(file), ...arrow.from, ...(isType ? (arrow.types ?? []) : [])]
    const fits = !isScaffolding(target) && allowed.some((folder) => within(target, folder))
    return fits ? [] : [`${file} imports ${target}`]
  })
}
