/*
 * Turns menu templates into menus whose items can be run by id, and derives from them the order
 * for a right click and the keys to listen for. Templates with a role take their content from the
 * tables here, others bring their own items; both end up in one item shape, so lookup and keys
 * treat them alike. Until `set` is called there is nothing to show or run, and a later call
 * replaces everything.
 */
import type { ApplicationMenu, Menu, MenuItem, MenuItemTemplate, MenuTemplate } from '../desktop.ts'
import type { KeyPattern } from './page-scripts.ts'

/** What the standard menus do, in the window that is open. */
export interface StandardActions {
  quit(): void
  reload(): void
  toggleFullScreen(): void
  minimise(): void
  closeWindow(): void
  edit(command: EditCommand): void
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'

type Role = Extract<MenuTemplate, { role: string }>['role']

interface StandardItem {
  id: string
  label: string
  accelerator?: string
  /** The browser does this by itself when the key is pressed. */
  browserKey?: boolean
  run(actions: StandardActions): void
}

function editItem(id: EditCommand, label: string, accelerator: string): StandardItem {
  return { id, label, accelerator, browserKey: true, run: (actions) => actions.edit(id) }
}

const QUIT: StandardItem = {
  id: 'quit',
  label: 'Quit',
  accelerator: 'Control+Q',
  run: (actions) => actions.quit(),
}

/**
 * The entries are shared by all instances of DesktopMenu, so `run` is handed the actions instead
 * of holding them. `Record` makes the type checker demand an entry for every role.
 */
const STANDARD_MENUS: Record<Role, { id: string; label: string; items: StandardItem[] }> = {
  appMenu: { id: 'app', label: 'Application', items: [QUIT] },
  fileMenu: { id: 'file', label: 'File', items: [QUIT] },
  editMenu: {
    id: 'edit',
    label: 'Edit',
    items: [
      editItem('undo', 'Undo', 'Control+Z'),
      editItem('redo', 'Redo', 'Control+Shift+Z'),
      editItem('cut', 'Cut', 'Control+X'),
      editItem('copy', 'Copy', 'Control+C'),
      editItem('paste', 'Paste', 'Control+V'),
      editItem('selectAll', 'Select all', 'Control+A'),
    ],
  },
  viewMenu: {
    id: 'view',
    label: 'View',
    items: [
      { id: 'reload', label: 'Reload', accelerator: 'Control+R', run: (actions) => actions.reload() },
      {
        id: 'toggleFullScreen',
        label: 'Full screen',
        accelerator: 'F11',
        run: (actions) => actions.toggleFullScreen(),
      },
    ],
  },
  windowMenu: {
    id: 'window',
    label: 'Window',
    items: [
      { id: 'minimise', label: 'Minimise', run: (actions) => actions.minimise() },
      { id: 'close', label: 'Close', accelerator: 'Control+W', run: (actions) => actions.closeWindow() },
    ],
  },
}

const CLIPBOARD = ['cut', 'copy', 'paste']
/**
 * The ids of the standard menus that hold "Quit". A new one that holds it must be added here to go
 * last under the pointer.
 */
const WITH_QUIT = ['app', 'file']

interface BuiltItem extends MenuItem {
  browserKey: boolean
  run(): void
}

export class DesktopMenu implements ApplicationMenu {
  #actions: StandardActions
  #menus: (Menu & { items: BuiltItem[] })[] = []

  constructor(actions: StandardActions) {
    this.#actions = actions
  }

  get menus(): readonly Menu[] {
    return this.#menus
  }

  /** For a right click: what people look for there comes first, and "Quit" last. */
  get menusUnderPointer(): readonly Menu[] {
    // Ranks 0 for a wanted id and 1 for others; as sorting is stable, equal ranks keep their
    // order. The edit items rank 1 1 0 0 0 1, which moves cut, copy and paste to the front.
    // Swapping `a` and `b`, as for WITH_QUIT, sends the wanted ones to the end.
    const first = (id: string, wanted: readonly string[]) => (wanted.includes(id) ? 0 : 1)
    return this.#menus
      .map((menu) => ({
        ...menu,
        items: menu.items.toSorted((a, b) => first(a.id, CLIPBOARD) - first(b.id, CLIPBOARD)),
      }))
      .sort(
        (a, b) =>
          first(a.id, ['edit']) - first(b.id, ['edit']) || first(b.id, WITH_QUIT) - first(a.id, WITH_QUIT),
      )
  }

  set(templates: readonly MenuTemplate[]): void {
    this.#menus = templates.map((template) => {
      if (!('role' in template)) return { ...template, items: template.items.map(ownItem) }
      const { id, label, items } = STANDARD_MENUS[template.role]
      return { id, label, items: items.map((item) => this.#standardItem(item)) }
    })
  }

  run(itemId: string): void {
    // With duplicate ids the first in menu order wins. For "quit" in both standard menus that
    // makes no difference, as they share one item.
    const item = this.#items().find(({ id }) => id === itemId)
    if (!item) throw new Error(`The menu has no item ${itemId}`)
    item.run()
  }

  /** The keys of the items, but for those that the browser already acts on. */
  keys(): { pattern: KeyPattern; itemId: string }[] {
    return this.#items()
      .filter((item) => item.accelerator && !item.browserKey)
      .map((item) => ({ pattern: acceleratorPattern(item.accelerator!), itemId: item.id }))
  }

  #items(): BuiltItem[] {
    return this.#menus.flatMap((menu) => menu.items)
  }

  #standardItem({ id, label, accelerator, browserKey = false, run }: StandardItem): BuiltItem {
    return { id, label, accelerator, browserKey, run: () => run(this.#actions) }
  }
}

function ownItem({ id, label, accelerator, run }: MenuItemTemplate): BuiltItem {
  return { id, label, accelerator, browserKey: false, run: () => run() }
}

/**
 * The last part is the key and the rest are modifiers: "Control+Shift+Z" gives key "z" with
 * control and shift true, "F11" gives "f11" with all four false. Other spellings of a modifier,
 * such as "Ctrl", are ignored without an error.
 */
export function acceleratorPattern(accelerator: string): KeyPattern {
  const parts = accelerator.toLowerCase().split('+')
  const key = parts.pop()!
  const has = (name: string) => parts.includes(name)
  return { key, control: has('control'), shift: has('shift'), alt: has('alt'), meta: has('meta') }
}
