import { serveOperations } from '../../core/async/worker-pool.ts'
import {
  bundleFiles,
  collatePaths,
  copyShapeSource,
  type KnownFiles,
  mismatchingFiles,
  readShapeSource,
  shapeIdOf,
  shapeSourceInventory,
  shapeSourceSignature,
  signatureOf,
  sourceDependencyDigest,
} from './shape-files.ts'

const shapeOperations = {
  shapeSourceInventory(root: string) {
    const files = shapeSourceInventory(root)
    return { files, shapeId: shapeIdOf(files) }
  },
  shapeSourceSignature,
  readShapeSource(root: string, known?: KnownFiles) {
    const files = readShapeSource(root, known)
    return { files, shapeId: shapeIdOf(files.values()), signature: signatureOf(files.keys()) }
  },
  copyShapeSource,
  sourceDependencyDigest,
  mismatchingFiles,
  bundleFiles,
}

export type ShapeOperations = typeof shapeOperations

// The first comparison loads the order of characters for the whole process, which would hold the main loop for 10 ms.
collatePaths('a', 'b')

serveOperations(shapeOperations)
