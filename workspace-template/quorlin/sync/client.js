import { useEffect, useRef, useSyncExternalStore } from 'react'
import { liveRead, request, write, writePatch } from './live.js'

export { subscribe } from './changes.js'

const NO_RECORDS = []
const NOTHING = { subscribe: () => () => {}, state: { data: null, error: null, isLoading: false } }

function recordsUrl(collection, query = {}) {
  const parameters = new URLSearchParams()
  for (const [name, value] of Object.entries(query)) {
    if (value !== undefined) parameters.set(name, name === 'where' ? JSON.stringify(value) : value)
  }
  return `/api/quorlin/records/${encodeURIComponent(collection)}${parameters.size > 0 ? `?${parameters}` : ''}`
}

const recordUrl = (collection, id) => `${recordsUrl(collection)}/${encodeURIComponent(id)}`

export const syncStore = {
  list: (collection) => request(recordsUrl(collection)),
  query: (collection, query) => request(recordsUrl(collection, query)),
  get: (collection, id) =>
    request(recordUrl(collection, id)).catch((error) => {
      if (error.status === 404) return null
      throw error
    }),
  create: (collection, fields) => write('POST', recordsUrl(collection), fields),
  patch: (collection, id, fields) => writePatch(recordUrl(collection, id), collection, id, fields),
  delete: (collection, id) => write('DELETE', recordUrl(collection, id)).then(({ deleted }) => deleted),
  undelete: (collection, id) => write('POST', `${recordUrl(collection, id)}/undelete`),
}

function useRead(read) {
  return useSyncExternalStore(read.subscribe, () => read.state)
}

export function useRecords(collection, query) {
  const state = useRead(liveRead(recordsUrl(collection, query), { collection, initial: NO_RECORDS }))
  const last = useRef({ collection, data: NO_RECORDS })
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
