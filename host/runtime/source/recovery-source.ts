import { join } from 'node:path'
import { CodedError } from '../../core/coded-error.ts'
import { type CopyRules, copyTree } from '../../core/files/copy-tree.ts'
import { fileSha256Sync } from '../../core/files/file-digest.ts'
import { encodePath, listFolder } from '../../core/files/file-names.ts'
import { flushTree } from '../../core/files/flush-tree.ts'
import { RUNTIME_QUOTA_BOUNDS } from '../policy/runtime-quotas.ts'
import { carryOver } from './carry-over.ts'

/**
 * What a source may take at most on any computer. A file can be longer than that all the same, when most of it was
 * never written; but a point is read whole, holes and all.
 */
const MAX_FILE_BYTES = RUNTIME_QUOTA_BOUNDS.volumesMib.workspace[1] * 2 ** 20

const RECOVERY_SOURCE_EXCLUDED_NAMES = new Set(['node_modules', '.git', 'dist', '.vite-cache'])

export interface RecoverySourceFile {
  path: string
  bytes: number
  sha256: string
}

const isSecretName = (name: string) => name.startsWith('.env')

function linkRefusal(path: string): CodedError {
  return new CodedError('RECOVERY_SOURCE_LINK', 'Recovery source cannot contain links', {
    userMessage: `Recovery can’t save “${path}” in your app’s source because it is a link. Ask the assistant to replace it with a copy.`,
  })
}

function specialFileRefusal(path: string): CodedError {
  return new CodedError('RECOVERY_SOURCE_SPECIAL_FILE', 'Recovery source supports regular files only', {
    userMessage: `Recovery can’t save “${path}” in your app’s source because it isn’t a file or folder. Ask the assistant to remove it.`,
  })
}

function lengthRefusal(path: string): CodedError {
  return new CodedError('RECOVERY_SOURCE_FILE_TOO_LONG', 'Recovery source has a file beyond its limit', {
    userMessage: `Recovery can’t save “${path}” in your app’s source because it is too long. Ask the assistant to remove it.`,
  })
}

const accepts = (name: string) => !RECOVERY_SOURCE_EXCLUDED_NAMES.has(name) && !isSecretName(name)

const RECOVERY_RULES: CopyRules = {
  accepts,
  check(path, kind, stats) {
    if (kind === 'link' || (stats && stats.nlink > 1)) throw linkRefusal(path)
    if (kind === 'other') throw specialFileRefusal(path)
    if (stats && stats.size > MAX_FILE_BYTES) throw lengthRefusal(path)
  },
}

/**
 * Copies what a Recovery point holds of a source: folders and regular files, without secrets and caches. What `known`,
 * the source in an earlier point, holds alike takes no space of its own.
 */
export function copyRecoverySource(sourceDir: string, destination: string, known?: string): void {
  copyTree(sourceDir, destination, RECOVERY_RULES, known)
  flushTree(destination)
}

/** Builds the tree that will replace `sourceDir`: a point's source, with today's secrets and version history. */
export function stageRecoverySource(pointSource: string, sourceDir: string, staged: string): void {
  copyTree(pointSource, staged, { accepts })
  carryOver(sourceDir, staged, {
    carries: ({ name }) => name === '.git' || isSecretName(name),
    skips: (name) => name === 'node_modules',
  })
}

/** The regular files of a copied tree, sorted by path. */
export function recoverySourceInventory(root: string): RecoverySourceFile[] {
  const filesBelow = (prefix: string): RecoverySourceFile[] =>
    listFolder(join(root, prefix)).flatMap(({ name, kind }) => {
      const path = `${prefix}${name}`
      if (kind === 'folder') return filesBelow(`${path}/`)
      return kind === 'file' ? [{ path, ...fileSha256Sync(encodePath(join(root, path))) }] : []
    })
  return filesBelow('').sort((a, b) => a.path.localeCompare(b.path))
}
