/*
 * Offers the buttons and the account chooser for one requested connection. The slot's state picks
 * the set: switch or revoke, allow, reconnect, or bind and sign in. The selected account is worked
 * out from the usable accounts and the person's pick at each render, and every button sends its
 * call through the row's shared action.
 */
import { Plus, RefreshCw, ShieldOff } from 'lucide-react'
import { useState } from 'react'
import type { ConnectionRequirement, ConnectionsStatus } from '../../host/core/records/connection-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { classes } from '../controls/classes.ts'
import { accountsForRequirement, selectedAccountId } from './account-choice.ts'
import { accountDisplayName } from './connection-wording.ts'
import { FIELD_CLASS, type RowAction, RowButton } from './row-controls.tsx'
import { actionTexts } from './texts.ts'

interface ActionsProps {
  requirement: ConnectionRequirement
  status: ConnectionsStatus
  action: RowAction
}

/** The next steps that a slot's state allows. A key is entered below the row, not here. */
export function RequirementActions({ requirement, status, action: { busy, act } }: ActionsProps) {
  const { slot, label, state, operations, custom, connection, reviewDigest: digest } = requirement
  // Null means nothing has been picked yet, which differs from picking the option for no account.
  const [picked, setPicked] = useState<string | null>(null)
  const usable = accountsForRequirement(requirement, status.accounts)
  // Derived at each render and not stored, so a picked account that disappears gives way to the
  // bound or first one.
  const connectionId = selectedAccountId(requirement, usable, picked)
  // Also true without a custom declaration; only an API key rules out signing in.
  const signsIn = custom?.auth.type !== 'api_key'

  const review = () => act(() => shellApi().connectionReview({ slot, digest: digest ?? '' }))
  const bind = () => act(() => shellApi().connectionBind({ slot, connectionId, operations, digest }))
  const revoke = () => act(() => shellApi().connectionRevokeApp({ slot }))
  // Common to reconnecting and adding an account, neither of which can start while the vault is
  // unavailable.
  const signIn = {
    busy,
    disabled: !status.vault.available,
    onClick: () => act(() => shellApi().connectionConnect({ slot, digest })),
  }
  // Shows the derived account, not the raw pick. The option for no account is missing when
  // connected, matching the rule in selectedAccountId, which refuses that pick there.
  const chooser = (name: string) => (
    <select
      aria-label={name}
      disabled={busy}
      value={connectionId}
      onChange={({ target }) => setPicked(target.value)}
      className={classes(FIELD_CLASS, 'max-w-52 truncate')}
    >
      {state !== 'connected' && <option value="">{actionTexts.choose}</option>}
      {usable.map((account) => (
        <option key={account.connectionId} value={account.connectionId}>
          {accountDisplayName(account)}
        </option>
      ))}
    </select>
  )

  switch (state) {
    // With a single usable account there is nothing to switch to, so only revoking remains.
    // Switching stays disabled until another account than the bound one is selected.
    case 'connected':
      return (
        <>
          {usable.length > 1 && (
            <>
              {chooser(actionTexts.accountUsed(label))}
              <RowButton
                variant="outline"
                busy={busy}
                disabled={connectionId === connection?.connectionId}
                onClick={bind}
              >
                {actionTexts.switch}
              </RowButton>
            </>
          )}
          <RowButton variant="ghost" busy={busy} Icon={ShieldOff} onClick={revoke}>
            {actionTexts.revoke}
          </RowButton>
        </>
      )
    case 'needs_review':
      return (
        <RowButton busy={busy} onClick={review}>
          {actionTexts.allow}
        </RowButton>
      )
    case 'needs_reauth':
      // A slot that takes an API key gets no button, as a new key is typed below the row.
      return signsIn ? (
        <RowButton {...signIn} Icon={RefreshCw}>
          {actionTexts.reconnect}
        </RowButton>
      ) : null
    // Covers needs_grant and not_connected. With an account selected, using it is the main button
    // and signing in is outlined; choosing none removes the first and makes signing in the main
    // one.
    default:
      return (
        <>
          {usable.length > 0 && chooser(actionTexts.chooseFor(label))}
          {connectionId && (
            <RowButton busy={busy} onClick={bind}>
              {actionTexts.use}
            </RowButton>
          )}
          {signsIn && (
            <RowButton {...signIn} variant={connectionId ? 'outline' : 'default'} Icon={Plus}>
              {usable.length > 0 ? actionTexts.addAnother : actionTexts.addFirst}
            </RowButton>
          )}
        </>
      )
  }
}
