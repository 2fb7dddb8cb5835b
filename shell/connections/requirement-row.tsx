/*
 * Draws one list item for a service the app asks for: label, reason, state line and reach, with
 * the action buttons beside them. A requirement with a custom declaration gets a second part
 * below, with its details behind a toggle. When that service takes an API key and still lacks a
 * working account, a key field follows. Buttons and key field receive the same row action, so both
 * see one busy state.
 */
import { Fragment, useState } from 'react'
import type { CustomConnectionDeclaration } from '../../host/core/app-config/connection-declarations.ts'
import type { ConnectionRequirement, ConnectionsStatus } from '../../host/core/records/connection-records.ts'
import { DisclosureToggle } from '../controls/disclosure.tsx'
import { declarationDetails, requirementReach, requirementStateLine } from './connection-wording.ts'
import { CustomKeyEntry } from './key-entry.tsx'
import { RequirementActions } from './requirement-actions.tsx'
import { DocumentationLink, StateLine, useRowAction } from './row-controls.tsx'
import { detailTexts } from './texts.ts'

function RequirementDetails({
  custom,
  openAtFirst,
}: {
  custom: CustomConnectionDeclaration
  openAtFirst: boolean
}) {
  // The prop counts on the first render only; later changes to it don't open or close the details.
  // The row relies on its `key` to mount this afresh when the declaration changes.
  const [open, setOpen] = useState(openAtFirst)
  return (
    <div className="-my-1.5">
      <DisclosureToggle label={detailTexts.toggle} open={open} onToggle={() => setOpen(!open)} />
      {open && (
        <div className="my-1.5 flex flex-col gap-2 rounded-lg bg-hover/60 px-3 py-2.5">
          <dl className="grid grid-cols-[max-content_1fr] gap-x-5 gap-y-1 text-[13px]">
            {declarationDetails(custom).map(([term, value]) => (
              <Fragment key={term}>
                <dt className="text-soft">{term}</dt>
                <dd className="cursor-text select-text">{value}</dd>
              </Fragment>
            ))}
          </dl>
          <DocumentationLink url={custom.docsUrl} />
        </div>
      )}
    </div>
  )
}

export function ConnectionRequirementRow(props: {
  requirement: ConnectionRequirement
  status: ConnectionsStatus
}) {
  const { requirement, status } = props
  const { label, reason, state, custom, reviewDigest } = requirement
  // Created once here and handed down, so that a call started from the key field also shows as
  // busy on the buttons, and the reverse.
  const action = useRowAction()
  const line = requirementStateLine(requirement)
  // A declaration that awaits review gets no key field yet: the person reads the details first.
  // With 'not_connected' or 'needs_reauth' this is true, and a custom service of type 'api_key'
  // then shows the field.
  const needsAccount = state !== 'connected' && state !== 'needs_review'
  return (
    <li aria-label={label} className="flex flex-col gap-3 p-4 wrap-anywhere">
      <div className="flex flex-wrap items-start gap-x-4 gap-y-3">
        <div className="flex min-w-0 flex-1 basis-60 flex-col gap-0.5">
          <p className="font-medium">{label}</p>
          <p className="text-[13px] text-soft">{reason}</p>
          <StateLine line={line} className={line.tone === 'err' && 'text-danger'} />
          <p className="text-xs text-soft">{requirementReach(requirement)}</p>
        </div>
        <div className="flex flex-wrap items-center gap-2">
          <RequirementActions requirement={requirement} status={status} action={action} />
        </div>
      </div>
      {custom && (
        // A changed declaration starts afresh: its details open for review, and a half-typed key is dropped.
        <Fragment key={reviewDigest}>
          <RequirementDetails custom={custom} openAtFirst={state === 'needs_review'} />
          {needsAccount && custom.auth.type === 'api_key' && (
            <CustomKeyEntry
              requirement={requirement}
              auth={custom.auth}
              vaultAvailable={status.vault.available}
              action={action}
            />
          )}
        </Fragment>
      )}
    </li>
  )
}
