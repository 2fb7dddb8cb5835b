/*
 * Shows the application menu as a popover inside the page's own document and reports which item
 * was picked. Calling `menuPanel` once gives a function that opens the menu, and every request
 * builds a new panel from the menus passed in, places it inside the window and takes over the
 * keyboard until it closes. The variable `close` is shared by all requests and holds the teardown
 * of the panel now shown. Whatever ends the menu, be it a key, a press elsewhere, a blur or a
 * choice, goes through it.
 */
import type { Menu } from '../desktop.ts'

/* The source of `menuPanel` runs inside the window's page; see page-scripts.ts. */
// biome-ignore lint/suspicious/noExplicitAny: the types of a page's document are not part of this program
type PageObject = any
declare const document: PageObject
declare const window: PageObject
declare const CSSStyleSheet: new () => { replaceSync(text: string): void }

export interface MenuRequest {
  menus: readonly Menu[]
  /** Where the pointer was on the screen; absent for the corner of the window. */
  at?: { x: number; y: number }
}

/** The application menu as a panel over the page. It lives in our own world and in a closed shadow tree. */
export function menuPanel(tell: (notice: { item: string }) => void): (request: MenuRequest) => void {
  // Kept inside the function because only the function's text reaches the page, where a constant
  // of this module would not exist.
  const STYLE = `
    :host { all: initial; position: fixed; inset: auto; margin: 0; padding: 0; border: 0; background: none;
      overflow: visible; pointer-events: auto; color-scheme: light }
    :host([dark]) { color-scheme: dark }
    .panel { box-sizing: border-box; width: 248px; max-height: calc(100vh - 16px); overflow: auto; padding: 6px;
      border-radius: 10px; border: 1px solid light-dark(#d5d3cf, #45494b); outline: none;
      background: light-dark(#fbfaf9, #282c2e); color: light-dark(#1d2021, #eceae6);
      box-shadow: 0 10px 32px rgb(0 0 0 / 32%); font: 13px/1.4 system-ui, sans-serif; user-select: none }
    .name { padding: 7px 10px 3px; font-size: 11px; font-weight: 600; color: light-dark(#65605a, #aaa59e) }
    .item { display: flex; justify-content: space-between; gap: 16px; padding: 5px 10px; border-radius: 6px }
    .item[data-active] { background: light-dark(#2f5d8f, #3f6f9f); color: #fff }
    .key { opacity: .7; white-space: nowrap }
  `
  let close = () => {}

  return ({ menus, at }) => {
    // Comes before `activeElement` is read: closing an earlier panel gives the focus back, so
    // `returnTo` is the page's element and not a host that is about to vanish.
    close()
    const returnTo = document.activeElement
    const host = document.createElement('div')
    const root = host.attachShadow({ mode: 'closed' })
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(STYLE)
    root.adoptedStyleSheets = [sheet]
    host.toggleAttribute('dark', document.documentElement.classList.contains('dark'))
    // A manual popover has no dismissal by the browser, so the listeners below must do all the
    // closing.
    host.popover = 'manual'

    const element = (className: string, role: string, text = '') => {
      const made = document.createElement('div')
      made.className = className
      made.setAttribute('role', role)
      made.textContent = text
      return made
    }
    const panel = element('panel', 'menu')
    panel.tabIndex = -1
    panel.setAttribute('aria-label', 'Application menu')
    const rows: { row: PageObject; id: string }[] = []
    for (const menu of menus) {
      const group = element('', 'group')
      group.setAttribute('aria-label', menu.label)
      group.append(element('name', 'presentation', menu.label))
      for (const item of menu.items) {
        const row = element('item', 'menuitem', item.label)
        // Counts on across the groups, so the id always matches the row's index in `rows`.
        row.id = `item-${rows.length}`
        if (item.accelerator)
          row.append(element('key', 'presentation', item.accelerator.replace('Control', 'Ctrl')))
        rows.push({ row, id: item.id })
        group.append(row)
      }
      panel.append(group)
    }
    root.append(panel)
    document.documentElement.append(host)
    host.showPopover()

    // Keeps 8 pixels free on both sides. Wanted 900 with size 248 in a room of 1024 gives 768; if
    // the panel does not fit at all, the result is 8.
    const place = (wanted: number, size: number, room: number) =>
      Math.max(8, Math.min(wanted, room - size - 8))
    const frameWidth = (window.outerWidth - window.innerWidth) / 2
    const x = at ? at.x - window.screenX - frameWidth : 8
    // Takes the bottom border to be as wide as a side one. With outer 1040 by 850 and inner 1024
    // by 768, the border is 8 and the bar above the page 850 - 768 - 8 = 74.
    const y = at ? at.y - window.screenY - (window.outerHeight - window.innerHeight - frameWidth) : 8
    host.style.left = `${place(x, panel.offsetWidth, window.innerWidth)}px`
    host.style.top = `${place(y, panel.offsetHeight, window.innerHeight)}px`
    panel.focus({ preventScroll: true })

    let active = -1
    const activate = (index: number) => {
      rows[active]?.row.removeAttribute('data-active')
      // Wraps at both ends: of five rows, index 5 becomes 0 and -1 becomes 4.
      active = (index + rows.length) % rows.length
      rows[active]!.row.setAttribute('data-active', '')
      rows[active]!.row.scrollIntoView({ block: 'nearest' })
      panel.setAttribute('aria-activedescendant', rows[active]!.row.id)
    }
    const choose = (index: number) => {
      const chosen = rows[index]
      // Closes first, so the focus is back in the page before the item is told. With no active
      // row, `rows[-1]` is undefined and the menu just closes.
      close()
      if (chosen) tell({ item: chosen.id })
    }
    const moves: Record<string, () => void> = {
      ArrowDown: () => activate(active + 1),
      // From the initial -1, a plain step back would give -2 and skip the last row.
      ArrowUp: () => activate(active < 0 ? -1 : active - 1),
      Home: () => activate(0),
      End: () => activate(-1),
      Enter: () => choose(active),
      ' ': () => choose(active),
      Escape: () => close(),
      F10: () => close(),
      Tab: () => close(),
    }
    const onKey = (event: PageObject) => {
      if (!event.isTrusted || event.key === 'Alt') return
      // Keys without a move are swallowed too, so the page gets no typing while the menu is open.
      event.preventDefault()
      event.stopImmediatePropagation()
      moves[event.key]?.()
    }
    const onPress = (event: PageObject) => {
      if (event.composedPath()[0] !== host && event.target !== host) close()
    }
    const onBlur = () => close()
    rows.forEach(({ row }, index) => {
      row.addEventListener('pointermove', () => index !== active && activate(index))
      row.addEventListener('click', (event: PageObject) => event.isTrusted && choose(index))
    })
    window.addEventListener('keydown', onKey, true)
    window.addEventListener('pointerdown', onPress, true)
    // Not capturing, since the blur of an element does not bubble: only the window's own loss of
    // focus closes the menu.
    window.addEventListener('blur', onBlur)

    close = () => {
      // Emptied first, so a second call finds nothing left to tear down.
      close = () => {}
      window.removeEventListener('keydown', onKey, true)
      window.removeEventListener('pointerdown', onPress, true)
      window.removeEventListener('blur', onBlur)
      host.remove()
      returnTo?.focus?.({ preventScroll: true })
    }
  }
}
