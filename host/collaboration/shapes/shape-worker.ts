import { serveOperations } from '../../core/async/worker-pool.ts'
import { bundleFiles } from './bundle-files.ts'
import {
  copyShapeSource,
  type KnownFiles,
  mismatchingFiles,
  readShapeSource,
  shapeIdOf,
  shapeSourceInventory,
  shapeSourceSignature,
  sourceDependencyDigest,
} from './shape-source.ts'

const shapeOperations = {
  shapeSourceInventory,
  shapeSourceSignature,
  readShapeSource(root: string, known?: KnownFiles) {
    const files = readShapeSource(root, known)
    return { files, shapeId: shapeIdOf(files.values()) }
  },
  copyShapeSource,
  sourceDependencyDigest,
  mismatchingFiles,
  bundleFiles,
}

export type ShapeOperations = typeof shapeOperations

serveOperations(shapeOperations)
