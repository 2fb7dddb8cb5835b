/*
 * Flushes an empty folder on a file system without folder flushing; the test passes if nothing
 * throws.
 */
import { test } from 'node:test'
import { flushTree } from './flush-tree.ts'

test('a file system that can’t flush folders keeps nobody from copying there', {
  skip: process.platform !== 'linux' && 'only Linux has such a one',
}, () => {
  // An empty folder of one.
  flushTree('/proc/tty/ldisc')
})
