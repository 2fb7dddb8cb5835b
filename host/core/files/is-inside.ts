import { isAbsolute, relative, sep } from 'node:path'

/** True for `root` itself and all below it. Only the names are compared: resolve links first where they matter. */
export function isInside(path: string, root: string): boolean {
  const way = relative(root, path)
  return way.split(sep)[0] !== '..' && !isAbsolute(way)
}
