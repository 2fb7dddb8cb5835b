/*
 * Interrupts recovery operations at chosen moments and checks that the app then opens whole. A
 * data root prepared once holds an archive, a recovery point named target and a different present
 * state, and each round works on a fresh copy. For each operation one test kills a child process
 * at a chosen request and another runs it on a nearly full tmpfs; assertWhole then opens the app
 * and compares it with the states allowed. The seed fixes the moments, so a failing round can be
 * repeated.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { createHash, randomBytes } from 'node:crypto'
import { cpSync, mkdtempSync, renameSync, rmSync, statfsSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { before, test } from 'node:test'
import {
  ARCHIVE_PASSWORD,
  OPERATIONS,
  type OperationName,
} from '../../host/recovery/testing/interrupted-operation.ts'
import {
  APP_ID,
  openRecoverableApp,
  type RecoverableApp,
} from '../../host/recovery/testing/recoverable-app.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { readTree } from '../support/read-tree.ts'
import { writeTree } from '../support/write-tree.ts'

// Only for a mount namespace: the full disk is a small tmpfs.
await enterClosedWorld({ installations: 0 })

const ROUNDS = Number(process.env.QUORLIN_CRASH_ROUNDS ?? 3)
const SEED = process.env.QUORLIN_CRASH_SEED ?? '1'
const CHILD = join(import.meta.dirname, '../../host/recovery/testing/interrupted-operation.ts')
const LOCAL = { '.env': 'A=1', 'api/.env.local': 'B=2', '.git/HEAD': 'main' }
const prepared = mkdtempSync(join(tmpdir(), 'prepared-'))

/**
 * The states differ in source, data and settings alike, so a mixture of two of them cannot pass
 * for either. The local files are the same in all three.
 */
const stateNamed = (name: string) => ({
  source: { 'server.mjs': name, [`src/${name}.tsx`]: name, ...LOCAL },
  data: randomBytes(200_000).toString('hex'),
  settings: { lastModel: name },
})
const [ARCHIVED, TARGET, TODAY] = [stateNamed('archived'), stateNamed('target'), stateNamed('today')]

function setState({ paths, disk }: RecoverableApp, { source, data, settings }: typeof TODAY): void {
  rmSync(paths.sourceDir, { recursive: true })
  writeTree(paths.sourceDir, source)
  writeFileSync(paths.configPath, JSON.stringify({ settings }))
  disk.data = data
}

/** A number from 0 to 1 for each round, spread evenly over the rounds. */
function moment(name: string, round: number): number {
  // The first four bytes of the hash, divided by 2 ** 32, give a fraction from 0 up to but not
  // including 1. With 3 rounds, round 1 and a fraction of 0.5 give (1 + 0.5) / 3 = 0.5, so each
  // round stays within its own third.
  const fraction = createHash('sha256').update(`${SEED} ${name} ${round}`).digest().readUInt32BE() / 2 ** 32
  return (round + fraction) / ROUNDS
}

/** Opens the app as the next start would, and checks that it and every listed point are whole. */
async function assertWhole(dataRoot: string, operation: OperationName, when: string): Promise<void> {
  await using app = await openRecoverableApp(dataRoot)
  const source = readTree(app.paths.sourceDir)
  const { settings } = JSON.parse(readTree(app.paths.workspaceRoot)['config.json']!)
  // Only a restore may change the state, and it may have been cut off before or after that. The
  // server file tells which, and everything else must then belong to the same state.
  const expected = operation === 'restore' && source['server.mjs'] === 'target' ? TARGET : TODAY
  assert.deepEqual({ source, settings }, { source: expected.source, settings: expected.settings }, when)
  assert.ok(app.disk.data === expected.data, `the data is not the source's, ${when}`)
  assert.deepEqual(app.leftovers(), [], when)
  const points = await app.recovery.list()
  // The prepared point must have survived; beside it there may be at most one more.
  assert.ok(points.length <= 2 && points.some(({ id }) => id === 'target'), when)
  for (const { id, stateBackupId } of points) {
    await app.recovery.verify(id)
    await app.stateBackups.verify(stateBackupId!)
  }
}

