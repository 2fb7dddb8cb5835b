type Listener<Type extends keyof WindowEventMap> = (event: WindowEventMap[Type]) => unknown

/** For all that the page's events start: what fails in it would reach the app's own handlers as a fault of the app. */
export function unfelt<Given extends unknown[]>(
  act: (...given: Given) => unknown,
): (...given: Given) => void {
  return (...given) => {
    try {
      const result = act(...given)
      if (result instanceof Promise) result.catch(() => {})
    } catch {
      // The app goes on as if nobody had listened.
    }
  }
}

const listenAgain: (() => void)[] = []

/** Listens for as long as the page lives: with `document.write`, an app removes every listener of its own page. */
export function listen<Type extends keyof WindowEventMap>(
  type: Type,
  listener: Listener<Type>,
  options?: AddEventListenerOptions,
): void {
  const heard = unfelt(listener)
  const add = () => addEventListener(type, heard, options)
  add()
  listenAgain.push(add)
  if (listenAgain.length > 1) return
  const observer = new MutationObserver(() => {
    for (const again of listenAgain) again()
  })
  observer.observe(document, { childList: true })
}
