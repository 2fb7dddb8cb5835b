import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import type { SecureStorage } from '../../platform/desktop/desktop.ts'
import { OsKeyring } from './os-keyring.ts'

/**
 * A test passes only the storage methods it wants to change; the others answer as a working
 * keyring would. The short default wait keeps the cases that never answer from holding up the
 * tests.
 */
function keyring(storage: Partial<SecureStorage>, platform: NodeJS.Platform = 'linux', waitMs = 200) {
  const counts = { asked: 0, sealed: 0 }
  const ring = new OsKeyring(
    {
      isAvailable: () => {
        counts.asked += 1
        // A missing override makes the optional call yield undefined, which selects the default
        // answer.
        return storage.isAvailable?.() ?? Promise.resolve(true)
      },
      encryptString: (text) => {
        counts.sealed += 1
        return storage.encryptString?.(text) ?? Promise.resolve(Buffer.from(`sealed ${text}`))
      },
      decryptString: async (sealed) => Buffer.from(sealed).toString().replace('sealed ', ''),
    },
    { platform, waitMs },
  )
  return { ring, counts }
}

test('secrets are sealed only by a keyring that has proved itself', async () => {
  const { ring, counts } = keyring({})
  assert.deepEqual(await Promise.all([ring.available(), ring.available()]), [true, true])
  // Two simultaneous questions share one trial sealing. This must be checked before the next line,
  // which seals once more.
  assert.equal(counts.sealed, 1)
  assert.equal(await ring.decryptString(await ring.encryptString('secret')), 'secret')

  // The first two cases seal to the same bytes, refused on linux but accepted on darwin, so the
  // platform decides between them.
  const cases: [
    name: string,
    storage: Partial<SecureStorage>,
    platform: NodeJS.Platform,
    available: boolean,
  ][] = [
    ['known key', { encryptString: async () => Buffer.from('v10abc') }, 'linux', false],
    ['no prefix rule there', { encryptString: async () => Buffer.from('v10abc') }, 'darwin', true],
    ['empty', { encryptString: async () => Buffer.alloc(0) }, 'darwin', false],
    ['fails', { encryptString: () => Promise.reject(new Error('locked')) }, 'linux', false],
    ['never answers', { isAvailable: () => new Promise(() => {}) }, 'linux', false],
    ['never seals', { encryptString: () => new Promise(() => {}) }, 'linux', false],
  ]
  // Run side by side, so the cases that hang wait out their time together.
  await Promise.all(
    cases.map(async ([name, storage, platform, available]) => {
      const { ring: tried } = keyring(storage, platform)
      assert.equal(await tried.available(), available, name)
      if (available) return
      await assert.rejects(
        tried.encryptString('secret'),
        { code: 'KEYRING_UNAVAILABLE', userMessage: null },
        name,
      )
    }),
  )
})

test('a keyring that is unlocked later is found, at first by waiting for it', async ({ mock }) => {
  // Only the date is replaced; timers still run for real, so the pauses between polls do pass.
  mock.timers.enable({ apis: ['Date'] })
  let unlocked = false
  const isAvailable = async () => {
    // Each poll moves the clock by 60 ms, so four of them reach 240 ms and exceed the wait of 200.
    mock.timers.tick(60)
    return unlocked
  }
  const { ring, counts } = keyring({ isAvailable })
  assert.equal(await ring.available(), false)
  assert.ok(counts.asked > 1)
  const asked = counts.asked
  assert.equal(await ring.available(), false)
  // Once the first wait has run out, a further question asks the storage just once instead of
  // polling again.
  assert.equal(counts.asked, asked + 1)
  unlocked = true
  assert.equal(await ring.available(), true)

  let polls = 0
  // Answers false three times and true on the fourth poll. The replaced clock stands still here,
  // so the long wait can't run out first.
  const { ring: slow } = keyring({ isAvailable: async () => ++polls > 3 }, 'linux', 60_000)
  assert.equal(await slow.available(), true)
})

test('a keyring that is open but slow is not given up when the wait is over', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] })
  const after = <T>(ms: number, answer: T) => new Promise<T>((resolve) => setTimeout(resolve, ms, answer))
  const storage = {
    // Answering takes 8 seconds and sealing 20 more, 28 in all: well past the wait of 10, but
    // within the 30 that the loop plays.
    isAvailable: () => after(8000, true),
    encryptString: () => after(20_000, Buffer.from('sealed')),
  }
  // Not awaited yet, because nothing would move until the loop advances the clock.
  const available = keyring(storage, 'linux', 10_000).ring.available()
  for (let second = 0; second < 30; second++) {
    // Lets pending promise callbacks run before each tick, so that the sealing timer is set as
    // soon as the first answer has arrived. This setImmediate is not among the replaced timers.
    await setImmediate()
    t.mock.timers.tick(1000)
  }
  assert.equal(await available, true)
})
