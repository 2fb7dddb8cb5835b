/** One event of a server-sent event stream. */
export interface EventFrame {
  event: string
  data: string
}

/** Reads the lines between two blank lines. Several data lines are joined with nothing between them. */
export function parseEventFrame(text: string): EventFrame {
  const frame = { event: '', data: '' }
  for (const line of text.split('\n')) {
    if (line.startsWith('event:')) frame.event = line.slice('event:'.length).trim()
    if (line.startsWith('data:')) frame.data += line.slice('data:'.length).trim()
  }
  return frame
}
