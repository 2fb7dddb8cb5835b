import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createReadStream, createWriteStream } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { hasErrorCode, userError } from '../../core/coded-error.ts'
import { runProgram, runReport } from '../../core/run-program.ts'
import type { EngineDownload } from './engine-files.ts'
import { resolveNativeExecutable } from './qualify-cli.ts'

const MAX_EXPANDED_CLI_BYTES = 512 * 1024 * 1024
/** At half a megabit per second a package takes 45 minutes. npm itself ends a download that stands still. */
export const INSTALL_TIMEOUT_MS = 60 * 60_000

/** Three more attempts, after 2, 8 and 20 s. */
const RETRY_ARGS = [
  '--fetch-retries=3',
  '--fetch-retry-factor=4',
  '--fetch-retry-mintimeout=2000',
  '--fetch-retry-maxtimeout=20000',
]

/**
 * Fetches a release's tarball into an empty folder and returns its path. npm does it, since it knows the
 * person's registry, proxy and certificates.
 */
export async function downloadCliPackage(
  release: EngineDownload,
  folder: string,
  { hostEnv, signal }: { hostEnv: NodeJS.ProcessEnv; signal: AbortSignal },
): Promise<string> {
  const args = ['pack', release.package, '--ignore-scripts', '--json', '--cache', join(folder, 'cache')]
  const run = await runProgram('npm', [...args, ...RETRY_ARGS], {
    cwd: folder,
    env: hostEnv,
    signal,
    timeoutMs: INSTALL_TIMEOUT_MS,
    killAfterMs: 2000,
  })
  signal.throwIfAborted()
  if (hasErrorCode(run.error, 'ENOENT')) {
    throw userError(
      'CLI_DOWNLOAD_FAILED',
      'The official CLI is downloaded with npm, which this computer does not have. Install npm, then try again.',
    )
  }
  const tarball = (await readdir(folder)).find((name) => name.endsWith('.tgz'))
  if (run.status === 0 && tarball) return join(folder, tarball)
  const cause = new Error(runReport(run))
  // npm compares the tarball with the registry's own digest before we compare it with ours.
  if (/\bEINTEGRITY\b/.test(run.stderr)) throw checksumFailure(cause)
  throw userError('CLI_DOWNLOAD_FAILED', 'The official CLI download failed. Please try again.', { cause })
}

/** Checks a tarball against its pinned digest, then puts the engine and its helpers into the folder. */
export async function unpackCliPackage(
  release: EngineDownload,
  tarball: string,
  folder: string,
  signal: AbortSignal,
): Promise<void> {
  const hash = createHash('sha512')
  await pipeline(createReadStream(tarball), hash, { signal })
  if (`sha512-${hash.digest('base64')}` !== release.integrity) throw checksumFailure()

  for (const name of [release.engine, ...release.helpers]) {
    const file = join(folder, name)
    const sha256 = await extractFile(tarball, `${release.folder}/${name}`, file, signal)
    const expected = name === release.engine ? release.binarySha256 : undefined
    if ((expected && sha256 !== expected) || !(await resolveNativeExecutable(file)))
      throw unexpectedExecutable()
  }
}

/** Streams one member out of a tarball, so that no name in the archive decides where anything is written. */
async function extractFile(
  tarball: string,
  member: string,
  file: string,
  signal: AbortSignal,
): Promise<string> {
  const hash = createHash('sha256')
  async function* measure(chunks: AsyncIterable<Buffer>) {
    let bytes = 0
    for await (const chunk of chunks) {
      bytes += chunk.length
      if (bytes > MAX_EXPANDED_CLI_BYTES) {
        throw userError('CLI_INTEGRITY', 'The expanded CLI exceeded the allowed size.')
      }
      hash.update(chunk)
      yield chunk
    }
  }
  using tar = spawn('tar', ['-xzOf', basename(tarball), member], {
    cwd: dirname(tarball),
    stdio: ['ignore', 'pipe', 'ignore'],
    windowsHide: true,
  })
  const [[status]] = await Promise.all([
    once(tar, 'exit'),
    pipeline(tar.stdout, measure, createWriteStream(file, { flags: 'wx', mode: 0o700, flush: true }), {
      signal,
    }),
  ])
  if (status !== 0) throw unexpectedExecutable()
  return hash.digest('hex')
}

function checksumFailure(cause?: unknown) {
  return userError('CLI_INTEGRITY', 'The CLI download failed its checksum check. Nothing was installed.', {
    cause,
  })
}

function unexpectedExecutable() {
  return userError('CLI_INTEGRITY', 'The downloaded CLI is not the expected official executable.')
}
