const BLINKING_MS = 10_000

/** Stops the text caret's blinking while nobody types, as desktops do: it is the larger part of an idle window's work. */
export function restCaretWhenIdle(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let resting: HTMLElement | null = null

  function rest() {
    // On the field alone: the property is inherited, and on the root it would restyle a whole long chat.
    resting = document.querySelector<HTMLElement>('input:focus, textarea:focus')
    resting?.style.setProperty('caret-animation', 'manual')
  }

  function blink() {
    resting?.style.removeProperty('caret-animation')
    clearTimeout(timer)
    timer = setTimeout(rest, BLINKING_MS)
  }

  for (const type of ['focusin', 'keydown', 'pointerdown']) addEventListener(type, blink, { capture: true })
}
