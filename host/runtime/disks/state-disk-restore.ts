import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { open, rename, rm, stat } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { z } from 'zod'
import { hasErrorCode } from '../../core/coded-error.ts'
import { readJsonFile, writeJsonAtomic } from '../../core/files/json-file.ts'
import { SHA256_HEX_PATTERN } from '../../core/schema-checks.ts'
import { ExecutionContractError } from '../contract/execution-contract.ts'
import { createSparseSnapshot } from './sparse-snapshot.ts'

const RENAME_RETRY_MS = 3000
const RENAME_PAUSE_MS = 25

const restoreRecordSchema = z.object({
  version: z.literal(1),
  id: z.string().regex(/^[0-9a-f-]{36}$/),
  phase: z.enum(['pending', 'complete']),
})

/** An open replacement of the data disk. While it is `pending`, the previous disk wins. */
export type StateRestoreRecord = z.infer<typeof restoreRecordSchema>

function filesOf(diskPath: string, id: string) {
  return { staged: `${diskPath}.restore-${id}`, previous: `${diskPath}.rollback-${id}` }
}

function recordPath(diskPath: string): string {
  return `${diskPath}.transaction.json`
}

/** Windows refuses a rename while a scanner still looks at the file. */
async function renameWithRetry(from: string, to: string): Promise<void> {
  const deadline = performance.now() + RENAME_RETRY_MS
  for (;;) {
    try {
      return await rename(from, to)
    } catch (error) {
      const left = deadline - performance.now()
      const passing = process.platform === 'win32' && hasErrorCode(error, 'EPERM', 'EACCES', 'EBUSY')
      if (!passing || left <= 0) throw error
      await sleep(Math.min(RENAME_PAUSE_MS, left))
    }
  }
}

/** Without a second copy, where both lie on one file system. */
async function moveImage(from: string, to: string): Promise<boolean> {
  {
    await using image = await open(from, 'r+')
    await image.sync()
  }
  try {
    await renameWithRetry(from, to)
    return true
  } catch (error) {
    if (hasErrorCode(error, 'EXDEV')) return false
    throw error
  }
}

export interface StateDiskImage {
  logicalBytes: number
  rawSha256: string
  /** Nobody needs the image afterwards. A large disk may have no room for two of them. */
  disposable?: boolean
}

/** Puts an image, or a copy of it, in the disk's place and keeps the previous disk until the transaction ends. */
export async function stageStateDiskRestore(
  diskPath: string,
  sourcePath: string,
  { logicalBytes, rawSha256, disposable = false }: StateDiskImage,
): Promise<StateRestoreRecord> {
  const source = await stat(sourcePath)
  if (!source.isFile() || source.size !== logicalBytes || !SHA256_HEX_PATTERN.test(rawSha256)) {
    throw new ExecutionContractError('State backup content failed trusted size/digest metadata validation')
  }
  const record: StateRestoreRecord = { version: 1, id: randomUUID(), phase: 'pending' }
  const { staged, previous } = filesOf(diskPath, record.id)
  writeJsonAtomic(recordPath(diskPath), record)
  try {
    if (!disposable || !(await moveImage(sourcePath, staged))) await createSparseSnapshot(sourcePath, staged)
    await renameWithRetry(diskPath, previous)
    await renameWithRetry(staged, diskPath)
  } finally {
    await rm(staged, { force: true })
  }
  return record
}

export async function completeStateDiskRestore(diskPath: string, record: StateRestoreRecord): Promise<void> {
  writeJsonAtomic(recordPath(diskPath), { ...record, phase: 'complete' })
  await finishStateDiskRestore(diskPath)
}

/** Ends whatever transaction is open. Must run before the disk is mounted, also after a crash. */
export async function finishStateDiskRestore(diskPath: string): Promise<void> {
  const record = readRecord(diskPath)
  if (!record) return
  const { staged, previous } = filesOf(diskPath, record.id)
  if (record.phase === 'pending' && existsSync(previous)) await renameWithRetry(previous, diskPath)
  if (!existsSync(diskPath)) {
    throw new Error('Interrupted app-data restore has no complete disk; recovery files are retained')
  }
  for (const leftover of [staged, previous, recordPath(diskPath)]) await rm(leftover, { force: true })
}

function readRecord(diskPath: string): StateRestoreRecord | null {
  try {
    return readJsonFile(recordPath(diskPath), restoreRecordSchema)
  } catch (error) {
    throw new Error('Interrupted app-data restore record is invalid; the disk was not mounted', {
      cause: error,
    })
  }
}
