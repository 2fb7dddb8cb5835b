import { once } from 'node:events'
import { createServer } from 'node:net'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'

/** A TCP port that was free a moment ago; whoever binds it must be ready to ask for another. */
export async function allocateLoopbackPort(host = '127.0.0.1'): Promise<number> {
  if (host !== '127.0.0.1') throw new CodedError('INVALID_ARGUMENT', 'App runtime host must be 127.0.0.1')
  const server = createServer().unref()
  server.listen({ host, port: 0, exclusive: true })
  await once(server, 'listening')
  // The address has to be read before the close, because a closed server reports null.
  const address = server.address()
  server.close()
  await once(server, 'close')
  if (typeof address === 'object' && address?.port) return address.port
  throw new CodedError('PORT_UNAVAILABLE', 'Could not allocate a loopback port')
}

export async function isLoopbackPortFree(port: number): Promise<boolean> {
  const server = createServer().unref()
  try {
    await once(server.listen({ host: '127.0.0.1', port, exclusive: true }), 'listening')
  } catch (error) {
    if (hasErrorCode(error, 'EADDRINUSE', 'EACCES')) return false
    throw error
  }
  await once(server.close(), 'close')
  return true
}
