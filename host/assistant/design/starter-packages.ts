import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { jsonFileText } from '../../core/files/json-file.ts'
import { readStarterPackage } from './app-package.ts'
import { knownSystemPackage, readStarterLock } from './apply-design-pack.ts'
import { designPackCatalog } from './design-catalog.ts'

/** The package files of a new app, byte for byte: of the template, with any Theme, then of each known system. */
export function starterPackageFiles(templateDir: string): Record<string, Buffer>[] {
  const template = readStarterPackage(templateDir)
  const systems = designPackCatalog().filter((pack) => pack.kind === 'known-system')
  return [
    Object.fromEntries(
      ['package.json', 'package-lock.json'].map((name) => [name, readFileSync(join(templateDir, name))]),
    ),
    ...systems.map((pack) => ({
      'package.json': Buffer.from(jsonFileText(knownSystemPackage(template, pack))),
      'package-lock.json': readStarterLock(pack),
    })),
  ]
}
