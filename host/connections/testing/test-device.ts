/*
 * Builds a device for tests in a temporary folder, with a connections service over it and as many
 * apps as a test opens. Each app has its own folder, declaration file, settings and journal but
 * shares the service, so reviews and accounts are common to the device while grants are not.
 * Everything opened is owned by one stack and released with the device.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempDisposableSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { until } from '../../../tests/support/until.ts'
import { loadAppRuntimeConfig } from '../../core/app-config/app-runtime-config.ts'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { openSqliteDatabase } from '../../core/files/sqlite.ts'
import { createConfigStore } from '../../workspaces/config-store.ts'
import { createAudit } from '../../workspaces/diagnostics/audit.ts'
import { createDiagnosticJournal } from '../../workspaces/diagnostics/diagnostic-journal.ts'
import type { ConnectionsServiceOptions } from '../connections-service.ts'
import { TestKeyring } from './test-keyring.ts'
import { createTestConnectionsService } from './test-service.ts'

/**
 * The placement is spread last into auth: { query: 'key' } sends the key another way, and { basic:
 * {...} } asks for a username.
 */
export function keySlot(origins = ['https://api.example'], placement: object = {}) {
  const auth = { type: 'api_key', instructions: 'Create a key on your account page.', ...placement }
  return { service: 'Plantbook', reason: 'Looks up how to care for a plant', origins, auth }
}

export function driveSlot(operations = ['files.list', 'files.create', 'files.get', 'files.update']) {
  return { provider: 'google-drive', operations, reason: 'Keeps your notes' }
}

/** The Connections of one device, with real files, stores and journals, and no window. */
export function openTestDevice(options: Partial<ConnectionsServiceOptions> = {}) {
  // Releases in reverse order: the journals opened by apps close first, then the service, and the
  // folder is deleted last, when nothing uses its files.
  const owned = new DisposableStack()
  const folder = owned.use(mkdtempDisposableSync(join(tmpdir(), 'quorlin-connections-'))).path
  const keyring = new TestKeyring()
  const events: { name: string; payload: unknown }[] = []
  const opened: string[] = []
  // The options of the test come after the defaults and replace them. Events and opened addresses
  // are collected in arrays in place of a window and a browser.
  const service = createTestConnectionsService(folder, {
    keyring,
    emit: (name, payload) => void events.push({ name, payload }),
    openExternal: async (url) => void opened.push(url),
    ...options,
  })
  owned.defer(() => service.dispose())

  function openApp(slots: Record<string, unknown>) {
    const workspaceId = randomUUID()
    const root = join(folder, workspaceId)
    const declare = (connections: Record<string, unknown>) =>
      writeJsonAtomic(join(root, 'quorlin.json'), { connections })
    // Written before the app is handed out, because the first status call already loads this file.
    // Later calls of declare take effect at the next load.
    declare(slots)
    const journal = createDiagnosticJournal({
      db: owned.use(openSqliteDatabase(join(root, 'journal.sqlite'))),
    })
    const audit = createAudit(journal)
    const configStore = createConfigStore({ configPath: join(root, 'config.json') })
    const connections = service.forWorkspace({
      localWorkspaceId: workspaceId,
      workspaceId,
      loadDeclaration: () => loadAppRuntimeConfig(root),
      configStore,
      audit: (operation, detail) => audit('connections', operation, operation, detail),
      startOperation: (operation) => journal.startOperation(operation),
    })
    // The name must be declared: an unknown one gives undefined, and reading its state throws.
    const requirement = async (name: string) =>
      (await connections.status()).find(({ slot }) => slot === name)!
    const digest = async (slot: string) => (await requirement(slot)).reviewDigest!
    // Reviews whatever is declared at this moment, so a test that needs a stale digest must fetch
    // it before the edit.
    const allow = async (slot: string) => (await connections.review(slot, await digest(slot))).digest
    return {
      ...connections,
      journal,
      declare,
      closeSettings: configStore.close,
      digest,
      allow,
      state: async (slot: string) => (await requirement(slot)).state,
      // Reviews first and then saves with that digest, so one call takes a custom slot from
      // needs_review to connected.
      connectKey: async (slot: string, key: string, username?: string) =>
        connections.saveApiKey({ slot, key, username, digest: await allow(slot) }),
    }
  }

  return {
    folder,
    service,
    keyring,
    events,
    opened,
    openApp,
    // Takes addresses off the list in the order they were opened, so each is handed out once.
    nextOpenedAddress: () => until('an address to be opened', () => opened.shift()),
    [Symbol.dispose]: () => owned.dispose(),
  }
}

export type TestDevice = ReturnType<typeof openTestDevice>
