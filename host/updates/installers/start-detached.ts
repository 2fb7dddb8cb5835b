import { type SpawnOptions, spawn } from 'node:child_process'
import { once } from 'node:events'

/** Resolves once the program has started. It outlives this process. */
export async function startDetached(
  program: string,
  args: string[],
  options: Pick<SpawnOptions, 'cwd' | 'env'>,
): Promise<void> {
  const child = spawn(program, args, { ...options, detached: true, stdio: 'ignore' })
  await once(child, 'spawn')
  child.unref()
}
