import { test } from 'node:test'
import { playHistory } from './testing/random-history.ts'

// `SEED` chooses the first history, and `HISTORIES` sets how many are played from there on.
const first = Number(process.env.SEED ?? 1)
const count = Number(process.env.HISTORIES ?? (process.env.SEED ? 1 : 3))

for (let seed = first; seed < first + count; seed++) {
  test(`all devices end with every acknowledged write and empty queues (seed ${seed})`, () =>
    playHistory(seed))
}
