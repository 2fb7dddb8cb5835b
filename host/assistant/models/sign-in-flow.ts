import { randomUUID } from 'node:crypto'
import type { AuthLoginEvent } from '../../core/records/assistant-records.ts'
import type { SignInTask } from '../engines/cli-sign-in.ts'
import type { ProviderId } from '../engines/engine.ts'

/**
 * One installation or sign-in as the page follows it: its events, its open prompts and its cancellation. The next page
 * knows nothing of it, so it is cancelled too when its own is gone.
 */
export function createSignInFlow(
  provider: ProviderId,
  pageGone: AbortSignal,
  send: (event: AuthLoginEvent) => void,
) {
  const flowId: string = randomUUID()
  const controller = new AbortController()
  const prompts = new Map<string, (value: string) => void>()

  const task: SignInTask = {
    signal: AbortSignal.any([controller.signal, pageGone]),
    onProgress: (message) => send({ flowId, provider, type: 'progress', message }),
    onUrl: (url) => send({ flowId, provider, type: 'auth', url }),
    onCodePrompt(respond) {
      const promptId = randomUUID()
      prompts.set(promptId, respond)
      const message = 'If the sign-in page shows a code, paste it here.'
      send({ flowId, provider, type: 'manual-input', promptId, message, placeholder: 'Paste the code' })
    },
  }
  return { flowId, task, prompts, ended: Promise.withResolvers<void>(), cancel: () => controller.abort() }
}

export type SignInFlow = ReturnType<typeof createSignInFlow>
