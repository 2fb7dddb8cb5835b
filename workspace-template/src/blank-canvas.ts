import { useEffect, useState } from 'react'

// What the first page says, whichever design draws it. Delete this file with that page.

export type BackendStatus = 'connecting' | 'ready' | 'offline'

export const statusText: Record<BackendStatus, string> = {
  connecting: 'Starting backend',
  ready: 'Local backend ready',
  offline: 'Backend unavailable',
}

export const ideas = ['make me a personal CRM', 'build an inventory tracker', 'create a writing desk']

/** Asks the app's backend once whether it answers. */
export function useBackendStatus(): BackendStatus {
  const [status, setStatus] = useState<BackendStatus>('connecting')

  useEffect(() => {
    const page = new AbortController()
    fetch('/api/health', { signal: page.signal })
      .then((response) => (response.ok ? response.json() : Promise.reject(response)))
      .then(() => setStatus('ready'))
      .catch(() => page.signal.aborted || setStatus('offline'))
    return () => page.abort()
  }, [])

  return status
}
