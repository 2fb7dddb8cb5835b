import { once } from 'node:events'
import { connect, createServer } from 'node:net'
import { pipeline } from 'node:stream'

export interface Relay {
  port: number
  from: string
  to: string
}

/** Passes every connection to a port of one address on to the same port of another. */
export async function openRelay({ port, from, to }: Relay): Promise<void> {
  const server = createServer({ noDelay: true }, (near) => {
    const far = connect({ port, host: to, noDelay: true }).unref()
    // Either end may break off; the other is then destroyed, which is all that it needs to know.
    pipeline(near.unref(), far, near, () => {})
  })
  await once(server.listen(port, from).unref(), 'listening')
}

// As a child process, it opens relays in its own network namespace.
if (import.meta.main) {
  process.on('message', (relay: Relay) => openRelay(relay).then(() => process.send!('open')))
  process.send!('ready')
}
