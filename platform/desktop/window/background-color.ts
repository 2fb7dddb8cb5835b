import type { ProtocolSession } from '../browser/browser-connection.ts'

/** What a page shows where it paints nothing, and before it paints at all. `color` is written as #rrggbb. */
export async function setBackgroundColor(session: ProtocolSession, color: string): Promise<void> {
  const value = colorNumber(color)
  const [r, g, b] = [value >> 16, (value >> 8) & 0xff, value & 0xff]
  await session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } })
}

export function colorNumber(color: string): number {
  return Number.parseInt(color.slice(1), 16)
}
