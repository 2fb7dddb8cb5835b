// Keeps what the page shows equal to the store: every read is repeated when a change concerns it.
import { isConnected, subscribe, tell } from './changes.js'

const reads = new Map()
const patches = new Set()
/** The last change, while it is a patch that was not sent yet. */
let waitingPatch = null
let lastWrite = Promise.resolve()
// Orders the starts of reads and the ends of patches.
let step = 0

export async function request(url, options) {
  const response = await fetch(url, options)
  const answer = await response.json().catch(() => null)
  if (response.ok) return answer
  const message = answer?.error ?? `The app’s server answered ${response.status}`
  throw Object.assign(new Error(message), { code: answer?.code, status: response.status })
}

/** Sends a change when all earlier ones are done, so that they arrive in their order. */
function inTurn(send) {
  waitingPatch = null
  const answer = lastWrite.then(send)
  lastWrite = answer.then(
    () => isConnected || tell(null),
    () => {},
  )
  return answer
}

const sendJson = (method, url, body) =>
  request(url, { method, headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) })

export function write(method, url, body) {
  return inTurn(() => sendJson(method, url, body))
}

/**
 * Changes fields of a record and shows them at once, which lets a text field be bound to a record. The
 * patch lies on top of every read that began before the store had it.
 */
export function writePatch(url, collection, id, fields) {
  // Who types faster than the disk writes needs no write for each letter.
  let patch = waitingPatch
  if (patch?.url === url) Object.assign(patch.fields, fields)
  else {
    patch = { url, collection, id, fields: { ...fields }, savedAt: Number.POSITIVE_INFINITY }
    patches.add(patch)
    patch.answer = inTurn(() => sendPatch(patch))
    waitingPatch = patch
  }
  showAgain(collection)
  return patch.answer
}

async function sendPatch(patch) {
  if (waitingPatch === patch) waitingPatch = null
  try {
    const record = await sendJson('PATCH', patch.url, patch.fields)
    patch.savedAt = ++step
    forgetPatches()
    return record
  } catch (error) {
    patches.delete(patch)
    showAgain(patch.collection)
    throw error
  }
}

function showAgain(collection) {
  for (const read of reads.values()) if (read.collection === collection) read.show()
}

function forgetPatches() {
  const shown = [...reads.values()]
  for (const patch of patches) {
    const covers = ({ collection, id, readAt }) =>
      collection === patch.collection && (!id || id === patch.id) && readAt < patch.savedAt
    if (patch.savedAt <= step && !shown.some(covers)) patches.delete(patch)
  }
}

class LiveRead {
  state
  readAt = 0
  #result
  #error = null
  #isReading = false
  #isStale = false
  #listeners = new Set()
  #unsubscribe = null

  /** All changes concern this read, or those of a collection, or those of one record. */
  constructor(url, { collection, id, initial }) {
    Object.assign(this, { url, collection, id, initial })
    this.#result = initial
    this.state = { data: initial, error: null, isLoading: true }
  }

  subscribe = (listener) => {
    this.#listeners.add(listener)
    if (!this.#unsubscribe) {
      reads.set(this.url, this)
      this.#unsubscribe = subscribe((changes) => this.#concerns(changes) && this.#read())
      // Without a connection a change could be missed: it starts the read when it opens.
      if (isConnected) this.#read()
    }
    return () => {
      this.#listeners.delete(listener)
      // React may subscribe again at once.
      queueMicrotask(() => this.#listeners.size === 0 && this.#end())
    }
  }

  #end() {
    this.#unsubscribe?.()
    this.#unsubscribe = null
    if (reads.get(this.url) === this) reads.delete(this.url)
  }

  #concerns(changes) {
    if (!changes || !this.collection) return true
    return changes.some(
      ({ collection, id }) => collection === this.collection && (!this.id || !id || id === this.id),
    )
  }

  async #read() {
    this.#isStale = true
    if (this.#isReading) return
    this.#isReading = true
    while (this.#isStale) {
      this.#isStale = false
      const startedAt = ++step
      try {
        this.#result = await request(this.url)
        this.#error = null
        this.readAt = startedAt
      } catch (error) {
        const isGone = this.id !== undefined && error.status === 404
        if (isGone) this.#result = this.initial
        this.#error = isGone ? null : error
      }
      this.show(false)
    }
    this.#isReading = false
    forgetPatches()
  }

  show(isLoading = this.state.isLoading) {
    this.state = { data: this.#patchedResult(), error: this.#error, isLoading }
    for (const listener of this.#listeners) listener()
  }

  #patchedResult() {
    let data = this.#result
    for (const { collection, id, fields, savedAt } of patches) {
      if (collection !== this.collection || savedAt < this.readAt) continue
      const apply = (record) => (record?.id === id ? { ...record, ...fields } : record)
      data = Array.isArray(data) ? data.map(apply) : apply(data)
    }
    return data
  }
}

export function liveRead(url, options = {}) {
  if (!reads.has(url)) reads.set(url, new LiveRead(url, options))
  return reads.get(url)
}
