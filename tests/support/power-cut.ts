import { execFileSync } from 'node:child_process'
import { copyFileSync, truncateSync, writeFileSync } from 'node:fs'

const DISK_BYTES = 64 * 1024 * 1024

function mount(disk: string, folder: string): Disposable {
  execFileSync('mount', ['-o', 'loop', disk, folder])
  return { [Symbol.dispose]: () => void execFileSync('umount', [folder]) }
}

/**
 * Works in the empty `folder` on a disk of its own, and cuts the power at the end. Until it is disposed of, the folder
 * holds what was on the disk by then. Needs root.
 */
export async function cutPowerAfter(folder: string, work: () => Promise<unknown>): Promise<Disposable> {
  const [disk, left] = [`${folder}.disk`, `${folder}.left`]
  writeFileSync(disk, '')
  truncateSync(disk, DISK_BYTES)
  execFileSync('mkfs.ext4', ['-q', disk])
  {
    using _mounted = mount(disk, folder)
    await work()
    copyFileSync(disk, left)
  }
  return mount(left, folder)
}
