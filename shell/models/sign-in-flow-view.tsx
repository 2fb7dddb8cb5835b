/*
 * Shows the progress lines of a provider flow, a form for each question that waits for an answer,
 * and a button that cancels or leaves. Lines, questions and the flow's state come from the
 * settings store. An answer goes to the host, and its question leaves the store once the call has
 * given a result.
 */
import { ExternalLink } from 'lucide-react'
import { type SubmitEvent, useState } from 'react'
import { createAsyncAction } from '../bridge/async-action.ts'
import { shellApi } from '../bridge/bridge.ts'
import { Button } from '../controls/button.tsx'
import { Spinner } from '../controls/spinner.tsx'
import { TextField } from '../controls/text-field.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import { type FlowItem, useSettingsStore } from '../settings/settings-store.ts'
import { flowTexts } from './texts.ts'

const TONES = { ok: 'text-good', err: 'text-danger' }

function SignInPromptItem({ item }: { item: FlowItem }) {
  const [value, setValue] = useState('')
  const { busy, run } = useOwnStore(createAsyncAction)

  async function submit(event: SubmitEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // `id` names the entry in the store; `flowId` and `promptId` tell the host which question is
    // answered.
    const { id, flowId, promptId } = item
    const answer = await run(() => shellApi().authLoginRespond({ flowId, promptId, value: value.trim() }))
    // After a null result the form stays with its text, so the same answer can be sent again.
    if (answer !== null) useSettingsStore.getState().removeFlowItem(id)
  }

  return (
    <form onSubmit={submit} className="flex items-end gap-2">
      <TextField
        label={item.message}
        placeholder={item.placeholder ?? flowTexts.placeholder}
        autoFocus
        autoComplete="off"
        spellCheck={false}
        value={value}
        onChange={({ target }) => setValue(target.value)}
        className="min-w-0 flex-1"
      />
      <Button type="submit" size="lg" disabled={busy || value.trim() === ''}>
        {flowTexts.submit}
      </Button>
    </form>
  )
}

/**
 * While the flow is pending the button cancels it, but only once `flowId` is known; before that it
 * is disabled. When nothing is pending, the same button reads Done and calls `exitFlow`. A line
 * without a tone gets the soft colour.
 */
export function SignInFlowView() {
  const { flowLines, flowItems, flowId, authFlowPending, cancelLogin, exitFlow } = useSettingsStore()
  return (
    <div className="flex flex-col gap-3">
      <div aria-live="polite" className="flex cursor-text flex-col gap-1 text-[13px] select-text">
        {flowLines.map(({ id, text, href, tone }) => (
          <p key={id} className={tone ? TONES[tone] : 'text-soft'}>
            {text}{' '}
            {href && (
              <a
                href={href}
                target="_blank"
                rel="noreferrer"
                className="text-ink underline underline-offset-4"
              >
                {flowTexts.openAgain}
                <ExternalLink size={12} aria-hidden className="inline" />
              </a>
            )}
          </p>
        ))}
      </div>
      {flowItems.map((item) => (
        <SignInPromptItem key={item.id} item={item} />
      ))}
      <div className="flex items-center gap-3 text-soft">
        <Button
          variant="outline"
          size="sm"
          className="text-ink"
          disabled={authFlowPending && flowId === null}
          onClick={authFlowPending ? cancelLogin : exitFlow}
        >
          {authFlowPending ? flowTexts.cancel : flowTexts.done}
        </Button>
        {authFlowPending && <Spinner size={16} />}
      </div>
    </div>
  )
}
