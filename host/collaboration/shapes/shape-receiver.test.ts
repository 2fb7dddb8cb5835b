/*
 * Feeds the frames of a published tree to a simulated member and checks what then runs, how often
 * the app was started and what is left on disk. The frames built once at the top put the manifest
 * first, the signed metadata second and the source files after it, and the cases pick, repeat,
 * alter or drop them by position. Each case makes its own member, so cases share frames but no
 * folder and no app state. A member's folder and app outlive a restart while its receiver doesn't,
 * so whatever must survive a kill has to be read back from disk.
 */
import assert from 'node:assert/strict'
import { hash, randomBytes } from 'node:crypto'
import { existsSync, mkdtempSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { CodedError } from '../../core/coded-error.ts'
import { SharingDevices } from '../../membership/testing/sharing-devices.ts'
import { shapeSourceDigest, verifyShapeBundle } from './shape-bundle.ts'
import { SHAPE_CHUNK_BYTES } from './shape-files.ts'
import { ShapeReceiver } from './shape-receiver.ts'
import { shapeTransferManifest } from './shape-transfer.ts'
import { framesOf, publishTree, randomTree } from './testing/shape-devices.ts'

const devices = await SharingDevices.start({ members: 1 })
after(() => devices.dispose())
const { owner } = devices
const { certificate } = owner.authority()
const { workspaceId } = certificate
const newFolder = () => mkdtempSync(join(owner.root, 'case-'))

/**
 * The picture is one byte longer than two full chunks, so it needs a third chunk with a single
 * byte, and the empty file covers a length of zero.
 */
const files = {
  'app.js': 'one',
  'app.js.ranges.json': 'the app’s own',
  'src/empty': '',
  'src/picture': randomBytes(2 * SHAPE_CHUNK_BYTES + 1),
}
const shape = await publishTree(owner, newFolder(), files)
const frames = await framesOf(shape.root)
const [manifestFrame, ...chunks] = frames

/** A member whose app starts whatever it is given, unless it is told to fail. */
function member() {
  const root = newFolder()
  // `runs` is the digest of the source that was started last, `recorded` the manifest digest of
  // the last recorded activation. Signing the same source again changes only the second. The epoch
  // and the generation are read at each use, so a case can change them while the receiver lives.
  const app = { runs: '', recorded: '', starts: 0, fails: false, keyEpoch: 1, generation: 1 }
  // Checks against the owner's certificate at the member's own epoch: with `keyEpoch` at 2, a
  // bundle signed at epoch 1 is refused.
  const verify = (bundleDir: string) =>
    verifyShapeBundle({
      bundleDir,
      workspaceId,
      publisherCertificate: { ...certificate, keyEpoch: app.keyEpoch },
    })
  const start = () =>
    new ShapeReceiver({
      root,
      workspaceId,
      dataGeneration: () => app.generation,
      verifyIncomingBundle: ({ bundleDir }) => verify(bundleDir),
      async onReady({ bundleDir }) {
        app.starts++
        // This code makes the receiver remember the failure and pause before the next attempt. An
        // error with another code would be thrown without any pause.
        if (app.fails) throw new CodedError('PROJECT_ACTIVATION_FAILED', 'The app did not start')
        // Taken from the files that were delivered, not from the id handed in, so a wrong bundle
        // would show up in `runs`.
        app.runs = await shapeSourceDigest(join(bundleDir, 'source'))
        return { sourceDigest: app.runs }
      },
      // Both must match. After a restart, repeated frames find the bundle active and don't start
      // the app again, while renewed metadata does count as a new activation.
      isActive: ({ shapeId, manifestDigest }) => app.runs === shapeId && app.recorded === manifestDigest,
      onActivated({ manifestDigest }) {
        app.recorded = manifestDigest
      },
    })
  let receiver = start()
  return {
    root,
    app,
    // Stands for a killed process: queues, known transfers and the remembered failed start are
    // gone, the folder stays.
    restart() {
      receiver = start()
    },
    // Looks up the receiver at each call, so this function can be passed around and still reaches
    // the new one after a restart.
    receive: (frame: unknown) => receiver.receive(frame),
    async receiveAll(all: unknown[]) {
      // One at a time, and it stops at the first refusal. In an unbroken run it is therefore the
      // last frame that completes the bundle and answers for its activation.
      for (const frame of all) await receiver.receive(frame)
    },
  }
}

test('frames in any order, repeated, side by side or cut by restarts end in one bundle and one activation', async () => {
  for (let seed = 0; seed < Number(process.env.QUORLIN_SHAPE_SEEDS ?? 8); seed++) {
    let draws = 0
    // Depends on the seed and the count of draws alone, so the seed in a failure message gives the
    // same order of frames, batches and restarts again.
    const random = () => hash('sha256', `${seed}:${draws++}`, 'buffer').readUInt32BE() / 2 ** 32
    // Every frame is there at least once, and about half of them twice.
    const waiting = [...frames, ...frames.filter(() => random() < 0.5)]
    const device = member()
    while (waiting.length > 0) {
      // Takes one to three neighbours from a random place. The start is always below the length,
      // so at least one frame goes each time and the loop ends.
      const together = waiting.splice(Math.floor(random() * waiting.length), 1 + Math.floor(random() * 3))
      await Promise.all(together.map(device.receive))
      if (random() < 0.3) device.restart()
    }
    assert.deepEqual([device.app.runs, device.app.starts], [shape.shapeId, 1], `seed ${seed}`)
    assert.deepEqual(readdirSync(join(device.root, shape.shapeId)), ['shape.json', 'source'])
    assert(!existsSync(join(device.root, `${shape.shapeId}.staging`)))
  }
})

test('a file that a kill left at full length but unwritten is completed by the repeated frames', async () => {
  const device = member()
  // All but the last chunk, so the bundle is still in staging when the file is spoilt.
  await device.receiveAll(frames.slice(0, -1))
  // Three zero bytes are as long as 'one', so the length can't tell that the content is missing.
  // Only the hash does.
  writeFileSync(join(device.root, `${shape.shapeId}.staging/source/app.js`), '\0\0\0')
  device.restart()
  await device.receive(frames.at(-1))
  assert.equal(device.app.starts, 0)
  // The manifest isn't sent again: the restarted receiver finds it in what it recorded on disk.
  await device.receiveAll(chunks)
  assert.deepEqual([device.app.runs, device.app.starts], [shape.shapeId, 1])
})

test('a bundle that a power cut has damaged is replaced when it is sent again', async () => {
  const device = member()
  await device.receiveAll(frames)
  writeFileSync(join(device.root, shape.shapeId, 'source/app.js'), '\0\0\0')
  device.restart()
  await device.receiveAll(frames)
  assert.equal(readFileSync(join(device.root, shape.shapeId, 'source/app.js'), 'utf8'), 'one')
})

test('what the owner did not send as it is gets refused, and the app is untouched', async () => {
  const last = chunks.at(-1)
  const impostor = devices.member(0)
  // A member's own certificate with the role changed to owner. The bundle is consistent in itself,
  // so only the comparison with the real owner's certificate can refuse it.
  const publisherCertificate = { ...impostor.authority().certificate, role: 'owner' as const }
  const forged = await publishTree(impostor, newFolder(), files, { publisherCertificate })
  const scope = { shapeId: shape.shapeId, workspaceId, syncSchemaVersion: 1, dataGeneration: 1 }
  // Lists empty files with the right hash for no content. `changes` are applied after the digest
  // was computed, so a changed schema version no longer fits it.
  const listing = (paths: string[], changes = {}) => {
    const manifest = shapeTransferManifest(
      scope,
      paths.map((path) => ({ path, bytes: 0, sha256: hash('sha256', '') })),
    )
    return { ...manifestFrame, manifest: { ...manifest, ...changes } }
  }
  const cases: [sent: unknown[], message: RegExp, keyEpoch?: number][] = [
    [
      frames.map((frame, index) => (index === 2 ? { ...frame, bytes: 'b25m' } : frame)),
      /does not match its manifest/,
    ],
    [[manifestFrame, { ...last, path: 'source/unlisted' }], /does not match its manifest/],
    [await framesOf(forged.root), /publisher is unauthorized/],
    [frames, /publisher is unauthorized/, 2],
    [[{ ...last, offset: 2 * SHAPE_CHUNK_BYTES + 1 }], /chunk is invalid/],
    [[{ ...last, path: '../outside' }], /path is invalid/],
    [[{ ...last, path: '/outside' }], /path is invalid/],
    [[{ ...last, path: '..' }], /escaped staging/],
    [[listing(['source/../../outside'])], /path is invalid/],
    [[listing(['source/README.md', 'source/package.json'])], /file metadata is invalid/],
    [[listing(['source/a'], { syncSchemaVersion: 2 })], /digest or byte total is invalid/],
    [await framesOf(shape.root, { generation: 2 }), /manifest is invalid/],
  ]
  for (const [sent, message, keyEpoch = 1] of cases) {
    const device = member()
    device.app.keyEpoch = keyEpoch
    await assert.rejects(device.receiveAll(sent), { message, disposition: 'rejected' })
    assert.equal(device.app.starts, 0)
    // A path that climbs one level out of the staging folder would land in the member's root, so
    // that is where 'outside' is looked for.
    assert(!existsSync(join(device.root, shape.shapeId)) && !existsSync(join(device.root, 'outside')))
  }
})

test('the newest publication wins, also when it is an earlier source again', async () => {
  const newer = await publishTree(owner, newFolder(), { 'app.js': 'two' })
  const device = member()
  await device.receive(manifestFrame)
  await device.receiveAll(await framesOf(newer.root, { revision: 2 }))
  await device.receiveAll(chunks)
  // The refusal below must come from the recorded publication on disk, since the new receiver has
  // seen no frame yet.
  device.restart()
  assert.deepEqual(await device.receive(manifestFrame), {
    ready: false,
    superseded: true,
    shapeId: shape.shapeId,
  })
  assert.deepEqual([device.app.runs, device.app.starts], [newer.shapeId, 1])
  // The revision travels beside the manifest and isn't part of its digest, so the same manifest
  // can be refused at a lower revision and accepted at a higher one.
  await device.receiveAll(await framesOf(shape.root, { revision: 3 }))
  assert.deepEqual([device.app.runs, device.app.starts], [shape.shapeId, 2])
})

test('an earlier version leaves nothing, and can come again', async () => {
  const files = randomTree(2, 1)
  const [second, third] = [
    await publishTree(owner, newFolder(), files),
    await publishTree(owner, newFolder(), { 'app.js': 'three' }),
  ]
  const device = member()
  await device.receiveAll(frames)
  const cutOff = (await framesOf(second.root, { revision: 2 })).slice(0, -1)
  await device.receiveAll(cutOff)
  await device.receiveAll(await framesOf(third.root, { revision: 3 }))
  assert.deepEqual(readdirSync(device.root).sort(), ['latest-publication.json', third.shapeId].sort())
  // The receiver had already written most of these chunks before the folder was removed. It has to
  // forget that too, or it would take them for present and never complete the bundle.
  await device.receiveAll(await framesOf(second.root, { revision: 4 }))
  assert.equal(device.app.runs, second.shapeId)

  // Out of the mailbox, they can come after all else.
  await device.receiveAll(chunks)
  const late = join(device.root, `${shape.shapeId}.staging`)
  // This activation spares the stray chunks because they have just come. With the folder's time
  // set back to zero, the next one removes them.
  await device.receiveAll(await framesOf(third.root, { revision: 5 }))
  assert(existsSync(late))
  utimesSync(late, 0, 0)
  await device.receiveAll(await framesOf(second.root, { revision: 6 }))
  assert(!existsSync(late))
})

test('a failed activation is tried again after a pause and with the frame that failed, not with every other', async (t) => {
  // Only the date is mocked: the receiver awaits real timers between its steps and would hang if
  // those stood still too.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  const device = member()
  device.app.fails = true
  await assert.rejects(device.receiveAll(frames), /did not start/)
  // These resolve although the app doesn't run, as only the chunk that asked for the activation
  // reports its failure.
  await device.receiveAll(chunks.slice(0, -1))
  await assert.rejects(device.receive(chunks.at(-1)), /did not start/)
  // Still one start: within the pause the second failure is the remembered error, thrown without
  // touching the app.
  assert.deepEqual([device.app.starts, device.app.recorded], [1, ''])
  device.app.fails = false
  t.mock.timers.tick(30_000)
  await device.receive(chunks.at(-1))
  assert.equal(device.app.runs, shape.shapeId)
})

test('a failed activation doesn’t wait for the time before the clock was set back', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  const device = member()
  device.app.fails = true
  await assert.rejects(device.receiveAll(frames), /did not start/)
  device.app.fails = false
  // The retry time now lies a day and some seconds ahead, far beyond the longest pause of one
  // hour, so it can't be a real pause and is disregarded.
  t.mock.timers.setTime(Date.now() - 24 * 3_600_000)
  await device.receive(chunks.at(-1))
  assert.equal(device.app.runs, shape.shapeId)
})

test('metadata that was signed again replaces the old, whether it comes before or after its manifest', async () => {
  const publisherCertificate = { ...certificate, keyEpoch: 2 }
  // The same files give the same Shape id, but the new signature changes the metadata and with it
  // the manifest digest.
  const renewed = await publishTree(owner, newFolder(), files, { publisherCertificate })
  const [manifest, metadata] = await framesOf(renewed.root, { revision: 2 })
  // Two frames are enough, since the source files are already in the member's bundle. Metadata
  // that comes first is kept apart under its hash until a manifest lists it.
  for (const sent of [
    [manifest, metadata],
    [metadata, manifest],
  ]) {
    const device = member()
    await device.receiveAll(frames)
    const before = device.app.recorded
    device.app.keyEpoch = 2
    await device.receiveAll(sent)
    assert.notEqual(device.app.recorded, before)
  }
})
