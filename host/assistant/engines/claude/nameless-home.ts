import { mkdtemp, readdir, rm, stat, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import type { EngineCommand } from '../engine.ts'

const FOLDER = '/tmp'
const PREFIX = 'quorlin-claude-'
const ABANDONED_AFTER_MS = 7 * 86_400_000

export interface NamelessHome extends Pick<EngineCommand, 'cwd' | 'env'>, AsyncDisposable {}

/**
 * Claude Code tells the model which folder it works in and where it has put each picture. Both lie below the person's
 * home, whose path has their name. So it works in the root, and reaches its own folder by a link. The pictures go with
 * the link. The one setting that leaves out where they are (CLAUDE_CODE_SKIP_PROMPT_HISTORY) also drops the session,
 * which the next turn resumes.
 */
export async function openNamelessHome({ cwd, env }: EngineCommand): Promise<NamelessHome> {
  // On macOS the path of its folder is what it finds its sign-in by.
  if (process.platform !== 'linux') return { cwd, env, async [Symbol.asyncDispose]() {} }
  await removeAbandoned()
  const place = await mkdtemp(join(FOLDER, PREFIX))
  const home = join(place, 'home')
  await symlink(env.CLAUDE_CONFIG_DIR!, home)
  return {
    cwd: '/',
    env: { ...env, CLAUDE_CONFIG_DIR: home, CLAUDE_CODE_TMPDIR: place },
    [Symbol.asyncDispose]: () => remove(place),
  }
}

/** A helper of the engine may still write there. The turn has ended even so. */
async function remove(place: string): Promise<void> {
  await rm(place, { recursive: true, force: true }).catch(() => {})
}

/** A killed process leaves its own, with the pictures of its turn. */
async function removeAbandoned(): Promise<void> {
  const places = (await readdir(FOLDER)).filter((name) => name.startsWith(PREFIX))
  for (const place of places.map((name) => join(FOLDER, name))) {
    const changedAt = (await stat(place).catch(() => null))?.mtimeMs ?? Date.now()
    if (Date.now() - changedAt > ABANDONED_AFTER_MS) await remove(place)
  }
}
