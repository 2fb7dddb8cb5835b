import { join } from 'node:path'
import { SourceFolder } from '../../core/files/source-folder.ts'
import { isPortableSourcePath } from './portable-source.ts'

/** Equal exactly when the accepted tree has the same paths, sizes and times; no content is read. */
export function sourceTreeSignature(
  root: string,
  accepts: (relativePath: string) => boolean = isPortableSourcePath,
): string {
  const parts: string[] = []
  const visit = (folder: SourceFolder, path: string) => {
    for (const entry of folder.entries()) {
      const relative = join(path, entry.name)
      if (!accepts(relative)) continue
      try {
        if (entry.kind === 'folder') {
          using child = folder.folder(entry.name)
          if (child) visit(child, relative)
        } else {
          const stats = folder.stat(entry.name)
          if (stats) parts.push(`${relative}:${stats.size}:${Math.round(stats.mtimeMs)}`)
        }
      } catch {
        parts.push(`${relative}:unreadable`)
      }
    }
  }
  try {
    using source = SourceFolder.open(root)
    visit(source, '')
  } catch {
    return ''
  }
  return parts.sort().join('|')
}
