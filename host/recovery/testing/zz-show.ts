/*
 * Takes Recovery through a disk that runs full, and prints the time, free room and outcome of each
 * step. It builds a large source with checkpoints and points, fills the disk in two stages, tries
 * the operations again, then frees some room and deletes manual points until a capture succeeds. A
 * refused step is printed and the script goes on. It uses up the file system of the folder given
 * as its argument, so that should be one set apart for this.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, openSync, rmSync, statfsSync, writeFileSync, writeSync, closeSync, ftruncateSync } from 'node:fs'
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { openRecoverableApp } from './recoverable-app.ts'
import { userMessageOf } from '../../core/coded-error.ts'
import { DEFAULT_RECOVERY_LIMIT_BYTES } from '../retention/recovery-settings.ts'

const disk = process.argv[2]!
/**
 * Spread over 300 folders, which makes 100 files in each.
 */
const COUNT = 30_000
const start = performance.now()
const free = () => {
  const { bavail, bsize, ffree } = statfsSync(disk)
  return `${Math.round((bavail * bsize) / 2 ** 20)} MiB, ${ffree} inodes free`
}
const say = (...words: unknown[]) => console.log(`[${((performance.now() - start) / 1000).toFixed(0).padStart(4)} s]`, ...words)
/**
 * Gives null after a failure, so a caller can tell by the result whether the step went through.
 */
async function step<T>(what: string, work: () => Promise<T> | T): Promise<T | null> {
  const began = performance.now()
  const time = () => `${((performance.now() - began) / 1000).toFixed(1)} s`
  try {
    const value = await work()
    say(`${what}: ${time()};`, free())
    return value
  } catch (error) {
    say(`${what}: REFUSED after ${time()}: ${(error as Error).message} | ${userMessageOf(error)};`, free())
    return null
  }
}
const root = mkdtempSync(join(disk, 'data-'))
/**
 * The explicit undefined still overrides the reserve of 0 that `openRecoverableApp` sets, since a
 * spread copies it.
 */
const app = await openRecoverableApp(root, { backups: { chunkBytes: 2 ** 20, hostFreeReserveBytes: undefined, maxBackupBytes: DEFAULT_RECOVERY_LIMIT_BYTES } })
const { paths, sourceWork, recovery } = app
for (let folder = 0; folder < 300; folder++) {
  mkdirSync(join(paths.sourceDir, 'src', `${folder}`), { recursive: true })
  for (let file = 0; file < COUNT / 300; file++) writeFileSync(join(paths.sourceDir, 'src', `${folder}/${file}.txt`), `file ${folder} ${file}`)
}
writeFileSync(app.disk.diskPath, randomBytes(60 * 2 ** 20))
say('made', free())
for (let n = 1; n <= 20; n++) {
  writeFileSync(join(paths.sourceDir, 'src/0/0.txt'), `change ${n}`)
  await step(`checkpoint ${n}`, () => sourceWork.run('createCheckpoint', paths.sourceDir, paths.checkpointsDir, { label: `${n}`, auto: true }))
}
const daily = await step('daily point', () => recovery.capture({ kind: 'automatic', reason: 'daily' }))
/**
 * Fresh random bytes replace the whole disk, so a new point finds no content to share with the one
 * before.
 */
const change = () => writeFileSync(app.disk.diskPath, randomBytes(60 * 2 ** 20))
change()
// If the daily point was refused, reading its id throws inside the step and is printed as a
// refusal too.
await step('restore', () => recovery.restore(daily!.id))
for (let n = 1; n <= 3; n++) {
  change()
  await step(`point ${n}`, () => recovery.capture())
}
const film = join(disk, 'film')
const { bavail, bsize } = statfsSync(disk)
// Leaves about 250 MiB: of 1,000 MiB free it takes 750. With less than 250 MiB free the length is
// negative, and the failing command ends the script.
execFileSync('fallocate', ['-l', String(bavail * bsize - 250 * 2 ** 20), film])
say('a film', free())
await step('point with the disk low', () => recovery.capture())
await step('daily point with the disk low', () => recovery.capture({ kind: 'automatic' }))
// Writes until no room is left. That makes `cat` fail, and `|| true` keeps the failure from
// throwing here.
execFileSync('sh', ['-c', `cat /dev/zero > ${film}2 2>/dev/null || true`])
say('full', free())
await step('checkpoint', () => sourceWork.run('createCheckpoint', paths.sourceDir, paths.checkpointsDir, { label: 'full' }))
await step('restore of a checkpoint', () => sourceWork.run('restoreCheckpoint', paths.sourceDir, paths.checkpointsDir, 'checkpoint-000003'))
await step('point', () => recovery.capture())
await step('restore', () => recovery.restore(daily!.id))
say('leftovers', JSON.stringify(app.leftovers()))
// Gives back only the second stage; the first film still holds its room.
rmSync(`${film}2`)
for (;;) {
  change()
  if (await step('point', () => recovery.capture())) break
  const points = (await recovery.list()).filter(({ kind }) => kind === 'manual')
  say((await recovery.status()).protection, (await recovery.status()).storage)
  // Without this the delete would fail inside its step for want of a point, and the loop would
  // never end.
  if (points.length === 0) break
  await step('delete', () => recovery.delete(points.at(-1)!.id))
}
say(execFileSync('du', ['-sh', ...['source', 'checkpoints', 'recovery', 'backups'].map((name) => join(paths.workspaceRoot, name))], { encoding: 'utf8' }))
await app[Symbol.asyncDispose]()
rmSync(root, { recursive: true })
rmSync(film, { force: true })
