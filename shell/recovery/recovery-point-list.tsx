/*
 * Lists the recovery points, each with its notes and buttons. RecoveryPointList makes a row for
 * each point of the status, and PointRow works out from the status's capabilities and the point's
 * own state which buttons to offer. Restoring, copying and deleting go straight to the shared
 * actions, while an export is handed up through onExport, so that the parent can ask for a
 * password first.
 */
import type { AvailableRecoveryStatus, RecoveryPointView } from '../../host/core/records/recovery-records.ts'
import { Button } from '../controls/button.tsx'
import { DoingLine } from '../controls/doing-line.tsx'
import { HistoryList, HistoryRow } from './history-list.tsx'
import { confirmExportWithMissingFiles, type RecoveryActions } from './recovery-actions.ts'
import { recoveryPointDetails, recoveryPointTitle } from './recovery-wording.ts'
import { pointTexts, recoveryTexts } from './texts.ts'

interface ListProps {
  actions: RecoveryActions
  onExport(pointId: string): void
}

function PointNote({ point: { damaged, missingFiles } }: { point: RecoveryPointView }) {
  // Damage goes first and hides the note on missing files; a zero or absent missingFiles gives no
  // note.
  if (damaged) return <p className="text-[13px] text-danger">{damaged}</p>
  return missingFiles ? (
    <p className="text-[13px] text-warning">{pointTexts.missingFiles(missingFiles)}</p>
  ) : null
}

function PointRow(props: ListProps & { point: RecoveryPointView; status: AvailableRecoveryStatus }) {
  const { point, status, actions, onExport } = props
  const { id, damaged, newer } = point
  const allowed = status.capabilities
  // Every possible button, filtered by shown when drawn. Deleting takes more than the capability:
  // the point must be ownerCreated, or damaged and not newer. So a damaged point with newer set
  // and ownerCreated false gets no buttons at all. The label is also the React key, so labels must
  // differ within a row.
  const buttons = [
    {
      label: status.shared ? pointTexts.restoreShared : pointTexts.restore,
      shown: allowed.restore && !damaged,
      run: () => actions.restore(id),
    },
    {
      label: pointTexts.privateCopy,
      shown: allowed.openPrivateCopy && !damaged,
      run: () => actions.openPrivateCopy(id),
    },
    {
      label: pointTexts.export,
      shown: allowed.export && !damaged,
      // Declining the question about missing files ends here, before the password dialog is
      // opened.
      run: () => confirmExportWithMissingFiles(point) && onExport(id),
    },
    {
      label: pointTexts.delete,
      shown: allowed.delete && (point.ownerCreated || (damaged && !newer)),
      run: () => actions.delete(id),
      look: 'text-danger',
    },
  ]
  return (
    <HistoryRow
      title={recoveryPointTitle(point)}
      details={recoveryPointDetails(point)}
      note={
        <>
          <PointNote point={point} />
          <DoingLine text={actions.doing(id)} />
        </>
      }
    >
      {buttons
        .filter(({ shown }) => shown)
        .map(({ label, run, look }) => (
          <Button
            key={label}
            variant="outline"
            size="sm"
            className={look}
            disabled={actions.busy}
            onClick={run}
          >
            {label}
          </Button>
        ))}
    </HistoryRow>
  )
}

export function RecoveryPointList({
  status,
  ...props
}: ListProps & { status: AvailableRecoveryStatus | null }) {
  // A null status falls back to an empty array, so it shows the same text as a status without
  // points.
  return (
    <HistoryList label={recoveryTexts.heading} empty={pointTexts.none}>
      {status?.points.map((point) => <PointRow key={point.id} point={point} status={status} {...props} />) ??
        []}
    </HistoryList>
  )
}
