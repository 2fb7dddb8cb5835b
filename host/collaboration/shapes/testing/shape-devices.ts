/*
 * Helpers for tests and benchmarks that make a random tree, publish it as a device's bundle and
 * turn that bundle into the frames a transfer would queue.
 */
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { writeTree } from '../../../../tests/support/write-tree.ts'
import type { Device } from '../../../membership/testing/sharing-devices.ts'
import { type PublishShapeInput, publishShape } from '../shape-bundle.ts'
import { buildShapeTransferManifest, shapeTransferFrames } from '../shape-transfer.ts'

export type Tree = Record<string, string | Buffer>

/** Publishes the files as `device`, with `folder` for its source and its bundles. */
export function publishTree(
  device: Device,
  folder: string,
  files: Tree,
  changes: Partial<PublishShapeInput> = {},
) {
  // `changes` is spread last and can replace even the folders, but `files` are still written below
  // `folder`.
  const { certificate } = device.authority()
  return publishShape({
    sourceDir: writeTree(join(folder, 'source'), files),
    outputDir: join(folder, 'published'),
    workspaceId: certificate.workspaceId,
    publisherIdentity: device.identity,
    publisherCertificate: certificate,
    ...changes,
  })
}

export async function framesOf(bundleDir: string, { revision = 1, generation = 1 } = {}) {
  const manifest = await buildShapeTransferManifest(bundleDir, generation)
  return Array.fromAsync(shapeTransferFrames(manifest, bundleDir, revision))
}

/**
 * Sizes are rounded down: 100 files of 20 MiB get 209,715 bytes each, 20 bytes short in all. The
 * index modulo 40 spreads them over at most 40 folders.
 */
export function randomTree(files: number, mebibytes: number): Tree {
  const content = () => randomBytes(Math.floor((mebibytes * 2 ** 20) / files))
  return Object.fromEntries(
    Array.from({ length: files }, (_, index) => [`src/${index % 40}/${index}`, content()]),
  )
}
