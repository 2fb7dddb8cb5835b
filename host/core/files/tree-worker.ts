/*
 * Serves folder copies and flushes from a worker, and exports their types for the pool that calls
 * them.
 */
import { serveOperations } from '../async/worker-pool.ts'
import { copyTree } from './copy-tree.ts'
import { flushTree } from './flush-tree.ts'

const treeOperations = { copyTree: (from: string, to: string) => copyTree(from, to), flushTree }

export type TreeOperations = typeof treeOperations

serveOperations(treeOperations)
