/*
 * Draws the settings tab for connections: what the app asks for, and the accounts that are saved.
 * All data comes from the connections store, which loads when the tab opens and again at host
 * events. A load error or a missing first answer takes the place of the lists, while an
 * unavailable vault only adds an alert above them.
 */
import { RefreshCw } from 'lucide-react'
import { type ReactNode, useEffect } from 'react'
import type { ConnectionAccount } from '../../host/core/records/connection-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { Button } from '../controls/button.tsx'
import { DoingLine } from '../controls/doing-line.tsx'
import { accountDisplayName, accountStatusLine } from './connection-wording.ts'
import { subscribeConnectionEvents, useConnectionsStore } from './connections-store.ts'
import { ConnectionRequirementRow } from './requirement-row.tsx'
import { RowButton, StateLine, useRowAction } from './row-controls.tsx'
import { actionTexts, sectionTexts } from './texts.ts'

/**
 * Children are an optional control beside the text, such as the retry button; the vault alert has
 * none.
 */
function AlertCard({ title, text, children }: { title: string; text: string; children?: ReactNode }) {
  return (
    <div role="alert" className="flex items-center gap-4 rounded-xl bg-danger-wash p-4">
      <div className="min-w-0 flex-1">
        <p className="font-medium text-danger">{title}</p>
        <p className="text-[13px] wrap-anywhere">{text}</p>
      </div>
      {children}
    </div>
  )
}

/**
 * Needs an array as children, since its length decides between the list and the sentence for an
 * empty one.
 */
function RowList(props: { heading: string; text: string; none: string; children: ReactNode[] }) {
  return (
    <section aria-label={props.heading}>
      <h3>{props.heading}</h3>
      <p className="mt-0.5 mb-2.5 text-[13px] text-soft">{props.text}</p>
      {props.children.length === 0 ? (
        <p className="rounded-xl border border-line px-4 py-3.5 text-soft">{props.none}</p>
      ) : (
        <ul className="divide-y divide-line rounded-xl border border-line">{props.children}</ul>
      )}
    </section>
  )
}

function SavedAccountRow({ account }: { account: ConnectionAccount }) {
  // Taken for each row separately, so disconnecting one account goes through that row's own
  // action.
  const { busy, act } = useRowAction()
  // The tone also picks the colour: a warning for an account that is not connected, soft text
  // otherwise.
  const line = accountStatusLine(account)
  const disconnect = () => act(() => shellApi().connectionDisconnect({ connectionId: account.connectionId }))
  return (
    <li className="flex items-center gap-4 px-4 py-3">
      <div className="min-w-0 flex-1">
        <p className="truncate font-medium">{accountDisplayName(account)}</p>
        <StateLine line={line} className={line.tone === 'warn' ? 'text-warning' : 'text-soft'} />
      </div>
      <RowButton variant="ghost" busy={busy} onClick={disconnect}>
        {actionTexts.disconnect}
      </RowButton>
    </li>
  )
}

export function ConnectionsSection() {
  const { connections, loadError, refresh } = useConnectionsStore()
  // The function serves directly as the effect: it does the first load, and what it returns ends
  // the subscriptions when the tab closes. The empty list keeps it from subscribing again at each
  // render.
  useEffect(subscribeConnectionEvents, [])
  // Tested before the data, because a failed refresh leaves the earlier connections in the store.
  // The error therefore hides an old list until a load succeeds.
  if (loadError) {
    return (
      <AlertCard title={sectionTexts.loadFailed} text={loadError}>
        <Button variant="outline" size="sm" onClick={refresh}>
          <RefreshCw size={14} aria-hidden />
          {sectionTexts.retry}
        </Button>
      </AlertCard>
    )
  }
  // Null only until the first successful load, so later refreshes keep the lists on screen.
  if (!connections) {
    return <DoingLine text={sectionTexts.loading} className="text-sm" />
  }
  return (
    <div className="flex flex-col gap-7">
      {!connections.vault.available && <AlertCard {...sectionTexts.locked} />}
      <RowList {...sectionTexts.requested}>
        {connections.requirements.map((requirement) => (
          <ConnectionRequirementRow key={requirement.slot} requirement={requirement} status={connections} />
        ))}
      </RowList>
      <RowList {...sectionTexts.saved}>
        {connections.accounts.map((account) => (
          <SavedAccountRow key={account.connectionId} account={account} />
        ))}
      </RowList>
    </div>
  )
}
