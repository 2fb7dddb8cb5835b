/*
 * Uploads a file in pieces of up to 4 MiB and then addresses it by its hash. `uploadFile` picks a
 * random upload id, sends each piece from the offset that the server last confirmed, and ends with
 * a POST that returns the reference. `useFileReady` asks for the bytes with HEAD, and again when a
 * change concerns them.
 */
import { useEffect, useState } from 'react'
import { subscribe } from '../sync/changes.js'
import { request } from '../sync/live.js'

const PIECE_BYTES = 4 * 1024 * 1024
const MAX_BYTES = 100 * 1024 * 1024
const ATTEMPTS = 5

export function fileUrl({ hash, name, mediaType }) {
  return `/api/quorlin/files/${hash}/${encodeURIComponent(name)}?type=${encodeURIComponent(mediaType)}`
}

/** Sends the next piece, again and again while the connection is bad, and tells how many bytes have arrived. */
async function sendPiece(upload, file, received, signal) {
  for (let attempt = 1; ; attempt += 1) {
    try {
      const body = file.slice(received, received + PIECE_BYTES)
      const answer = await request(`${upload}?offset=${received}`, { method: 'PUT', body, signal })
      return answer.received
    } catch (error) {
      // A broken connection has no status, and `undefined < 500` is false, so it is retried like a
      // 500. A 404 is thrown at once.
      const isRefused = error.status < 500
      if (isRefused || signal?.aborted || attempt === ATTEMPTS) throw error
      // Waits 500, 1000, 2000 and 4000 ms after the first four failures; the fifth is thrown.
      await new Promise((resolve) => setTimeout(resolve, 250 * 2 ** attempt))
      // The piece may have arrived although its answer was lost, so the server's count decides
      // where to go on. If this question fails too, the old offset stays.
      const answer = await request(upload, { signal }).catch(() => null)
      received = answer?.received ?? received
    }
  }
}

export async function uploadFile(file, { onProgress, signal } = {}) {
  if (file.size > MAX_BYTES) throw new Error('This file is too large: an app can keep files of up to 100 MB.')
  const upload = `/api/quorlin/uploads/${crypto.randomUUID()}`
  let received = 0
  // Runs at least once, so an empty file also sends a piece and reports progress 1.
  do {
    received = await sendPiece(upload, file, received, signal)
    onProgress?.(file.size > 0 ? received / file.size : 1)
  } while (received < file.size)
  const details = {
    name: file.name || 'file',
    // Without one the server tells it from the name.
    mediaType: file.type.split(';')[0] || undefined,
    bytes: file.size,
  }
  return request(upload, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(details),
    signal,
  })
}

export function saveCopy({ kind, hash, bytes, name, mediaType }) {
  // Quorlin takes a reference with no other members.
  const reference = { kind, hash, bytes, name, mediaType }
  if (window.parent !== window) {
    window.parent.postMessage({ __quorlin: 'file:save-copy', reference }, '*')
    return
  }
  Object.assign(document.createElement('a'), { href: fileUrl(reference), download: reference.name }).click()
}

export function useFileReady(reference) {
  const [waitingFor, setWaitingFor] = useState(null)
  const url = fileUrl(reference)
  useEffect(() => {
    let isCurrent = true
    const check = async () => {
      const response = await fetch(url, { method: 'HEAD' }).catch(() => null)
      if (isCurrent && response) setWaitingFor(response.status === 404 ? url : null)
    }
    check()
    const stop = subscribe((changes) => {
      if (!changes || changes.some(({ file }) => file === reference.hash)) check()
    })
    return () => {
      isCurrent = false
      stop()
    }
  }, [url, reference.hash])
  // The state holds an address, not a flag, so a 404 for an earlier file says nothing about a new
  // one. Until a HEAD answers 404, the file counts as ready.
  return waitingFor !== url
}
