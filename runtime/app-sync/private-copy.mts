import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { matches, SHA256 } from './protocol/values.mts'
import { StoreDatabase } from './store/database.mts'
import { newIncarnation } from './store/identity.mts'
import { STORE_FILE, storeDirectory } from './store/layout.mts'
import { Replica } from './store/replica.mts'

/** Who the new app is that got another app's data. */
export type PrivateCopyIdentity = {
  workspaceId: string
  sourceWorkspaceId?: string
  deviceId: string
  replicaIncarnationId: string
  expectedDataGeneration: number
}

/** Makes restored data that of a new app: all records stay, and nothing leads back to the app they came from. */
export function initializePrivateCopy(identity: PrivateCopyIdentity): void {
  const path = join(storeDirectory(), STORE_FILE)
  if (!existsSync(path)) return
  const { workspaceId, deviceId, expectedDataGeneration: dataGeneration, replicaIncarnationId } = identity
  const database = new StoreDatabase(path)
  try {
    const replica = new Replica(database, { awaitsSnapshot: false })
    const author = {
      workspaceId,
      deviceId,
      dataGeneration,
      replicaIncarnationId: matches(replicaIncarnationId, SHA256) ? replicaIncarnationId : newIncarnation(),
    }
    replica.change((memory) => replica.becomeReplica(memory, author, true))
  } finally {
    database.close()
  }
}
