/*
 * Shows the form in which a person enters the API key for a custom connection, with a username
 * field when the declaration asks for one. What is typed lives in local state until it is
 * submitted, and then goes to the host with the slot and the digest. The row passes in its action,
 * so the form shares the row's busy state.
 */
import { KeyRound } from 'lucide-react'
import { type SubmitEvent, useState } from 'react'
import type { ApiKeyAuth } from '../../host/core/app-config/connection-declarations.ts'
import type { ConnectionRequirement } from '../../host/core/records/connection-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { classes } from '../controls/classes.ts'
import { DocumentationLink, FIELD_CLASS, type RowAction, RowButton } from './row-controls.tsx'
import { keyTexts } from './texts.ts'

interface KeyEntryProps {
  requirement: ConnectionRequirement
  auth: ApiKeyAuth
  vaultAvailable: boolean
  action: RowAction
}

export function CustomKeyEntry({ requirement, auth, vaultAvailable, action: { busy, act } }: KeyEntryProps) {
  const { slot, label, custom, reviewDigest: digest = '' } = requirement
  const [key, setKey] = useState('')
  const [username, setUsername] = useState('')
  // Set only for basic placement with a label. Without it no username is shown, required or sent.
  const usernameLabel = auth.placement === 'basic' ? auth.usernameLabel : undefined
  // Trimming here only rules out blank input. The key is sent just as typed, the username trimmed.
  const isComplete = key.trim() !== '' && (!usernameLabel || username.trim() !== '')
  // Shared by both inputs, which are locked during a call and while the vault is unavailable.
  const field = {
    disabled: busy || !vaultAvailable,
    spellCheck: false,
    className: classes(FIELD_CLASS, 'flex-1 basis-44 cursor-text select-text'),
  }

  async function save(event: SubmitEvent) {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    const entry = { slot, digest, key, ...(usernameLabel && { username: username.trim() }) }
    // The key is cleared only when the action reports success, so after a failure it can be
    // corrected or sent again. The username stays in either case.
    if (await act(() => shellApi().connectionKeySave(entry))) setKey('')
  }

  return (
    <div className="flex flex-col gap-2 border-t border-line pt-3">
      <p className="text-[13px] text-soft">{auth.instructions}</p>
      <DocumentationLink url={custom?.docsUrl ?? null} />
      <form onSubmit={save} className="mt-1 flex flex-wrap gap-2">
        {usernameLabel && (
          <input
            {...field}
            aria-label={usernameLabel}
            placeholder={usernameLabel}
            autoComplete="off"
            value={username}
            onChange={({ target }) => setUsername(target.value)}
          />
        )}
        <input
          {...field}
          type="password"
          aria-label={keyTexts.field(label)}
          placeholder={keyTexts.placeholder(label)}
          autoComplete="new-password"
          value={key}
          onChange={({ target }) => setKey(target.value)}
        />
        <RowButton type="submit" busy={busy} Icon={KeyRound} disabled={!isComplete || !vaultAvailable}>
          {keyTexts.save}
        </RowButton>
      </form>
    </div>
  )
}
