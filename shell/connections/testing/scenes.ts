/*
 * Sets up the connections tab in two situations for the scene runner: loaded with sample data, and
 * failed to load. The sample accounts feed the sample requirements, and both go into the scripted
 * answer for `connectionsStatus`. `tab` wraps such an answer in a scene that opens the settings,
 * goes to the tab and waits until a given button is there.
 */
import type { ApiKeyAuth } from '../../../host/core/app-config/connection-declarations.ts'
import type {
  ConnectionAccount,
  ConnectionRequirement,
} from '../../../host/core/records/connection-records.ts'
import type { Scene } from '../../testing/scenes.ts'
import type { Answers } from '../../testing/scripted-bridge.ts'

/**
 * The email also serves as connection id and provider account id, so two sample accounts need
 * different emails to count as different.
 */
function driveAccount(email: string, status: ConnectionAccount['status']): ConnectionAccount {
  const identity = {
    connectionId: email,
    provider: 'google-drive',
    providerAccountId: email,
    audience: 'drive',
  }
  return { ...identity, label: null, email, scopes: [], status, createdAt: '', updatedAt: '' }
}

/**
 * The order matters: the requirements below take the first account as the connected one and the
 * second as the one that must sign in again.
 */
const accounts = [
  driveAccount('ada@example.org', 'connected'),
  driveAccount('bea@example.org', 'needs_reauth'),
]
const drive = { provider: 'google-drive', label: 'Google Drive', operations: ['files.list', 'files.get'] }

const auth: ApiKeyAuth = {
  type: 'api_key',
  placement: 'basic',
  name: 'Authorization',
  prefix: 'Basic ',
  usernameLabel: 'Email address',
  instructions: 'Create a key on your account page.',
}

/**
 * One requirement per state: a custom service without an account, which brings up the key field,
 * then a connected one and one that needs a new sign-in.
 */
const requirements: ConnectionRequirement[] = [
  {
    slot: 'plants',
    provider: 'custom',
    label: 'Plantbook',
    operations: [],
    reason: 'Looks up how to care for a plant.',
    custom: { service: 'Plantbook', origins: ['https://api.example'], docsUrl: 'https://docs.example', auth },
    state: 'not_connected',
    connection: null,
  },
  { ...drive, slot: 'notes', reason: 'Keeps your notes.', state: 'connected', connection: accounts[0]! },
  { ...drive, slot: 'photos', reason: 'Keeps your photos.', state: 'needs_reauth', connection: accounts[1]! },
]

/**
 * `shown` is the name of a button that exists only once the answer has been drawn. 'Switch' and
 * 'Retry' repeat wording from the texts of this screen, so rewording those means changing the
 * scenes too.
 */
function tab(connectionsStatus: Answers['connectionsStatus'], shown: string): Scene {
  return {
    app: '/',
    answers: { connectionsStatus },
    async steps(page) {
      // Without `exact`, the name would match as a part of longer button names as well.
      await page.getByRole('button', { name: 'Settings', exact: true }).click()
      await page.getByRole('tab', { name: 'Connections' }).click()
      await page.getByRole('button', { name: shown }).waitFor()
    },
  }
}

export const connectionScenes = {
  'connections tab': tab({ value: { requirements, accounts, vault: { available: true } } }, 'Switch'),
  'connections tab not loaded': tab(
    { failure: { code: 'INVALID_CONFIG', message: 'quorlin.json is not valid JSON' } },
    'Retry',
  ),
} satisfies Record<string, Scene>
