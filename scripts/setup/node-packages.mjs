import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { root, run, SetupFailure } from './programs.mjs'
import { onceFor } from './stamp.mjs'

export function installNodePackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  onceFor(join(root, 'node_modules', '.quorlin-lock'), lock, () => {
    console.log('Installing the npm packages…')
    const flags = ['--include=dev', '--include=optional', '--no-audit', '--no-fund', '--no-update-notifier']
    if (!run('npm', ['ci', ...flags])) {
      throw new SetupFailure('The npm packages could not be installed. The reason stands above.')
    }
  })
  linkNode()
}

/** A fixed place for Node 26, so that a shell can `exec` it and signals reach the application itself. */
function linkNode() {
  const link = join(root, 'dist', 'node')
  const target = `../node_modules/node-${process.platform}-${process.arch}/bin/node`
  if (!existsSync(join(root, 'dist', target))) {
    throw new SetupFailure(`Quorlin has no Node for ${process.platform} on ${process.arch}.`)
  }
  if (existsSync(link)) return
  mkdirSync(dirname(link), { recursive: true })
  rmSync(link, { force: true })
  symlinkSync(target, link)
}
