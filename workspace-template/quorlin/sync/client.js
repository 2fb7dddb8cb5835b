/*
 * Gives a page its hooks for live records and its calls to the store, both built on the same
 * record URLs. A hook turns its arguments into a URL, gets the read that liveRead shares under
 * that URL, and renders again when the read's state is replaced. Store calls that read go straight
 * to request, while changes pass through write or writePatch, which send them in order. Arguments
 * are checked before anything is sent: a refusal rejects the promise of a store call, but is
 * thrown during render by a hook.
 */
import { useEffect, useRef, useSyncExternalStore } from 'react'
import { checkFields, checkId, checkPatch, checkQuery } from './checks.js'
import { liveRead, request, write, writePatch } from './live.js'

export { subscribe } from './changes.js'

const NO_RECORDS = []
/**
 * The state must be one constant object: useSyncExternalStore compares snapshots by identity, and
 * a new one at each call would make it render without end.
 */
const NOTHING = { subscribe: () => () => {}, state: { data: null, error: null, isLoading: false } }

/**
 * For "tasks" and { where: { done: false }, limit: 5 } the URL ends in
 * tasks?where=%7B%22done%22%3Afalse%7D&limit=5. As reads are shared by URL, a query object written
 * anew in each render still finds the same read.
 */
function recordsUrl(collection, query = {}) {
  checkQuery(query)
  const parameters = new URLSearchParams()
  for (const [name, value] of Object.entries(query)) {
    if (value !== undefined && value !== null)
      parameters.set(name, name === 'where' ? JSON.stringify(value) : value)
  }
  return `/api/quorlin/records/${encodeURIComponent(collection)}${parameters.size > 0 ? `?${parameters}` : ''}`
}

function recordUrl(collection, id) {
  checkId(id)
  return `${recordsUrl(collection)}/${encodeURIComponent(id)}`
}

export const syncStore = {
  async list(collection, query) {
    if (query !== undefined)
      throw new Error('list gives all records: write query(collection, { where }) to select')
    return request(recordsUrl(collection))
  },
  query: async (collection, query) => request(recordsUrl(collection, query)),
  async get(collection, id) {
    if (id === undefined || id === null || id === '') return null
    return request(recordUrl(collection, id)).catch((error) => {
      if (error.status === 404) return null
      throw error
    })
  },
  async create(collection, fields) {
    checkFields(fields)
    return write('POST', recordsUrl(collection), fields)
  },
  async patch(collection, id, fields) {
    checkPatch(fields)
    return writePatch(recordUrl(collection, id), collection, id, fields)
  },
  delete: async (collection, id) => (await write('DELETE', recordUrl(collection, id))).deleted,
  undelete: async (collection, id) => write('POST', `${recordUrl(collection, id)}/undelete`),
  transaction() {
    throw new Error('A page has no transactions: write a route in api.mjs that calls syncStore.transaction')
  },
}

function useRead(read) {
  return useSyncExternalStore(read.subscribe, () => read.state)
}

export function useRecords(collection, query) {
  const state = useRead(liveRead(recordsUrl(collection, query), { collection, initial: NO_RECORDS }))
  const last = useRef({ collection, data: NO_RECORDS })
  // Runs after every render, and keeps only finished results, so the ref still holds the old list
  // while a new query loads.
  useEffect(() => {
    if (!state.isLoading) last.current = { collection, data: state.data }
  })
  // After a change of the query the old list stays in sight until the new one is there.
  return state.isLoading && last.current.collection === collection
    ? { ...state, data: last.current.data }
    : state
}

export function useRecord(collection, id) {
  return useRead(id ? liveRead(recordUrl(collection, id), { collection, id, initial: null }) : NOTHING)
}

export function useLive(url) {
  return useRead(liveRead(url))
}
