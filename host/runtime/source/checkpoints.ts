/*
 * Keeps numbered copies of an app's source and puts one back on request. A new copy is built with
 * its metadata in a hidden staging folder, flushed to disk and then renamed, so it gets its final
 * name only when complete. A restore checks the id, by default saves the present source as one
 * more checkpoint, and fills the replacement tree inside `exchangeSource`. No index is kept: ids,
 * their order and the next number are read from the folder names.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { CodedError } from '../../core/coded-error.ts'
import { flushFolderSync } from '../../core/files/atomic-file.ts'
import { copyTree } from '../../core/files/copy-tree.ts'
import { flushTree } from '../../core/files/flush-tree.ts'
import { removeTree } from '../../core/files/remove-tree.ts'
import type { CheckpointEntry, CheckpointMeta } from '../../core/records/source-records.ts'
import { carryOver } from './carry-over.ts'
import { isPortableSourcePath } from './portable-source.ts'
import { exchangeSource, isMissingOrEmpty, removeQuietly } from './source-exchange.ts'

/**
 * The fixed width of six digits makes the order of the names as text the same as the order of the
 * numbers.
 */
export const CHECKPOINT_DIR_PATTERN = /^checkpoint-(\d{6})$/
export const CHECKPOINT_META_FILE = 'meta.json'
export const CHECKPOINT_PROJECT_DIR = 'project'
const MAX_CHECKPOINT_NUMBER = 999_999
const MAX_LABEL = 200
const STAGED_CHECKPOINT = /^\.checkpoint-\d{6}-.*\.tmp$/

const metaSchema = z.looseObject({
  layout: z.string().optional(),
  label: z.string().nullable().optional(),
  auto: z.boolean().optional(),
  createdAt: z.string().nullable().optional(),
})

export function padCheckpointNumber(number: number): string {
  return String(number).padStart(6, '0')
}

/** An error whose message is also shown to the person. */
function refusal(code: string, message: string): CodedError {
  return new CodedError(code, message, { userMessage: message })
}

export function readCheckpointMeta(checkpoint: string): z.output<typeof metaSchema> | null {
  try {
    return metaSchema.parse(JSON.parse(readFileSync(join(checkpoint, CHECKPOINT_META_FILE), 'utf8')))
  } catch {
    // Its number still counts, so a checkpoint without readable metadata stays in the list.
    return null
  }
}

/**
 * Links do not count as folders here. A checkpoints folder that cannot be read, for instance
 * because it does not exist yet, gives an empty list.
 */
function checkpointIds(checkpointsDir: string): string[] {
  try {
    return readdirSync(checkpointsDir, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && CHECKPOINT_DIR_PATTERN.test(entry.name))
      .map((entry) => entry.name)
      .sort()
  } catch {
    return []
  }
}

const numberOf = (id = '') => Number(CHECKPOINT_DIR_PATTERN.exec(id)?.[1] ?? 0)

export function listCheckpoints(checkpointsDir: string): CheckpointEntry[] {
  return checkpointIds(checkpointsDir).map((id) => {
    const meta = readCheckpointMeta(join(checkpointsDir, id))
    return {
      id,
      num: numberOf(id),
      label: meta?.label ?? '',
      auto: meta?.auto === true,
      createdAt: meta?.createdAt ?? null,
    }
  })
}

