import { test } from 'node:test'
import { installDeviceClocks } from './testing/device-clocks.ts'
import { playHistory } from './testing/random-history.ts'

installDeviceClocks()

// `SEED` chooses the first history, and `HISTORIES` sets how many are played from there on.
const first = Number(process.env.SEED ?? 504)
const count = Number(process.env.HISTORIES ?? (process.env.SEED ? 1 : 2))

for (let seed = first; seed < first + count; seed++) {
  test(`a shared app loses nobody, whatever happens (seed ${seed})`, () => playHistory(seed))
}
