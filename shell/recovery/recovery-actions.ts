/*
 * Runs the recovery and checkpoint operations against the host and keeps the settings store in
 * step with them. subscribeRecoveryEvents loads the data and follows the host's events, while
 * recoveryActions wraps the host calls in the caller's AsyncAction, with a key that tells which
 * operation is pending. Answers pass through act, which shows the toast and reloads the recovery
 * data.
 */
import { toast } from 'sonner'
import type { IpcResult } from '../../host/core/ipc/ipc-result.ts'
import type { RecoveryPointView } from '../../host/core/records/recovery-records.ts'
import type { CheckpointEntry } from '../../host/core/records/source-records.ts'
import { maySwitch } from '../apps/workspace-store.ts'
import { type AsyncAction, doingText } from '../bridge/async-action.ts'
import { shellApi } from '../bridge/bridge.ts'
import { useSettingsStore } from '../settings/settings-store.ts'
import { useSharingStore } from '../sharing/sharing-store.ts'
import { missingFilesQuestion } from './recovery-wording.ts'
import { checkpointTexts, doingTexts, limitTexts, pointTexts, recoveryTexts } from './texts.ts'

/**
 * This is the getter itself, not a snapshot, so each settings() call reads the store as it is at
 * that moment.
 */
const settings = useSettingsStore.getState

/**
 * Takes the place of an id in the keys for work on checkpoints as a whole, as in "publish
 * checkpoints".
 */
export const CHECKPOINTS = 'checkpoints'

/** Keeps the tab's data fresh until the returned function is called. */
export function subscribeRecoveryEvents(): () => void {
  void settings().loadCheckpoints()
  void settings().loadRecovery()
  const stops = [
    shellApi().onRecoveryChanged(() => void settings().loadRecovery()),
    shellApi().onRecoveryProgress((recoveryProgress) => settings().setForm({ recoveryProgress })),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

/**
 * True without asking when there is no question to put; otherwise the person's answer decides.
 */
export function confirmExportWithMissingFiles(point: RecoveryPointView): boolean {
  const question = missingFilesQuestion(point)
  return question === null || confirm(question)
}

/** What the tab can do. Each action gives the host's answer, or null when it failed or was cancelled. */
export function recoveryActions({ run, busy, pending }: AsyncAction) {
  // A failed call and a cancelled one both come out as null, so callers need a single check. The
  // recovery data is reloaded after either of them too, and nobody waits for that reload.
  async function act<T extends object>(start: () => Promise<IpcResult<T>>, success?: string, key?: string) {
    const answer = await run(start, key)
    const done = answer !== null && !('cancelled' in answer && answer.cancelled)
    if (done && success) toast.success(success)
    void settings().loadRecovery()
    return done ? answer : null
  }

  // The checkpoints are reloaded only after a success; act has by then started the reload of the
  // recovery data.
  async function changeCheckpoints<T extends object>(
    start: () => Promise<IpcResult<T>>,
    success: string,
    key: string,
  ) {
    const answer = await act(start, success, key)
    if (answer) void settings().loadCheckpoints()
    return answer
  }

  return {
    busy,
    pending,
    /** What is happening to this point or checkpoint, to the list of checkpoints, or else to that of points. */
    doing: (id?: string) => doingText(pending, doingTexts, id),
    create: () => act(() => shellApi().recoveryCreate(), recoveryTexts.created, 'create'),
    restore: (id: string) =>
      act(() => shellApi().recoveryRestore({ id }), pointTexts.restored, `restore ${id}`),
    // Opening a copy can switch apps, so the host call goes through maySwitch: when it fails, the
    // workspace store must not be left switching.
    openPrivateCopy: (id: string) =>
      act(() => maySwitch(shellApi().recoveryOpenPrivateCopy({ id })), undefined, `private-copy ${id}`),
    setLimit: (limitBytes: number) =>
      act(() => shellApi().recoverySetLimit({ limitBytes }), limitTexts.saved, 'storage-limit'),
    export: (id: string, password: string) =>
      act(() => shellApi().recoveryExport({ id, password }), recoveryTexts.exported, 'export'),

    async import(password: string) {
      const answer = await act(() => maySwitch(shellApi().recoveryImport({ password })), undefined, 'import')
      // Another app's archive opens as a new app, which has its own notice.
      if (answer && 'point' in answer) toast.success(recoveryTexts.imported)
      return answer
    },
    // Declining gives null, just like a failure, and the host is never called.
    async delete(id: string) {
      if (!confirm(pointTexts.deleteQuestion)) return null
      return act(() => shellApi().recoveryDelete({ id }), pointTexts.deleted, `delete ${id}`)
    },

    // The label is trimmed first, so one made only of spaces reaches the host as an empty string.
    createCheckpoint: (label: string) =>
      changeCheckpoints(
        () => shellApi().checkpointCreate({ label: label.trim() }),
        checkpointTexts.created,
        `create-checkpoint ${CHECKPOINTS}`,
      ),
    // Unlike the other actions, this gives its caller no answer. The sharing status is refreshed
    // after a failed publish as well, but not when the question is declined.
    async publishShape() {
      if (!confirm(checkpointTexts.publishQuestion)) return
      await act(() => shellApi().shapePublish(), checkpointTexts.published, `publish ${CHECKPOINTS}`)
      void useSharingStore.getState().refreshStatus()
    },
    // A checkpoint with an empty label is named by its id in the toast.
    async restoreCheckpoint({ id, label }: CheckpointEntry) {
      if (!confirm(checkpointTexts.restoreQuestion)) return null
      return changeCheckpoints(
        () => shellApi().checkpointRestore({ id }),
        checkpointTexts.restored(label || id),
        `restore-checkpoint ${id}`,
      )
    },
  }
}

export type RecoveryActions = ReturnType<typeof recoveryActions>
