import type { BridgeCalls } from '../../../platform/desktop/desktop.ts'
import { CodedError } from '../../core/coded-error.ts'
import type { MainIpc } from '../../core/ipc/validated-ipc.ts'
import type { ShellAddress } from './shell-address.ts'

/** The page's calls, taken from the main frame alone and only while it shows the shell page. */
export function createShellIpc(
  calls: BridgeCalls,
  { isShellUrl }: Pick<ShellAddress, 'isShellUrl'>,
): MainIpc {
  return {
    handle(channel, handler) {
      calls.handle(channel, ({ frame, pageGone }, argument) => {
        if (!frame.isMainFrame || !isShellUrl(frame.url)) {
          throw new CodedError('UNTRUSTED_FRAME', `${channel} was called from outside the shell page`)
        }
        return handler({ frameUrl: frame.url, pageGone }, argument)
      })
    },
  }
}