before(async () => {
  // The archived state is captured in a data root of its own, so only its export reaches the
  // prepared one, not its recovery point.
  const elsewhere = mkdtempSync(join(tmpdir(), 'elsewhere-'))
  await using earlier = await openRecoverableApp(elsewhere)
  setState(earlier, ARCHIVED)
  await earlier.recovery.export(
    (await earlier.recovery.capture()).id,
    join(prepared, 'archive'),
    ARCHIVE_PASSWORD,
  )
  await using app = await openRecoverableApp(prepared, { createId: () => 'target' })
  setState(app, TARGET)
  await app.recovery.capture()
  setState(app, TODAY)
})

function copyOfPrepared(dataRoot = mkdtempSync(join(tmpdir(), 'round-'))): string {
  cpSync(prepared, dataRoot, { recursive: true })
  return dataRoot
}

for (const operation of Object.keys(OPERATIONS) as OperationName[]) {
  test(`killed during ${operation}, the app opens whole (seed ${SEED})`, async () => {
    const run = (dataRoot: string, killAt: number) =>
      spawnSync(process.execPath, [CHILD, dataRoot, operation, String(killAt)], { encoding: 'utf8' })
    const { stdout, stderr } = run(copyOfPrepared(), 0)
    assert.ok(Number(stdout) > 0, stderr)
    for (let round = 0; round < ROUNDS; round++) {
      const dataRoot = copyOfPrepared()
      // The run with 0 printed the number of requests. If that is 40, a moment of 0.5 gives 1 + 20
      // = 21; a moment is below 1, so the result stays between 1 and 40.
      const killAt = 1 + Math.floor(moment(operation, round) * Number(stdout))
      run(dataRoot, killAt)
      await assertWhole(dataRoot, operation, `killed at request ${killAt} of ${stdout.trim()}`)
    }
  })

  test(`when the disk fills up during ${operation}, the app opens whole (seed ${SEED})`, async (t) => {
    const dataRoot = mkdtempSync(join(tmpdir(), 'small-'))
    const filler = join(dataRoot, 'filler')
    const outcomes: string[] = []
    for (let round = 0; round < ROUNDS; round++) {
      execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=8m', 'small', dataRoot])
      const free = Math.floor(moment(operation, round) * 1_200_000)
      // Leaving the block closes the app before the filler is removed and the same data root is
      // opened again.
      {
        await using app = await openRecoverableApp(copyOfPrepared(dataRoot))
        const { bavail, bsize } = statfsSync(dataRoot)
        writeFileSync(filler, Buffer.alloc(bavail * bsize - free))
        outcomes.push(
          await OPERATIONS[operation](app, dataRoot).then(
            () => 'done',
            ({ code }) => code,
          ),
        )
      }
      rmSync(filler)
      await assertWhole(dataRoot, operation, `with ${free} bytes free`)
      execFileSync('umount', ['--lazy', dataRoot])
    }
    t.diagnostic([...new Set(outcomes)].join(', '))
    // With 3 rounds the first leaves fewer than 400,000 bytes free. If the operation were done
    // even then, the disk would not have been full enough to test anything.
    assert.notEqual(outcomes[0], 'done')
  })
}

test('killed between the two renames of the source, the app keeps its secrets and history', async () => {
  const dataRoot = copyOfPrepared()
  const source = join(dataRoot, 'workspaces', APP_ID, 'source')
  // Builds the state between the renames by hand: the old source with its secrets lies aside, and
  // the new one is not yet in place.
  renameSync(source, `${source}.previous-source`)
  writeTree(`${source}.restore-source`, { 'server.mjs': 'target' })
  // Naming an operation other than restore leaves today's state as the only one accepted, so the
  // old source must be put back.
  await assertWhole(dataRoot, 'capture', 'between the renames')
})
