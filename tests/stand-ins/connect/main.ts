/*
 * Starts the Connect service from the command line, with an optional port and data file. When it
 * is up, it prints the two variables that each client needs; a failure to start is reported and
 * exits with 1.
 */
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { errorMessage } from '../../../host/core/coded-error.ts'
import { ConnectService } from './connect-service.ts'

// Devices pin the service's key at their first contact, so its file must outlive this checkout and its caches.
const stateHome = process.env.XDG_STATE_HOME || join(homedir(), '.local', 'state')

try {
  const { values } = parseArgs({
    options: {
      port: { type: 'string', default: '47831' },
      data: { type: 'string', default: join(stateHome, 'quorlin-connect', 'connect.sqlite') },
    },
  })
  const file = resolve(values.data)
  const service = await ConnectService.start({ port: Number(values.port), file })
  // Each handler works once: the first signal closes the service in order, and a second of the
  // same kind ends the process at once.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => void service.close())
  console.log(`Quorlin Connect keeps its data in ${file}. Start each Quorlin with:

  QUORLIN_CONNECT_URL=${service.url}
  QUORLIN_CONNECT_SIGNING_KEY_SHA256=${service.fingerprint}`)
} catch (error) {
  console.error(`Quorlin Connect could not start: ${errorMessage(error)}`)
  process.exit(1)
}
