/*
 * Compares the ids that one DesktopMenu lists under the pointer and in the menu bar, menu by menu
 * and in order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DesktopMenu, type StandardActions } from './application-menu.ts'

test('a right click offers the clipboard first and "Quit" last, the menu bar keeps the usual order', () => {
  // An empty object will do, since the actions are read only when an item runs, and none does
  // here.
  const menu = new DesktopMenu({} as StandardActions)
  menu.set([
    { role: 'fileMenu' },
    { role: 'editMenu' },
    { role: 'viewMenu' },
    { role: 'windowMenu' },
    { id: 'help', label: 'Help', items: [{ id: 'report', label: 'Report a bug…', run() {} }] },
  ])
  const idsOf = (menus: typeof menu.menus) => menus.map(({ items }) => items.map(({ id }) => id).join(' '))
  const others = ['reload toggleFullScreen', 'minimise close', 'report']
  assert.deepEqual(idsOf(menu.menusUnderPointer), ['cut copy paste undo redo selectAll', ...others, 'quit'])
  assert.deepEqual(idsOf(menu.menus), ['quit', 'undo redo cut copy paste selectAll', ...others])
})
