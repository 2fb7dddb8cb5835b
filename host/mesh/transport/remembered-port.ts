import { randomInt } from 'node:crypto'
import { readFile, writeFile } from 'node:fs/promises'

const DYNAMIC_PORTS = { first: 49_152, end: 65_536 }
const FRESH_ATTEMPTS = 3

/**
 * Binds to the port that `file` names, or else to a new one, which it notes there. After a kill, a peer's Iroh dials
 * the port that it knew for a minute or more, whatever it is told. One fixed port would not do: a closed endpoint
 * keeps its socket until it is garbage-collected.
 */
export async function bindToRememberedPort<T>(
  file: string,
  bind: (addresses: string[]) => Promise<T>,
): Promise<T> {
  // The file is only a hint: without it, peers take longer to come back.
  const remembered = Number(await readFile(file, 'utf8').catch(() => ''))
  const fresh = Array.from({ length: FRESH_ATTEMPTS }, () =>
    randomInt(DYNAMIC_PORTS.first, DYNAMIC_PORTS.end),
  )
  for (const port of remembered ? [remembered, ...fresh] : fresh) {
    const bound = await bind([`0.0.0.0:${port}`, `[::]:${port}`])
      .catch(() => bind([`0.0.0.0:${port}`]))
      .catch(() => null)
    if (!bound) continue
    if (port !== remembered) await writeFile(file, String(port)).catch(() => {})
    return bound
  }
  return bind([])
}
