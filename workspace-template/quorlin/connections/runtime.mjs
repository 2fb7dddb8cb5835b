import { createConnectionBridge, createConnections } from './index.mjs'

export { ConnectionError } from './index.mjs'

/** Answers Quorlin's own requests: server.mjs gives every request to its `handle` first. */
export const connectionBridge = createConnectionBridge(process.env.QUORLIN_CONNECTIONS_BRIDGE_TOKEN)
export const connections = createConnections(connectionBridge)
