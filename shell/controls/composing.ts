import type { KeyboardEvent } from 'react'

/** Enter and Escape belong to the input method while it composes a character, as for Chinese or Japanese. */
export function isComposing({ nativeEvent }: KeyboardEvent): boolean {
  // Some input methods end the composition first; their key then has this code.
  return nativeEvent.isComposing || nativeEvent.keyCode === 229
}
