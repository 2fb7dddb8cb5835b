import type { ServerResponse } from 'node:http'
import type { Replica } from '../store/replica.mts'
import { EventStream } from './http.mts'

/** Tells the host of each operation that this replica writes, in order, as fast as the host takes them. */
export function streamOperations(response: ServerResponse, replica: Replica): void {
  // What was written before, the host asks for by itself.
  let origin = replica.memory.author.replicaIncarnationId
  let sent = replica.memory.history.seq
  let waiting = false

  const advance = () => {
    // The store may have been closed while the host was slow.
    if (waiting || !replica.database.isOpen) return
    const { author, history } = replica.memory
    // Under another identity the store numbers its operations anew.
    if (author.replicaIncarnationId !== origin) sent = history.floor
    origin = author.replicaIncarnationId
    // After a set-back, the host asks by itself for what has moved to higher numbers. Sent to a peer that lacks some
    // before them, it would hide that the peer has lost operations under these numbers.
    if (sent < history.floor) sent = Math.max(history.floor, replica.moved()?.to ?? 0)
    while (sent < history.seq) {
      const operations = replica.operationTexts(sent + 1)
      sent += operations.length
      const head = JSON.stringify({ frontier: replica.frontier(), dataGeneration: author.dataGeneration })
      if (stream.send(`${head.slice(0, -1)},"operations":[${operations.join(',')}]}`, 'operations')) continue
      waiting = true
      stream.drained(() => {
        waiting = false
        advance()
      })
      return
    }
  }
  const stream = new EventStream(response, replica.subscribe(advance))
}
