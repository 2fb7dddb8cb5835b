/** What the page says for well-known failure codes, whatever the host wrote. */
export const errorMessagesByCode: Record<string, string> = {
  PAUSED: 'Quorlin is restarting. Try again in a moment.',
  WORKSPACE_SWITCHING: 'Quorlin is switching apps. Try again in a moment.',
  WORKSPACE_ACCESS_REMOVED: 'You no longer have access to this app.',
  OPERATION_IN_PROGRESS: 'Finish or cancel the current operation first.',
  RUNTIME_TRANSITION_BUSY: 'Your app is starting or stopping. Try again once it is live.',
  RUNTIME_UNAVAILABLE: 'Quorlin isn’t ready to run apps yet. Finish setup in Settings and try again.',
  PLATFORM_UNSUPPORTED: 'Quorlin can’t run apps on this computer.',
  DEPENDENCIES_FAILED: 'Your app’s dependencies could not be installed.',
  APP_START_FAILED: 'Your app could not start.',
  BOOT_TIMEOUT: 'Your app took too long to start. Please try again.',
  TIMEOUT: 'That took too long. Please try again.',
  STATE_LOCK_TIMEOUT: 'Another task is still using this app. Try again in a moment.',
  DOCTOR_FAILED: 'Quorlin’s runtime check failed. Report this issue if it keeps happening.',
  CONFIG_UNREADABLE: 'Quorlin couldn’t read its settings. Reinstall Quorlin if this keeps happening.',
  RUNTIME_CONFIG_UNREADABLE:
    'Quorlin couldn’t read its runtime settings. Reinstall Quorlin if this keeps happening.',
  CHECKPOINT_FAILED: 'Quorlin couldn’t prepare the app safely, so nothing was changed.',
  RECOVERY_STOPPED: 'Recovery is paused while Quorlin closes. Try again after reopening it.',
  RECOVERY_CHUNK_MISSING: 'Part of this recovery point is missing, so it can’t be restored.',
  REAUTH_REQUIRED: 'This connection needs to be signed in again in Settings → Connections.',
  SCOPE_REQUIRED: 'This connection needs more permissions. Reconnect it in Settings → Connections.',
  REVIEW_REQUIRED: 'Review this connection before signing in.',
  REVIEW_CHANGED: 'This connection changed since you reviewed it. Check it again.',
  KEYRING_UNAVAILABLE:
    'Secure storage on this computer is locked or unavailable. Unlock it and restart Quorlin.',
  CONNECT_UNAVAILABLE: 'Quorlin Connect can’t be reached right now. Check your connection and try again.',
  JOIN_REQUEST_NOT_FOUND: 'This join request is no longer available. Ask the owner for a new code.',
}

/**
 * The last resort of failureMessage, for a failure with neither a listed code nor a message of its
 * own. For example, code X with an empty message finds no entry above, the empty message counts as
 * missing, and this text is shown. The same happens for undefined. It has to make sense without
 * any context, since nothing is known about the cause.
 */
export const generalFailure = 'Something went wrong. Please try again.'
/**
 * Thrown by shellApi when the global it looks for is not set. The error is a plain one without a
 * code, so failureMessage finds nothing to look up and shows these words unchanged; they must
 * therefore be fit for the person to read.
 */
export const bridgeMissing = 'This page works only inside the Quorlin window.'
