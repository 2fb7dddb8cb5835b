import { execFile } from 'node:child_process'
import { appendFileSync, globSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { imageFiles } from '../../../platform/guest-image/signed-archive.ts'
import { waitForLock } from './held-lock.ts'
import { CACHE, DIST, REGISTRY_NAME } from './places.ts'

const HOME = join(CACHE, 'closed-world')
const IMAGES = join(HOME, 'cache', 'images')

/**
 * Unpacks the guest image once for all worlds, and points its npm at the stand-in registry. So no app
 * needs an `.npmrc`, not even one that Quorlin itself creates, copies or receives.
 */
export async function unpackImage(): Promise<void> {
  const folder = join(DIST, 'runtime', 'guest-image')
  const { archive, release } = imageFiles(process.arch === 'arm64' ? 'arm64' : 'x64')
  const { imageReference } = JSON.parse(readFileSync(join(folder, release), 'utf8'))
  const helper = join(DIST, 'sandbox', `microsandbox-linux-${process.arch}-gnu`, 'bin', 'msb')
  const load = ['load', '--input', join(folder, archive), '--tag', imageReference, '--quiet']

  using _lock = await waitForLock(join(HOME, 'lock'))
  await promisify(execFile)(helper, load, { env: { PATH: process.env.PATH, MSB_HOME: HOME } })
  const line = `registry=http://${REGISTRY_NAME}/\n`
  for (const file of globSync(join(IMAGES, '*/system/*/usr/local/etc/npmrc'))) {
    if (!readFileSync(file, 'utf8').includes(line)) appendFileSync(file, line)
  }
}

/** Makes a new sandbox home find the image unpacked. */
export function shareUnpackedImage(sandboxHome: string): void {
  mkdirSync(join(sandboxHome, 'cache'), { recursive: true, mode: 0o700 })
  symlinkSync(IMAGES, join(sandboxHome, 'cache', 'images'))
}
