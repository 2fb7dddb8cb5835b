import type { ProtocolSession } from '../browser/browser-connection.ts'
import type { FrameNotice } from './page-scripts.ts'

/**
 * Asks our script in each frame of a process for its next notice. Asking, unlike being called, needs no events of
 * the frame's scripts, with which a hostile page could flood this process.
 */
export function watchFrames(
  session: ProtocolSession,
  rootFrameId: string,
  worldName: string,
  hear: (notice: FrameNotice) => void,
): void {
  const followed = new Set<number>()
  const follow = async (frameId: string) => {
    const { executionContextId } = await session.send('Page.createIsolatedWorld', { frameId, worldName })
    if (followed.has(executionContextId)) return
    followed.add(executionContextId)
    try {
      for (;;) {
        const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
          expression: 'nextNotice()',
          contextId: executionContextId,
          awaitPromise: true,
          returnByValue: true,
        })
        if (exceptionDetails) return
        hear(result.value)
      }
    } finally {
      followed.delete(executionContextId)
    }
  }
  // The evaluation fails when the page in the frame changes, which is how each watch ends.
  const start = (frameId: string) => follow(frameId).catch(() => {})
  session.on('Page.frameNavigated', ({ frame }) => start(frame.id))
  // The first page of a frame with its own process has arrived before we hear of it.
  session.on('Page.domContentEventFired', () => start(rootFrameId))
}
