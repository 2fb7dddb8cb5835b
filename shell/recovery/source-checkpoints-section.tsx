/*
 * Lets the user save, publish and restore checkpoints of the source. The list comes from the
 * settings store, while the work itself goes through the actions passed in. Their busy flag
 * disables the buttons during any of it, and their progress text appears under the form or on the
 * row of the checkpoint concerned.
 */
import { useState } from 'react'
import type { CheckpointEntry } from '../../host/core/records/source-records.ts'
import { Button } from '../controls/button.tsx'
import { DoingLine } from '../controls/doing-line.tsx'
import { TextField } from '../controls/text-field.tsx'
import { useSettingsStore } from '../settings/settings-store.ts'
import { HistoryList, HistoryRow } from './history-list.tsx'
import { CHECKPOINTS, type RecoveryActions } from './recovery-actions.ts'
import { localDateTime } from './recovery-wording.ts'
import { checkpointTexts } from './texts.ts'

/**
 * A checkpoint without a creation time shows its kind alone, with no separator before it.
 */
function checkpointDetails({ createdAt, auto }: CheckpointEntry): string {
  const kind = auto ? checkpointTexts.automatic : checkpointTexts.sourceOnly
  return createdAt ? `${localDateTime(createdAt)} · ${kind}` : kind
}

export function SourceCheckpointsSection({
  actions,
  canPublish,
}: {
  actions: RecoveryActions
  canPublish: boolean
}) {
  // Rendered in the reverse of the stored order. toReversed makes a copy; reverse() would reorder
  // the array that the store itself holds.
  const checkpoints = useSettingsStore((settings) => settings.checkpointList)
  // The typed name lives here until a checkpoint is made. It may stay empty, in which case a row
  // without a label falls back to the checkpoint's id.
  const [label, setLabel] = useState('')
  return (
    <section className="flex flex-col gap-4">
      <div className="flex flex-col gap-1">
        <h3>{checkpointTexts.heading}</h3>
        <p className="text-soft">{checkpointTexts.text}</p>
      </div>
      <form
        className="flex flex-wrap items-center gap-2"
        onSubmit={async (event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault()
          // The field is emptied only after a truthy result, so a failed attempt keeps the typed
          // name for another try.
          if (await actions.createCheckpoint(label)) setLabel('')
        }}
      >
        <TextField
          label={checkpointTexts.label}
          labelAsPlaceholder
          className="min-w-48 flex-1"
          autoComplete="off"
          value={label}
          onChange={(event) => setLabel(event.target.value)}
        />
        <Button type="submit" variant="outline" size="lg" disabled={actions.busy}>
          {checkpointTexts.create}
        </Button>
        {canPublish && (
          <Button variant="outline" size="lg" disabled={actions.busy} onClick={actions.publishShape}>
            {checkpointTexts.publish}
          </Button>
        )}
      </form>
      <DoingLine text={actions.doing(CHECKPOINTS)} />
      <HistoryList label={checkpointTexts.heading} empty={checkpointTexts.none}>
        {checkpoints.toReversed().map((checkpoint) => (
          <HistoryRow
            key={checkpoint.id}
            title={checkpoint.label || checkpoint.id}
            details={checkpointDetails(checkpoint)}
            note={<DoingLine text={actions.doing(checkpoint.id)} />}
          >
            <Button
              variant="outline"
              size="sm"
              disabled={actions.busy}
              onClick={() => actions.restoreCheckpoint(checkpoint)}
            >
              {checkpointTexts.restore}
            </Button>
          </HistoryRow>
        ))}
      </HistoryList>
    </section>
  )
}
