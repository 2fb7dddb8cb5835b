/*
 * Benchmarks for publishing a Shape to other devices and for receiving one, each reported as a
 * line with the seconds taken and the longest block of the main loop. Both prepare their random
 * files before the clock starts, and keep work that belongs to other devices out of the measured
 * part.
 */
import { join } from 'node:path'
import { longestBlockIn, reportBlocks } from '../../../../tests/bench/blocks.ts'
import { seconds } from '../../../../tests/bench/timing.ts'
import { writeTree } from '../../../../tests/support/write-tree.ts'
import { SharingDevices } from '../../../membership/testing/sharing-devices.ts'
import { MeshGroup } from '../../../mesh/testing/mesh-group.ts'
import { verifyShapeBundle } from '../shape-bundle.ts'
import { ShapeReceiver } from '../shape-receiver.ts'
import { sendShapeBundle } from '../shape-transfer.ts'
import { SourceShape } from '../source-shape.ts'
import { framesOf, publishTree, randomTree } from './shape-devices.ts'

/**
 * `finally` stops the block reports when the work settles, even if it fails, so no later block is
 * counted.
 */
async function timed(work: () => Promise<unknown>): Promise<string> {
  const blocks: string[] = []
  const stop = reportBlocks((line) => blocks.push(line))
  const time = await seconds(() => work().finally(stop))
  return `${time.toFixed(1)} s, longest block ${longestBlockIn(blocks.join())}`
}

export async function publishingAShape(): Promise<string> {
  const figures: string[] = []
  for (const members of [1, 3]) {
    // Declared ahead of the group, whose options read it on each call. The source folder is known
    // only once the group has started, so until then the id is undefined.
    let source: SourceShape | undefined
    await using group = await MeshGroup.start(members + 1, {
      options: () => ({ sourceShapeId: () => source?.id() }),
    })
    const [{ mesh, membership }, ...others] = group.abc
    // They share this process, and their receiving would be counted.
    for (const other of others) await other.stop()
    // Nor is delivery: the Connect service, which would take the frames into its mailbox, runs here too.
    mesh.outbox.flushSoon = () => {}
    const { paths } = membership.workspace
    source = new SourceShape(paths.sourceDir)
    writeTree(paths.sourceDir, randomTree(100, 20))
    const publish = async () => {
      // These replace the folders that `publishTree` would choose. The tree is already written
      // there, so the call passes no files and the clock doesn't count writing them.
      const places = { sourceDir: paths.sourceDir, outputDir: paths.publishedShapesDir }
      const shape = await publishTree(membership, paths.workspaceRoot, {}, places)
      await source!.digest()
      await sendShapeBundle({ mesh, peerIds: others.map(({ id }) => id), bundleDir: shape.root })
    }
    figures.push(`to ${members} ${await timed(publish)}`)
  }
  return `publishing a Shape of 20 MiB: ${figures.join('; ')}`
}

export async function receivingAShape(): Promise<string> {
  await using devices = await SharingDevices.start()
  const { owner } = devices
  const { certificate: publisherCertificate } = owner.authority()
  const { workspaceId } = publisherCertificate
  const figures: string[] = []
  for (const [files, mebibytes] of [
    [100, 1],
    [2000, 50],
  ] as const) {
    const folder = join(owner.root, `${files}`)
    // All frames are made and held in memory first, so reading and encoding the bundle isn't part
    // of the time.
    const frames = await framesOf((await publishTree(owner, folder, randomTree(files, mebibytes))).root)
    const receiver = new ShapeReceiver({
      root: join(folder, 'received'),
      workspaceId,
      // Matches the default generation that `framesOf` puts into the frames.
      dataGeneration: () => 1,
      verifyIncomingBundle: ({ bundleDir }) =>
        verifyShapeBundle({ bundleDir, workspaceId, publisherCertificate }),
      onReady: async () => ({}),
      isActive: () => false,
      onActivated() {},
    })
    const receive = async () => {
      // One at a time and in order, so the manifest is taken in before the first chunk.
      for (const frame of frames) await receiver.receive(frame)
    }
    figures.push(`${files} files of ${mebibytes} MiB in all ${await timed(receive)}`)
  }
  return `staging and verifying a Shape: ${figures.join('; ')}`
}
