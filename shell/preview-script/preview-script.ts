import { offerPicking } from './element-picker.ts'
import { reportErrors } from './error-reports.ts'
import { reloadWhenOutdated } from './outdated-package.ts'
import { followPageState } from './page-state.ts'
import { listen } from './unfelt.ts'

// The window adds this to every frame. Only the app's own page talks to the window: not what the app embeds.
if (window !== window.top && window.parent === window.top) {
  const shell = window.parent
  const send = (message: { __quorlin: string; [member: string]: unknown }) => shell.postMessage(message, '*')
  const { logged } = followPageState(shell, send)
  reportErrors(send, logged)
  reloadWhenOutdated()
  offerPicking(shell, send)
  // The browser's own notice waits for every picture, and one that never arrives would keep the app covered.
  listen('DOMContentLoaded', () => send({ __quorlin: 'document' }))
}
