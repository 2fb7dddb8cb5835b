import { mkdtemp, rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import type { EngineCommand } from '../engine.ts'

export interface NamelessHome extends Pick<EngineCommand, 'cwd' | 'env'>, AsyncDisposable {}

/**
 * Claude Code tells the model which folder it works in and where it has put each picture. Both lie below the person's
 * home, whose path has their name. So it works in the root, and reaches its own folder by a link. The pictures go with
 * the link.
 */
export async function openNamelessHome({ cwd, env }: EngineCommand): Promise<NamelessHome> {
  // On macOS the path of its folder is what it finds its sign-in by.
  if (process.platform !== 'linux') return { cwd, env, async [Symbol.asyncDispose]() {} }
  const place = await mkdtemp('/tmp/quorlin-claude-')
  const home = join(place, 'home')
  await symlink(env.CLAUDE_CONFIG_DIR!, home)
  return {
    cwd: '/',
    env: { ...env, CLAUDE_CONFIG_DIR: home, CLAUDE_CODE_TMPDIR: place },
    [Symbol.asyncDispose]: () => rm(place, { recursive: true, force: true }),
  }
}
