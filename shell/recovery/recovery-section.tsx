/*
 * Puts together the recovery tab: status card, buttons, list of points, password dialog and
 * checkpoints. The host's data arrives through the settings store, which the subscription keeps
 * filled while the tab is mounted. One set of actions is shared by the parts, so that work begun
 * in one of them is known to the others.
 */
import { Plus, Upload } from 'lucide-react'
import { useEffect, useState } from 'react'
import { createAsyncAction } from '../bridge/async-action.ts'
import { Button } from '../controls/button.tsx'
import { DoingLine } from '../controls/doing-line.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import { useSettingsStore } from '../settings/settings-store.ts'
import { recoveryActions, subscribeRecoveryEvents } from './recovery-actions.ts'
import { type PasswordRequest, RecoveryPasswordDialog } from './recovery-password-dialog.tsx'
import { RecoveryPointList } from './recovery-point-list.tsx'
import { RecoveryProgressLine } from './recovery-progress-line.tsx'
import { RecoveryStatusCard } from './recovery-status-card.tsx'
import { SourceCheckpointsSection } from './source-checkpoints-section.tsx'
import { recoveryTexts } from './texts.ts'

export function RecoverySection() {
  const status = useSettingsStore((settings) => settings.recoveryStatus)
  // Built anew on each render, because busy and pending are plain values copied out of the async
  // state; a kept set of actions would go on showing the old ones.
  const actions = recoveryActions(useOwnStore(createAsyncAction))
  // Null means that no dialog is open. The import button and the export button of a row both set
  // it, so there is one password dialog at most. While it is open, the progress line is shown
  // inside it and not below the list.
  const [passwordRequest, setPasswordRequest] = useState<PasswordRequest | null>(null)
  // With the empty dependency list, the data is loaded and the events are followed from mount on,
  // and the returned function stops them on unmount.
  useEffect(subscribeRecoveryEvents, [])
  // Without an available status, both this and allowed are empty: the create and import buttons
  // stay hidden, the list shows its empty text and publishing is off.
  const available = status?.available ? status : null
  const allowed = available?.capabilities

  return (
    <div className="flex flex-col gap-10">
      <section className="flex flex-col gap-4">
        <div className="flex flex-col gap-1">
          <h3>{recoveryTexts.heading}</h3>
          <p className="text-soft">{recoveryTexts.text}</p>
        </div>
        <RecoveryStatusCard status={status} actions={actions} />
        {allowed && !allowed.manage && (
          <p className="rounded-xl bg-canvas p-4 text-soft">{recoveryTexts.ownerOnly}</p>
        )}
        <div className="flex flex-wrap gap-2 empty:hidden">
          {allowed?.create && (
            <Button disabled={actions.busy} onClick={actions.create}>
              <Plus size={16} aria-hidden />
              {recoveryTexts.create}
            </Button>
          )}
          {allowed?.import && (
            <Button
              variant="outline"
              disabled={actions.busy}
              onClick={() => setPasswordRequest({ mode: 'import' })}
            >
              <Upload size={16} aria-hidden />
              {recoveryTexts.import}
            </Button>
          )}
        </div>
        <DoingLine text={actions.doing()} />
        <RecoveryPointList
          status={available}
          actions={actions}
          onExport={(pointId) => setPasswordRequest({ mode: 'export', pointId })}
        />
        {passwordRequest ? (
          <RecoveryPasswordDialog
            request={passwordRequest}
            actions={actions}
            onClose={() => setPasswordRequest(null)}
          />
        ) : (
          <RecoveryProgressLine />
        )}
      </section>
      <SourceCheckpointsSection actions={actions} canPublish={allowed?.publishShape === true} />
    </div>
  )
}
