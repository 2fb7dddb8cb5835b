/*
 * Links the model and provider sign-in channels to the workspace's models service.
 */
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

export function registerModelChannels(ipc: ValidatedIpc, { models }: WorkspaceKernel): void {
  // Waits for discovery so the payload is not built too early; if that promise rejects, this call
  // and auth-status reject as well.
  ipc.handle('models', () => models.discovered.then(() => models.modelsPayload()))
  ipc.handle('set-model', (_event, model) => models.setModel(model))
  ipc.handle('thinking-level-set', (_event, { level }) => models.setThinkingLevel(level))
  ipc.handle('auth-status', () => models.discovered.then(() => models.authStatus()))
  ipc.handle('auth-set-key', (_event, request) => models.setAuthKey(request))
  ipc.handle('auth-clear', (_event, request) => models.clearAuth(request))
  ipc.handle('auth-login', ({ pageGone }, request) => models.login(request, pageGone))
  // void discards the result, so the channel answers without waiting for one.
  ipc.handle('auth-login-respond', (_event, request) => void models.respondToLogin(request))
  ipc.handle('auth-login-cancel', (_event, request) => void models.cancelLogin(request))
}
