/*
 * Packs the script of a `ScriptedEngine` into a real npm-style tarball, offers it in the registry
 * and describes it as the only package of the OpenAI engine. The archive must be finished before
 * it is hashed, since the installation options carry the digest of exactly those bytes.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { EngineRegistry } from '../../../../tests/stand-ins/engine/engine-registry.ts'
import type { ScriptedEngine } from '../../../../tests/stand-ins/engine/scripted-engine.ts'
import { writeTree } from '../../../../tests/support/write-tree.ts'
import type { CliInstallationOptions } from '../cli-installation.ts'
import type { EnginePackage } from '../engine.ts'
import { ENGINES } from '../engine-catalog.ts'

/** Offers a scripted Codex as the pinned release, and returns the options of an installation that takes it. */
export function publishScriptedCodex(
  folder: string,
  registry: EngineRegistry,
  engine: ScriptedEngine,
  { helper = 'MZ', ...pinned }: Partial<EnginePackage> & { helper?: string } = {},
) {
  writeTree(join(folder, 'package'), {
    'package.json': JSON.stringify({ name: 'engine', version: '1.0.0' }),
    'bin/codex': readFileSync(engine.executable, 'utf8'),
    'bin/codex-code-mode-host': helper,
  })
  const tarball = join(folder, 'engine.tgz')
  // With `-C` the entries begin with `package/`, which is what `folder: 'package/bin'` below
  // relies on.
  execFileSync('tar', ['-czf', tarball, '-C', folder, 'package'])
  registry.offer('engine@1.0.0', tarball)
  const integrity = `sha512-${createHash('sha512').update(readFileSync(tarball)).digest('base64')}`
  // `pinned` comes last, so a test can replace a field, for instance give an `integrity` that
  // doesn't match the tarball.
  const packages = { 'linux-x64': { package: 'engine@1.0.0', integrity, folder: 'package/bin', ...pinned } }
  return {
    device: { platform: 'linux', arch: 'x64', musl: false },
    engines: { ...ENGINES, openai: { ...ENGINES.openai, release: { ...ENGINES.openai.release, packages } } },
    hostEnv: { PATH: process.env.PATH, HOME: folder, TMPDIR: folder, ...registry.variables },
  } satisfies CliInstallationOptions
}
