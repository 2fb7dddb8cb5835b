import { randomUUID } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, isAbsolute, join } from 'node:path'
import { z } from 'zod'
import { CodedError } from '../../core/coded-error.ts'
import { removeTree } from '../../core/files/remove-tree.ts'
import type { CheckpointEntry, CheckpointMeta } from '../../core/records/source-records.ts'
import { isEnvFileName, isExcludedName, isPortableSourcePath } from './portable-source.ts'
import { SourceFolder } from './source-folder.ts'

export const CHECKPOINT_DIR_PATTERN = /^checkpoint-(\d{6})$/
export const CHECKPOINT_META_FILE = 'meta.json'
export const CHECKPOINT_PROJECT_DIR = 'project'
const MAX_CHECKPOINT_NUMBER = 999_999
const MAX_LABEL = 200
const STAGED_CHECKPOINT = /^\.checkpoint-\d{6}-.*\.tmp$/
const RESTORE_PREFIX = '.workspace-restore-'
const PREVIOUS_PREFIX = '.workspace-previous-'

const metaSchema = z.looseObject({
  layout: z.string().optional(),
  label: z.string().nullable().optional(),
  auto: z.boolean().optional(),
  createdAt: z.string().nullable().optional(),
})

export interface SavedEnvFile {
  relative: string
  contents: Uint8Array
  mode: number
}

export function padCheckpointNumber(number: number): string {
  return String(number).padStart(6, '0')
}

/** Its message is fit for the person, who asked for the checkpoint. */
function refusal(code: string, message: string): CodedError {
  return new CodedError(code, message, { userMessage: message })
}

function isMissingOrEmpty(folder: string): boolean {
  return !existsSync(folder) || readdirSync(folder).length === 0
}

export function readCheckpointMeta(checkpoint: string): z.output<typeof metaSchema> | null {
  try {
    return metaSchema.parse(JSON.parse(readFileSync(join(checkpoint, CHECKPOINT_META_FILE), 'utf8')))
  } catch {
    // Its number still counts, so a checkpoint without readable metadata stays in the list.
    return null
  }
}

export function listCheckpoints(checkpointsDir: string): CheckpointEntry[] {
  let names: string[]
  try {
    names = readdirSync(checkpointsDir, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && CHECKPOINT_DIR_PATTERN.test(entry.name))
      .map((entry) => entry.name)
  } catch {
    return []
  }
  return names.sort().map((id) => {
    const meta = readCheckpointMeta(join(checkpointsDir, id))
    return {
      id,
      num: Number(CHECKPOINT_DIR_PATTERN.exec(id)![1]),
      label: meta?.label ?? '',
      auto: meta?.auto === true,
      createdAt: meta?.createdAt ?? null,
    }
  })
}

/** Copies files, folders and links; pipes and sockets are no source and are left out. */
function copyFolder(source: SourceFolder, target: string, accepts: (name: string) => boolean): void {
  mkdirSync(target, { mode: 0o700 })
  for (const entry of source.entries()) {
    const { name } = entry
    if (!accepts(name)) continue
    const to = join(target, name)
    if (entry.isDirectory()) {
      using folder = source.folder(name)
      copyFolder(folder, to, accepts)
    } else if (entry.isSymbolicLink()) {
      symlinkSync(source.link(name), to)
    } else if (entry.isFile()) {
      source.copyFile(name, to)
    }
  }
  chmodSync(target, source.mode)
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
  const number = (listCheckpoints(checkpointsDir).at(-1)?.num ?? 0) + 1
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
  const staging = join(checkpointsDir, `.${id}-${randomUUID()}.tmp`)
  mkdirSync(staging, { mode: 0o700 })
  try {
    const project = join(staging, CHECKPOINT_PROJECT_DIR)
    using source = SourceFolder.open(sourceDir)
    copyFolder(source, project, isPortableSourcePath)
    if (isMissingOrEmpty(project)) {
      throw refusal(
        'CHECKPOINT_EMPTY',
        'Nothing portable to checkpoint — project only contains local installs, caches, or secrets.',
      )
    }
    writeFileSync(join(staging, CHECKPOINT_META_FILE), `${JSON.stringify(meta, null, 2)}\n`)
    renameSync(staging, join(checkpointsDir, id))
    return meta
  } finally {
    removeTree(staging)
  }
}

