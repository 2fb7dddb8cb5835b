/*
 * Times Recovery's work on real files and returns the figures as lines of text. Each exported
 * function makes its own temporary folder, prepares the data there, passes the steps to be
 * measured through `timed`, and formats the results. Steps build on earlier ones, so their order
 * matters: a restore needs the manifest of the capture, and an import needs the exported archive.
 * Disposal runs in reverse order of opening, so an app closes before its guest, and the folder
 * goes last.
 */
import { spawnSync } from 'node:child_process'
import { randomBytes, randomUUID } from 'node:crypto'
import { mkdir, mkdtempDisposable, open, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { seconds, watchLoop } from '../../../tests/bench/timing.ts'
import { fileSha256 } from '../../core/files/file-digest.ts'
import { openAppInGuest } from '../../runtime/testing/app-in-guest.ts'
import { createAppHooks } from '../app-hooks.ts'
import { createRecoveryChunkStore } from '../backups/chunk-store.ts'
import { sealPoint } from '../points/point-folder.ts'
import { openRecoverableApp } from './recoverable-app.ts'

const MIB = 1024 * 1024
/**
 * The length of each image, whatever part of it is filled; the rest is a hole that reads as zeros.
 */
const IMAGE_MIB = 2048

const benchFolder = () => mkdtempDisposable(join(tmpdir(), 'quorlin-bench-'))

interface Timing {
  seconds: number
  blocked: string
}

/**
 * The watch on the main loop starts before the work and is read after it, so the reported block
 * covers the whole run. `seconds` hands back only the time, which is why the value leaves through
 * a variable.
 */
async function timed<T>(work: () => Promise<T>): Promise<Timing & { value: T }> {
  const longestBlock = watchLoop()
  let value!: T
  const time = await seconds(async () => {
    value = await work()
  })
  return { value, seconds: time, blocked: `main loop blocked ${longestBlock()} ms` }
}

/** A sparse image that begins with random bytes; an existing one has its beginning overwritten. */
async function writeImage(path: string, randomMib: number, flags = 'w'): Promise<string> {
  await using image = await open(path, flags)
  // Sets the length before any block is written. With 'r+' an image that already has this length
  // keeps its content, and only the blocks written below change.
  await image.truncate(IMAGE_MIB * MIB)
  for (let block = 0; block < randomMib; block++) await image.write(randomBytes(MIB), 0, MIB, block * MIB)
  // Flushes the image now, so that its write-back doesn't run into a later measurement.
  await image.sync()
  return path
}

/** Seconds for each command, with restic's defaults; null where it isn't installed. */
function timeRestic(folder: string, image: string): { backup: number; restore: number } | null {
  // This replaces the whole environment, so restic settings of the person who runs the bench don't
  // reach the command.
  const env = {
    PATH: process.env.PATH,
    HOME: folder,
    RESTIC_REPOSITORY: join(folder, 'restic'),
    RESTIC_PASSWORD: 'bench',
  }
  const run = (...words: string[]) => {
    const start = performance.now()
    const { status } = spawnSync('restic', words, { env, stdio: 'ignore' })
    // A program that can't be started has the status null, so it gives NaN just like a failed
    // command.
    return status === 0 ? (performance.now() - start) / 1000 : Number.NaN
  }
  // The repository must exist before the backup, and a missing restic shows here first.
  if (Number.isNaN(run('init'))) return null
  return {
    backup: run('backup', image),
    restore: run('restore', 'latest', '--target', join(folder, 'restic-out')),
  }
}

export async function chunkStore(): Promise<string> {
  await using folder = await benchFolder()
  const at = (name: string) => join(folder.path, name)
  const [large, small] = [await writeImage(at('large.raw'), 500), await writeImage(at('small.raw'), 10)]
  // Reads both images once beforehand, so that the first timed pass isn't the only one to meet
  // unread files.
  for (const image of [large, small]) await fileSha256(image)
  const digest = await timed(() => fileSha256(large))
  const store = createRecoveryChunkStore({ root: at('store') })
  const capture = await timed(() => store.captureFile(large))
  const restore = await timed(() => store.restoreFile(capture.value.manifest, at('rebuilt.raw')))
  const restic = timeRestic(folder.path, large)
  // Comes after restic's run, which thus sees the same content as the first capture. Only the
  // first MiB changes, and the next capture goes to the store that already holds the rest.
  await writeImage(large, 1, 'r+')
  const again = await timed(() => store.captureFile(large))
  const nearlyEmpty = await timed(() => createRecoveryChunkStore({ root: at('other') }).captureFile(small))

  const line = (what: string, run: Timing, floorName: string, floor?: number) => {
    // With 3 s against a floor of 2 s this reads "1.50 of" the floor. An undefined floor and NaN
    // are both falsy and give "not measured".
    const ratio = floor ? `${(run.seconds / floor).toFixed(2)} of ${floorName}` : `${floorName} not measured`
    return `chunk store, ${what}: ${run.seconds.toFixed(2)} s, ${ratio}; ${run.blocked}`
  }
  return [
    line('capture of 500 MiB', capture, 'restic backup', restic?.backup),
    line('restore of 500 MiB', restore, 'restic restore', restic?.restore),
    line('capture after a change of 1 MiB', again, 'one SHA-256 of the image', digest.seconds),
    line('capture of 10 MiB', nearlyEmpty, 'one SHA-256 of the image', digest.seconds),
  ].join('\n')
}

export async function recoveryPoint(): Promise<string> {
  await using folder = await benchFolder()
  const id = randomUUID()
  await using guest = await openAppInGuest({ localWorkspaceId: id, dataRoot: folder.path })
  const { life, runtime, backend } = guest
  const nothing = () => {}
  // Has the same id and data root as the guest. The guest's backend takes the place of the plain
  // file, because `backups` is spread over the defaults.
  await using app = await openRecoverableApp(folder.path, {
    id,
    backups: { backend, chunkBytes: MIB },
    hooks: createAppHooks({
      life,
      runtime,
      getAssistant: () => null,
      applyDeclaredPackages: nothing,
      onPreferencesRestored: nothing,
    }),
  })
  await backend.startShell('head -c 50M /dev/urandom >/state/noise').result
  await life.start()
  const point = await timed(() => app.recovery.capture())
  const archive = join(folder.path, 'archive')
  const exported = await timed(() => app.recovery.export(point.value.id, archive, 'bench'))
  const imported = await timed(() => app.recovery.import(archive, 'bench'))
  // Decimal megabytes, unlike MIB. The import is rated by the same sum: 120 MB in 2 s gives "60
  // MB/s of 120 MB".
  const megabytes = exported.value.manifest.files.reduce((sum, { size }) => sum + size, 0) / 1e6
  const rate = ({ seconds, blocked }: Timing) =>
    `${(megabytes / seconds).toFixed(0)} MB/s of ${megabytes.toFixed(0)} MB; ${blocked}`
  return [
    `Recovery point: the app is down for ${point.seconds.toFixed(1)} s with 50 MiB of data; ${point.blocked}`,
    `Recovery export: ${rate(exported)}`,
    `Recovery import: ${rate(imported)}`,
  ].join('\n')
}

export async function recoveryStatus(): Promise<string> {
  await using folder = await benchFolder()
  await using app = await openRecoverableApp(folder.path)
  for (let file = 0; file < 5000; file++) await writeFile(join(app.paths.sourceDir, `${file}.ts`), `${file}`)
  const point = await app.recovery.capture()
  // A status reads manifests only, so the other points need no files.
  for (let copy = 1; copy < 60; copy++) {
    const directory = join(app.paths.recoveryDir, `copy-${copy}`)
    await mkdir(directory)
    // Copies 1 to 59 and the captured point make 60. Each copy's id equals its folder's name.
    await sealPoint(directory, { ...point, id: `copy-${copy}` })
  }
  const first = await timed(() => app.recovery.status())
  const later = await timed(() => app.recovery.status())
  const ms = ({ seconds }: Timing) => `${(seconds * 1000).toFixed(0)} ms`
  return `Recovery status with 60 points of 5,000 files: ${ms(first)}, then ${ms(later)}; ${first.blocked}`
}
