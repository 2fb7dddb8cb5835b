/*
 * Draws a small dot in the colour of a tone, hidden from screen readers, so the text beside it
 * must carry the meaning.
 */
import { classes } from './classes.ts'
import type { Tone } from './tone.ts'

const COLOURS: Record<Tone, string> = {
  ok: 'bg-good',
  warn: 'bg-warning',
  err: 'bg-danger',
  default: 'bg-soft',
}

export function StatusDot({ tone }: { tone: Tone }) {
  return <span aria-hidden className={classes('size-2 shrink-0 rounded-full', COLOURS[tone])} />
}