/** The folder of a checkpoint that can be put back. */
function checkpointSource(checkpointsDir: string, id: string): string {
  if (!CHECKPOINT_DIR_PATTERN.test(id)) throw new CodedError('INVALID_INPUT', `Invalid checkpoint id: ${id}`)
  const checkpoint = join(checkpointsDir, id)
  const project = join(checkpoint, CHECKPOINT_PROJECT_DIR)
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
  const project = checkpointSource(checkpointsDir, id)
  if (snapshotFirst && !isMissingOrEmpty(sourceDir)) {
    createCheckpoint(sourceDir, checkpointsDir, { label: `before restoring ${id}`, auto: true })
  }
  const workspaceRoot = dirname(sourceDir)
  mkdirSync(workspaceRoot, { recursive: true, mode: 0o700 })
  const pair = `${process.pid}-${randomUUID()}`
  const restored = join(workspaceRoot, `${RESTORE_PREFIX}${pair}`)
  const previous = join(workspaceRoot, `${PREVIOUS_PREFIX}${pair}`)
  try {
    using source = SourceFolder.open(project)
    copyFolder(source, restored, () => true)
    // Secrets keep today's values: they never travel back in time with the source.
    restoreEnvFiles(restored, collectEnvFiles(sourceDir))
    if (isMissingOrEmpty(restored)) {
      throw refusal('CHECKPOINT_EMPTY', `Checkpoint contains no project files: ${id}`)
    }
    swapSource(sourceDir, restored, previous)
  } finally {
    removeTree(restored)
  }
  removeQuietly(previous)
  return { restored: id }
}

function removeQuietly(leftover: string): void {
  try {
    removeTree(leftover)
  } catch {
    // The source is whole; the next opening of the app tries again.
  }
}

function swapSource(sourceDir: string, restored: string, previous: string): void {
  const hadSource = existsSync(sourceDir)
  if (hadSource) renameSync(sourceDir, previous)
  try {
    renameSync(restored, sourceDir)
  } catch (error) {
    if (hadSource && !existsSync(sourceDir)) renameSync(previous, sourceDir)
    throw error
  }
}

/** Finishes what a process left that ended in the middle of a restore: the source is whole again. */
export function recoverInterruptedRestore(sourceDir: string, checkpointsDir: string): void {
  const workspaceRoot = dirname(sourceDir)
  const names = readdirSync(workspaceRoot)
  const previous = names.filter((name) => name.startsWith(PREVIOUS_PREFIX))
  if (!existsSync(sourceDir)) {
    const twin = (name: string) => name.replace(PREVIOUS_PREFIX, RESTORE_PREFIX)
    const movedAt = (name: string) => lstatSync(join(workspaceRoot, name)).ctimeMs
    const [last] = [...previous].sort((a, b) => movedAt(b) - movedAt(a))
    const best = previous.find((name) => names.includes(twin(name))) ?? last
    if (best === undefined) return
    renameSync(join(workspaceRoot, best), sourceDir)
  }
  for (const name of names) {
    if (name.startsWith(RESTORE_PREFIX) || name.startsWith(PREVIOUS_PREFIX)) {
      removeQuietly(join(workspaceRoot, name))
    }
  }
  for (const name of existsSync(checkpointsDir) ? readdirSync(checkpointsDir) : []) {
    if (STAGED_CHECKPOINT.test(name)) removeQuietly(join(checkpointsDir, name))
  }
}

export function collectEnvFiles(root: string): SavedEnvFile[] {
  if (!existsSync(root)) return []
  const files: SavedEnvFile[] = []
  const visit = (folder: SourceFolder, path: string) => {
    for (const entry of folder.entries()) {
      const { name } = entry
      if (isExcludedName(name)) continue
      const relative = join(path, name)
      if (entry.isDirectory()) {
        using child = folder.folder(name)
        visit(child, relative)
      } else if (entry.isFile() && isEnvFileName(name)) {
        const file = folder.read(name)
        if (file) files.push({ relative, ...file })
      }
    }
  }
  using source = SourceFolder.open(root)
  visit(source, '')
  return files
}

export function restoreEnvFiles(root: string, files: readonly SavedEnvFile[]): void {
  mkdirSync(root, { recursive: true, mode: 0o700 })
  for (const { relative, contents, mode } of files) {
    const steps = relative.split(/[/\\]/)
    if (relative === '' || isAbsolute(relative) || steps.includes('..')) {
      throw new CodedError('INVALID_FILE', `Invalid saved environment path: ${relative}`)
    }
    for (let length = 1; length < steps.length; length++) {
      makeRealFolder(join(root, ...steps.slice(0, length)))
    }
    const target = join(root, ...steps)
    if (lstatSync(target, { throwIfNoEntry: false })?.isFile() === false) {
      rmSync(target, { recursive: true, force: true })
    }
    writeFileSync(target, contents, { mode: 0o600 })
    chmodSync(target, mode || 0o600)
  }
}

function makeRealFolder(path: string): void {
  const found = lstatSync(path, { throwIfNoEntry: false })
  if (found?.isDirectory()) return
  if (found) rmSync(path, { force: true })
  mkdirSync(path, { mode: 0o755 })
}