export function createCheckpoint(
  sourceDir: string,
  checkpointsDir: string,
  { label = '', auto = false }: { label?: string; auto?: boolean } = {},
): CheckpointMeta {
  if (isMissingOrEmpty(sourceDir)) {
    throw refusal('CHECKPOINT_EMPTY', 'Nothing to checkpoint — project is empty.')
  }
  mkdirSync(checkpointsDir, { recursive: true, mode: 0o700 })
  const last = checkpointIds(checkpointsDir).at(-1)
  // Counts on from the highest number, not from how many there are: after 1 and 7 comes 8. Without
  // any checkpoint `numberOf` gives 0, and the first becomes 1.
  const number = numberOf(last) + 1
  if (number > MAX_CHECKPOINT_NUMBER) {
    throw refusal('CHECKPOINT_LIMIT', 'This app has as many checkpoints as it can hold.')
  }
  const id = `checkpoint-${padCheckpointNumber(number)}`
  const meta: CheckpointMeta = {
    id,
    layout: CHECKPOINT_PROJECT_DIR,
    label: label.slice(0, MAX_LABEL),
    auto,
    createdAt: new Date().toISOString(),
  }
  // Lies beside its final place, so the rename does not cross file systems, and its dot keeps it
  // out of the list.
  const staging = join(checkpointsDir, `.${id}-${randomUUID()}.tmp`)
  mkdirSync(staging, { mode: 0o700 })
  try {
    const project = join(staging, CHECKPOINT_PROJECT_DIR)
    // Files that are unchanged since the latest checkpoint can be shared with it instead of being
    // stored again.
    const known = last && join(checkpointsDir, last, CHECKPOINT_PROJECT_DIR)
    copyTree(sourceDir, project, { accepts: isPortableSourcePath }, known)
    if (isMissingOrEmpty(project)) {
      throw refusal(
        'CHECKPOINT_EMPTY',
        'Nothing portable to checkpoint — project only contains local installs, caches, or secrets.',
      )
    }
    writeFileSync(join(staging, CHECKPOINT_META_FILE), `${JSON.stringify(meta, null, 2)}\n`)
    // The contents must be on disk before the new name is, or a power cut could leave a checkpoint
    // that looks finished with files that are not.
    flushTree(staging)
    renameSync(staging, join(checkpointsDir, id))
    // The source is about to be changed or replaced.
    flushFolderSync(checkpointsDir)
    return meta
  } finally {
    // Clears away a failed attempt; after the rename there is nothing left at this path.
    removeTree(staging)
  }
}

/** The folder of a checkpoint that can be put back. */
function checkpointSource(checkpointsDir: string, id: string): string {
  // Tested before the id becomes part of a path, so `../x` cannot lead out of the checkpoints
  // folder.
  if (!CHECKPOINT_DIR_PATTERN.test(id)) throw new CodedError('INVALID_INPUT', `Invalid checkpoint id: ${id}`)
  const checkpoint = join(checkpointsDir, id)
  const project = join(checkpoint, CHECKPOINT_PROJECT_DIR)
  // Unreadable metadata gives no layout, so such a checkpoint is listed but cannot be restored.
  if (readCheckpointMeta(checkpoint)?.layout !== CHECKPOINT_PROJECT_DIR || isMissingOrEmpty(project)) {
    throw refusal('CHECKPOINT_MISSING', `Checkpoint not found or empty: ${id}`)
  }
  return project
}

export function restoreCheckpoint(
  sourceDir: string,
  checkpointsDir: string,
  id: string,
  { snapshotFirst = true }: { snapshotFirst?: boolean } = {},
): { restored: string } {
  // Comes before the snapshot, so a wrong id does not add a checkpoint.
  const project = checkpointSource(checkpointsDir, id)
  if (snapshotFirst && !isMissingOrEmpty(sourceDir)) {
    createCheckpoint(sourceDir, checkpointsDir, { label: `before restoring ${id}`, auto: true })
  }
  exchangeSource(sourceDir, 'checkpoint', (restored) => {
    copyTree(project, restored)
    // Has to follow the copy, because it replaces what the checkpoint has put at the same paths.
    carryOver(sourceDir, restored)
    if (isMissingOrEmpty(restored)) {
      throw refusal('CHECKPOINT_EMPTY', `Checkpoint contains no project files: ${id}`)
    }
  })
  return { restored: id }
}

/** Removes the checkpoints that a killed process has left half written. */
export function removeUnfinishedCheckpoints(checkpointsDir: string): void {
  for (const name of existsSync(checkpointsDir) ? readdirSync(checkpointsDir) : []) {
    if (STAGED_CHECKPOINT.test(name)) removeQuietly(join(checkpointsDir, name))
  }
}
