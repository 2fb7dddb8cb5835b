import { readFileSync } from 'node:fs'
import { createIrohTransport } from '../../host/mesh/transport/iroh-transport.ts'

/** A second device in a process of its own: it serves one file, and echoes each message that says where to. */
const [secretPath, file = '', restarts] = process.argv.slice(2)
const content = readFileSync(file)
const transport = createIrohTransport({ secretPath, relayMode: 'disabled' })

transport.files.serve(() => ({
  ok: true,
  source: { bytes: content.length, start: 0, read: async (first, last) => content.subarray(first, last + 1) },
}))
transport.onMessage(async ({ message }) => {
  const { replyTo, text } = message as { replyTo: unknown; text: string }
  await transport.connect({ deviceId: 'asker', iroh: replyTo })
  await transport.send('asker', { echo: text })
})
process.once('disconnect', () => void transport.stop())
// As at a restart of the app, which replaces the Mesh.
if (restarts) await transport.start().then(() => transport.stop())
process.send?.(await transport.start())
