/*
 * Shows the state of automatic recovery as a card: a coloured dot, a sentence on protection, an
 * optional failure line, and a row for the storage limit. The wording helpers turn the status into
 * tone and text, while the row sends a picked limit to the actions in bytes or opens a dialog for
 * a custom one. The limit shown comes from the status, not from local state.
 */
import { useState } from 'react'
import type { RecoveryStatus, RecoveryStorage } from '../../host/core/records/recovery-records.ts'
import { StatusDot } from '../controls/status-dot.tsx'
import type { RecoveryActions } from './recovery-actions.ts'
import { RecoveryLimitDialog } from './recovery-limit-dialog.tsx'
import {
  formatBytes,
  protectionTone,
  recoveryFailureText,
  recoveryProtectionText,
} from './recovery-wording.ts'
import { GIB, limitChoices, limitGigabytes } from './storage-limit.ts'
import { limitTexts, recoveryTexts } from './texts.ts'

const CUSTOM = 'custom'

function StorageRow({ storage, actions }: { storage: RecoveryStorage; actions: RecoveryActions }) {
  const [customizing, setCustomizing] = useState(false)
  // limitChoices adds this number to the usual ones, so the select has an option that matches even
  // a limit such as 1.3.
  const gigabytes = limitGigabytes(storage.limitBytes)
  // Options hand back strings: '4' becomes 4 × 2^30 = 4294967296 bytes. Rounding is needed for a
  // fractional choice, as 1.3 GB would be 1395864371.2 bytes.
  const choose = (value: string) => {
    // Choosing custom leaves the stored limit alone, so the select still shows the current one if
    // the dialog closes unsaved.
    if (value === CUSTOM) setCustomizing(true)
    else void actions.setLimit(Math.round(Number(value) * GIB))
  }
  return (
    <div className="flex flex-wrap items-center gap-4 border-t border-line p-4">
      <div className="min-w-40 flex-1">
        <p className="font-medium tabular-nums">
          {recoveryTexts.usage(formatBytes(storage.usedBytes), formatBytes(storage.limitBytes))}
        </p>
        <p className="text-soft">{recoveryTexts.local}</p>
      </div>
      <select
        aria-label={limitTexts.title}
        value={gigabytes}
        disabled={actions.busy}
        onChange={(event) => choose(event.target.value)}
        className="h-9 rounded-lg border border-line bg-surface px-2.5 font-medium disabled:opacity-45"
      >
        {limitChoices(gigabytes).map((choice) => (
          <option key={choice} value={choice}>
            {limitTexts.option(choice)}
          </option>
        ))}
        <option value={CUSTOM}>{limitTexts.custom}</option>
      </select>
      {customizing && (
        <RecoveryLimitDialog gigabytes={gigabytes} actions={actions} onClose={() => setCustomizing(false)} />
      )}
    </div>
  )
}

export function RecoveryStatusCard({
  status,
  actions,
}: {
  status: RecoveryStatus | null
  actions: RecoveryActions
}) {
  // The status is null until it has loaded, and the helper reads its fields, so null must be
  // caught first.
  const failure = status && recoveryFailureText(status)
  if (!status) return <p className="rounded-xl border border-line p-4 text-soft">{recoveryTexts.loading}</p>
  return (
    <div className="rounded-xl border border-line">
      <div className="p-4">
        <p className="flex items-center gap-2 font-medium">
          <StatusDot tone={protectionTone(status)} />
          {recoveryTexts.title}
        </p>
        <p className="text-soft">{recoveryProtectionText(status)}</p>
        {failure && <p className="text-warning">{failure}</p>}
      </div>
      {status.available && <StorageRow storage={status.storage} actions={actions} />}
    </div>
  )
}
