/*
 * Lists the model providers with their state and lets each be installed, connected or
 * disconnected. Provider status and sign-in progress come from the settings store, shared by all
 * rows, while the section itself remembers which row has its key form open. Below its header a row
 * shows either the sign-in flow or the key form, never both.
 */
import { useEffect, useState } from 'react'
import type { ProviderStatus } from '../../host/core/records/assistant-records.ts'
import { createAsyncAction } from '../bridge/async-action.ts'
import { shellApi } from '../bridge/bridge.ts'
import { Button } from '../controls/button.tsx'
import { classes } from '../controls/classes.ts'
import { DoingLine } from '../controls/doing-line.tsx'
import { Spinner } from '../controls/spinner.tsx'
import { StatusDot } from '../controls/status-dot.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import { useSettingsStore } from '../settings/settings-store.ts'
import { ApiKeyForm } from './api-key-form.tsx'
import { ProviderIcon } from './provider-icon.tsx'
import { disconnectQuestion, providerDisplayName, providerStatusText } from './provider-wording.ts'
import { SignInFlowView } from './sign-in-flow-view.tsx'
import { providerTexts } from './texts.ts'

interface ProviderRowProps {
  provider: ProviderStatus
  /**
   * True as soon as one provider in the list is updating, which locks the buttons of the other
   * rows too.
   */
  anyUpdating: boolean
  keyFormOpen: boolean
  /**
   * A close counts only if this row's form is still the open one. Say a save is running in row A
   * when row B's form is opened: A's late close finds B shown and leaves it open.
   */
  setKeyFormOpen(open: boolean): void
}

function ProviderRow({ provider, anyUpdating, keyFormOpen, setKeyFormOpen }: ProviderRowProps) {
  const { id, installed, configured, version, updating } = provider
  const { authFlowMode, authFlowPending, authProvider, startLogin, setProviderStatus } = useSettingsStore()
  // This busy flag covers only the row's own disconnect call, unlike the sign-in state, which is
  // shared.
  const { busy, run } = useOwnStore(createAsyncAction)
  const name = providerDisplayName(id, provider.name)
  const { text, tone } = providerStatusText(provider)
  const disabled = busy || authFlowPending || anyUpdating
  // The store knows a single sign-in flow, so it appears only in the row whose id it names.
  const showsFlow = authFlowMode && authProvider === id
  // Missing installation is tested first, so a provider that is configured but not installed
  // offers install. The value also picks the button text, and startLogin receives it when it is
  // install or connect.
  const action = !installed ? 'install' : configured ? 'disconnect' : 'connect'

  async function act() {
    if (action !== 'disconnect') {
      // The flow merely takes the place of the key form, so a form left open would come back when
      // the flow ends.
      if (keyFormOpen) setKeyFormOpen(false)
      await startLogin(id, action)
    } else if (confirm(disconnectQuestion(provider))) {
      const answer = await run(() => shellApi().authClear({ provider: id }))
      // Without an answer the stored status stays, and the row goes on showing the provider as
      // connected.
      if (answer) setProviderStatus(answer.status)
    }
  }

  return (
    <section aria-label={name} className="rounded-xl border border-line">
      <div className="flex items-start gap-3.5 p-4">
        <span className="grid size-10 shrink-0 place-items-center rounded-lg bg-canvas">
          <ProviderIcon provider={id} />
        </span>
        <div className="min-w-0 flex-1">
          <p className="flex items-baseline gap-2 font-medium">
            {name}
            {version && <span className="font-mono text-xs font-normal text-soft">v{version}</span>}
          </p>
          <p className={classes('flex gap-2 text-[13px]', tone === 'err' ? 'text-danger' : 'text-soft')}>
            <span className="flex h-5 items-center">
              <StatusDot tone={tone ?? 'default'} />
            </span>
            {text}
          </p>
          {action === 'connect' && !keyFormOpen && !showsFlow && (
            <button
              type="button"
              disabled={disabled}
              onClick={() => setKeyFormOpen(true)}
              className="mt-1.5 rounded-sm text-left text-[13px] underline underline-offset-4 disabled:opacity-45"
            >
              {providerTexts.useKey}
            </button>
          )}
        </div>
        <div className="flex h-10 items-center">
          {updating ? (
            <Spinner />
          ) : (
            <Button
              variant={action === 'disconnect' ? 'outline' : 'default'}
              disabled={disabled}
              onClick={act}
            >
              {providerTexts[action]}
            </Button>
          )}
        </div>
      </div>
      {(showsFlow || keyFormOpen) && (
        <div className="border-t border-line p-4">
          {showsFlow ? (
            <SignInFlowView />
          ) : (
            <ApiKeyForm provider={provider} onClose={() => setKeyFormOpen(false)} />
          )}
        </div>
      )}
    </section>
  )
}

export function ModelProvidersSection() {
  // Undefined until the status has been loaded, which shows the loading line. An empty list is not
  // undefined, so it shows neither that line nor a row.
  const providers = useSettingsStore((settings) => settings.providerStatus?.providers)
  // The store holds one key, so one form is open at a time.
  const [keyFormFor, setKeyFormFor] = useState<string | null>(null)
  // Asks for the status again on each mount, so the section does not rely on the load made at
  // start-up.
  useEffect(() => void useSettingsStore.getState().loadModelProviders(), [])
  return (
    <div className="flex flex-col gap-3">
      {!providers && <DoingLine text={providerTexts.loading} className="rounded-xl border border-line p-4" />}
      {providers?.map((provider) => (
        <ProviderRow
          key={provider.id}
          provider={provider}
          anyUpdating={providers.some(({ updating }) => updating)}
          keyFormOpen={keyFormFor === provider.id}
          setKeyFormOpen={(open) =>
            setKeyFormFor(open ? provider.id : (shown) => (shown === provider.id ? null : shown))
          }
        />
      ))}
    </div>
  )
}
