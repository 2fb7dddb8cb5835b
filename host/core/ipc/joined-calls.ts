import { KeyedFlights } from '../async/keyed-flights.ts'
import type { Channel } from './channels.ts'
import type { Answer, IpcHandler, ValidatedIpc } from './validated-ipc.ts'

/**
 * For long work that does harm when it is done twice. A dialog that is opened anew, or a page that is loaded anew, doesn't
 * know of what runs, so the same call joins it.
 */
export function joinedCalls(ipc: ValidatedIpc): ValidatedIpc {
  return {
    handle<C extends Channel>(channel: C, handler: IpcHandler<C>) {
      const running = new KeyedFlights<Answer<C>>()
      ipc.handle<C>(channel, (event, argument) =>
        running.run(JSON.stringify(argument ?? null), () => handler(event, argument)),
      )
    },
  }
}
