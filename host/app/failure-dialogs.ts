import { inspect } from 'node:util'
import type { Desktop } from '../../platform/desktop/desktop.ts'
import { errorMessage, hasErrorCode, userMessageOf } from '../core/coded-error.ts'
import { explainFailure, unusablePlaceOf } from '../core/environment-fault.ts'
import { redactText } from '../core/redaction.ts'
import type { UpdateService } from '../updates/update-service.ts'

/** For the console, where whoever started the application reads it. */
export function describeFailure(error: unknown): string {
  // With its causes, which often tell more than the failure itself, and with the places in the code.
  const text =
    error instanceof Error ? inspect(error, { depth: 6 }).replaceAll('file://', '') : errorMessage(error)
  return redactText(text, { maxLength: 4000, redactHostPaths: false })
}

/** Null when there is nothing to tell but that it has failed. */
export function startFailureReason(error: unknown): string | null {
  if (hasErrorCode(error, 'NO_BROWSER')) return 'Chromium could not be started: it is not installed.'
  if (hasErrorCode(error, 'BROWSER_FAILED')) return 'Chromium could not be started.'
  const reason = explainFailure(error, userMessageOf(error))
  const isFolderMissing = hasErrorCode(error, 'WORKSPACE_STORAGE_MISSING')
  const place = isFolderMissing && error instanceof Error && userMessageOf(error.cause)
  // With an empty folder this app can't be opened, but all others can.
  if (place)
    return `${reason}\n\n${place}\n\nPut it back, or make an empty folder there to go on without that app.`
  const unusable = unusablePlaceOf(error)
  return unusable ? `${reason}\n\n${unusable}` : reason
}

type Updates = Pick<UpdateService, 'status' | 'check' | 'download' | 'restart'>

/** A release that can't start must not keep the person from the next one. */
async function updateWithoutWindow(dialogs: Desktop['dialogs'], updates: Updates): Promise<void> {
  let status = await updates.check()
  if (status.state === 'available' || status.state === 'downloading') status = await updates.download()
  if (status.state === 'ready') {
    const buttons = ['Restart to update', 'Quit']
    if ((await dialogs.messageBox({ type: 'question', message: 'An update is ready', buttons })) !== 0) return
    status = await updates.restart()
    if (status.state === 'installing') return
  }
  await dialogs.messageBox({
    type: 'info',
    message: status.message ?? 'No update is available.',
    buttons: ['Quit'],
  })
}

export async function showStartFailure(
  { dialogs }: Pick<Desktop, 'dialogs'>,
  error: unknown,
  updates: Updates,
): Promise<void> {
  const canUpdate = updates.status().state !== 'disabled'
  const advice = 'Quit and open Quorlin again. If this keeps happening, check for an update.'
  const reason = startFailureReason(error)
  const chosen = await dialogs.messageBox({
    type: 'error',
    title: 'Quorlin could not start',
    message: 'Quorlin couldn’t start.',
    detail: reason ? `${advice}\n\n${redactText(reason, { redactHostPaths: false })}` : advice,
    buttons: canUpdate ? ['Check for an update', 'Quit'] : ['Quit'],
  })
  if (canUpdate && chosen === 0) await updateWithoutWindow(dialogs, updates)
}

interface WaysOn {
  windowExists: () => boolean
  restart: () => Promise<void>
}

/** The app could not be shut down cleanly: the person decides what is left to do. */
export async function reportFailedCleanup(
  { dialogs, application }: Pick<Desktop, 'dialogs' | 'application'>,
  error: unknown,
  { windowExists, restart }: WaysOn,
): Promise<void> {
  console.error(`[shutdown] ${describeFailure(error)}`)
  const canStay = windowExists()
  try {
    const chosen = await dialogs.messageBox({
      type: 'error',
      message: 'Quorlin could not finish shutting down.',
      detail: explainFailure(error, 'Restart Quorlin to recover the workspace.'),
      buttons: ['Restart Quorlin', canStay ? 'Keep open' : 'Quit anyway'],
      defaultButton: 1,
      cancelButton: 1,
    })
    if (chosen === 0) await restart()
    else if (!canStay) application.exit(1)
  } catch (failure) {
    console.error(`[shutdown] ${describeFailure(failure)}`)
    // With a window the person can try to quit again. Without one the process would only keep the next from starting.
    if (!windowExists()) application.exit(1)
  }
}
