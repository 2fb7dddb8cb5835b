import { randomInt } from 'node:crypto'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { createServer } from 'node:net'

/**
 * A port for a server that starts later. It lies below those that apps get and that the kernel hands out. The UDP
 * port of the same number stays taken while this process runs, and keeps other tests from drawing it meanwhile.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = randomInt(10_000, 20_000)
    const claim = createSocket('udp4')
    try {
      claim.bind(port, '127.0.0.1')
      await once(claim, 'listening')
      await using probe = createServer().listen(port, '127.0.0.1')
      await once(probe, 'listening')
      claim.unref()
      return port
    } catch (error) {
      claim.close()
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    }
  }
}
