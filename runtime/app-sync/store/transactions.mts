import { AsyncLocalStorage } from 'node:async_hooks'
import { isAsyncFunction } from 'node:util/types'
import type { Replica } from './replica.mts'
import { SyncStoreError } from './store-error.mts'

/** Follows a transaction's function into whatever it goes on with after it has returned a promise. */
const current = new AsyncLocalStorage<{ wasAsync: boolean }>()

function asyncTransaction(): SyncStoreError {
  return new SyncStoreError(
    'ASYNC_TRANSACTION',
    'The function of a transaction must not be async: fetch what it needs before it',
    500,
  )
}

export function runTransaction<Result>(replica: Replica, work: () => Result): Result {
  assertMayWrite()
  if (isAsyncFunction(work)) throw asyncTransaction()
  return replica.changeApart(() => {
    const transaction = { wasAsync: false }
    const result = current.run(transaction, work)
    if (!(result instanceof Promise)) return result
    transaction.wasAsync = true
    // Its next write fails with the same error that the caller gets now.
    result.catch(() => {})
    throw asyncTransaction()
  })
}

/** Refuses the writes that follow an `await` in a transaction, which has failed by then. */
export function assertMayWrite(): void {
  if (current.getStore()?.wasAsync) throw asyncTransaction()
}
