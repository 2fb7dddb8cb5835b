/*
 * Turns a written key such as `ctrl+shift+a` into the fields of a browser key event. The name is
 * split into the keys to hold and one last key; that key is brought to its canonical spelling, and
 * number, code and text are derived from the result. An unknown key, held or pressed, throws
 * before an event is built.
 */
import type { ProtocolValue } from '../browser/browser-connection.ts'

/** Keys with a name: their code when it differs, the number that old pages read, and the text that they enter. */
const NAMED_KEYS: Record<string, { number: number; text?: string }> = {
  Backspace: { number: 8 },
  Tab: { number: 9 },
  Enter: { number: 13, text: '\r' },
  Escape: { number: 27 },
  PageUp: { number: 33 },
  PageDown: { number: 34 },
  End: { number: 35 },
  Home: { number: 36 },
  ArrowLeft: { number: 37 },
  ArrowUp: { number: 38 },
  ArrowRight: { number: 39 },
  ArrowDown: { number: 40 },
  Insert: { number: 45 },
  Delete: { number: 46 },
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, { number: 112 + index }])),
}

const OTHER_NAMES: Record<string, string> = {
  Return: 'Enter',
  Esc: 'Escape',
  Space: ' ',
  Del: 'Delete',
  Up: 'ArrowUp',
  Down: 'ArrowDown',
  Left: 'ArrowLeft',
  Right: 'ArrowRight',
}

const MODIFIERS: Record<string, number> = { alt: 1, control: 2, ctrl: 2, meta: 4, shift: 8 }
const SHIFT = 8

/** The browser's description of a key such as `Enter`, `a` or `Control+Shift+ArrowLeft`. */
export function keyEvent(name: string): ProtocolValue {
  // The last part takes at least one character, so `Control++` holds Control and presses `+`.
  const [, prefix, last] = /^((?:\w+\+)*)(.+)$/s.exec(name) ?? ['', '', name]
  const modifiers = prefix!
    .split('+')
    .filter(Boolean)
    .reduce((all, one) => all | modifier(one), 0)
  const key = canonicalName(last!)
  const named = NAMED_KEYS[key]
  if (!named && [...key].length !== 1) throw new Error(`There is no key ${name}`)
  // `a` and `A` both give 65, `7` gives 55, and a character such as `é` gives 0.
  const number = named?.number ?? (/^[a-z0-9 ]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : 0)
  // Shift alone still enters text; with Alt, Control or Meta held the event carries none.
  const entersText = (modifiers & ~SHIFT) === 0
  return {
    key,
    code: named ? key : physicalKey(key),
    windowsVirtualKeyCode: number,
    modifiers,
    text: entersText ? (named ? named.text : key) : undefined,
  }
}

/**
 * Case is ignored: `esc` finds `Esc` and becomes `Escape`. What neither table knows keeps its
 * case, so `a` and `A` stay different keys.
 */
function canonicalName(name: string): string {
  const known = [...Object.keys(NAMED_KEYS), ...Object.keys(OTHER_NAMES)]
  const found = known.find((one) => one.toLowerCase() === name.toLowerCase()) ?? name
  return OTHER_NAMES[found] ?? found
}

function modifier(name: string): number {
  const bit = MODIFIERS[name.toLowerCase()]
  if (!bit) throw new Error(`${name} is not a key to hold`)
  return bit
}

function physicalKey(character: string): string {
  if (character === ' ') return 'Space'
  if (/^[a-z]$/i.test(character)) return `Key${character.toUpperCase()}`
  return /^[0-9]$/.test(character) ? `Digit${character}` : ''
}
