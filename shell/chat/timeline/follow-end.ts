/** This near the end counts as being there. */
const END_PIXELS = 24

export interface EndFollower {
  toEnd(): void
  dispose(): void
}

/** Keeps a list scrolled to its end while its content grows, until the person goes up to read something. */
export function followEnd(
  list: HTMLElement,
  content: HTMLElement,
  onAway: (away: boolean) => void,
): EndFollower {
  let following = true
  let lastTop = 0
  const distance = () => list.scrollHeight - list.clientHeight - list.scrollTop

  function settle() {
    if (following) list.scrollTop = list.scrollHeight
    lastTop = list.scrollTop
    onAway(distance() > END_PIXELS)
  }

  function scrolled() {
    // Content that shrinks also moves the list up, but leaves it at the end.
    if (list.scrollTop < lastTop) following &&= distance() <= 1
    else if (list.scrollTop > lastTop) following ||= distance() <= END_PIXELS
    lastTop = list.scrollTop
    onAway(!following && distance() > END_PIXELS)
  }

  /** What the person opens stays under their pointer. */
  function clicked({ target }: MouseEvent) {
    if (!(target instanceof Element && target.closest('[aria-expanded]'))) return
    following = false
    requestAnimationFrame(() => {
      following = distance() <= END_PIXELS
    })
  }

  const listening = new AbortController()
  list.addEventListener('scroll', scrolled, { signal: listening.signal })
  list.addEventListener('click', clicked, { signal: listening.signal })
  const sizes = new ResizeObserver(settle)
  sizes.observe(list)
  sizes.observe(content)
  settle()

  return {
    toEnd() {
      following = true
      settle()
    },
    dispose() {
      listening.abort()
      sizes.disconnect()
    },
  }
}
