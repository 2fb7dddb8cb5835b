// One event stream tells this page what changed, in this window, in others and on other devices.

const listeners = new Set()
let stream = null
let retry
let wasConnected = false
export let isConnected = false

export function subscribe(listener) {
  listeners.add(listener)
  connect()
  return () => listeners.delete(listener)
}

/** Null stands for any number of changes: some may have been missed. */
export function tell(changes) {
  for (const listener of [...listeners]) {
    // One that fails must not keep the news from the others, nor hold up the writes that wait for this.
    try {
      listener(changes)
    } catch (error) {
      reportError(error)
    }
  }
}

function connect() {
  // A browser allows few streams to one app: windows that nobody sees leave theirs to others.
  if (stream || listeners.size === 0 || document.visibilityState === 'hidden') return
  stream = new EventSource('/api/quorlin/changes')
  stream.onmessage = ({ data }) => tell(JSON.parse(data))
  stream.onopen = () => {
    isConnected = wasConnected = true
    tell(null)
  }
  stream.onerror = () => {
    disconnect()
    retry = setTimeout(connect, 500)
    // Before there was any connection, the reads find out what is wrong and show it.
    if (!wasConnected) tell(null)
  }
}

function disconnect() {
  clearTimeout(retry)
  stream?.close()
  stream = null
  isConnected = false
}

document.addEventListener('visibilitychange', () => {
  disconnect()
  connect()
})
