import { useState } from 'react'
import { type StoreApi, useStore } from 'zustand'

/** A store that lives as long as the screen that uses it. */
export function useOwnStore<T>(make: () => StoreApi<T>): T {
  const [store] = useState(make)
  return useStore(store)
}
