import { spawnSync } from 'node:child_process'
import { closeSync, constants, existsSync, mkdirSync, openSync } from 'node:fs'
import { dirname } from 'node:path'
import { until } from '../until.ts'

/** The kernel's lock on a file: it holds across process namespaces, and ends with this process however that ends. */
export function tryLock(path: string): Disposable | null {
  mkdirSync(dirname(path), { recursive: true })
  // In a folder that everyone shares, Linux refuses O_CREAT on another user's file.
  const file = openSync(path, existsSync(path) ? constants.O_RDONLY : constants.O_CREAT, 0o644)
  const { status, error } = spawnSync('flock', ['--nonblock', '3'], {
    stdio: ['ignore', 'ignore', 'inherit', file],
  })
  if (status === 0) return { [Symbol.dispose]: () => closeSync(file) }
  closeSync(file)
  if (error) throw error
  return null
}

export function waitForLock(path: string): Promise<Disposable> {
  return until(`the lock ${path}`, () => tryLock(path), { seconds: Infinity, every: 250 })
}
