import { shellApi } from '../bridge/bridge.ts'

/** For the app's journal: a page that is loaded anew loses what was typed in it, and someone may ask why. */
export function noteReload(reason: string): void {
  const message = `The app’s page is loaded anew: ${reason}`
  shellApi()
    .reportDiag({ kind: 'runtime', level: 'info', message })
    .catch(() => {})
}
