/*
 * Asks for the API key of one provider and saves it through the settings store. The typed key
 * lives in that store, where saveApiKey finds it without arguments; only the saving flag is local.
 */
import { type SubmitEvent, useEffect, useState } from 'react'
import type { ProviderStatus } from '../../host/core/records/assistant-records.ts'
import { Button } from '../controls/button.tsx'
import { Spinner } from '../controls/spinner.tsx'
import { TextField } from '../controls/text-field.tsx'
import { useSettingsStore } from '../settings/settings-store.ts'
import { billingNote, providerDisplayName } from './provider-wording.ts'
import { keyTexts } from './texts.ts'

export function ApiKeyForm({ provider, onClose }: { provider: ProviderStatus; onClose(): void }) {
  const keyValue = useSettingsStore((settings) => settings.keyValue)
  const { setForm, saveApiKey } = useSettingsStore.getState()
  const [saving, setSaving] = useState(false)

  useEffect(() => {
    // Provider and empty key are set together, so text typed for one provider is not carried over
    // to the next.
    setForm({ keyProvider: provider.id, keyValue: '' })
    // However the form closes, the key does not stay in the page.
    return () => setForm({ keyValue: '' })
  }, [provider.id, setForm])

  async function save(event: SubmitEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    setSaving(true)
    // A falsy answer leaves the form open, and the next line makes the field editable again for
    // another try.
    if (await saveApiKey()) onClose()
    setSaving(false)
  }

  return (
    <form onSubmit={save} className="flex flex-col gap-3">
      <p className="text-[13px] text-soft">{billingNote(provider)}</p>
      <TextField
        type="password"
        label={keyTexts.field(providerDisplayName(provider.id))}
        placeholder={keyTexts.placeholder}
        autoFocus
        autoComplete="new-password"
        readOnly={saving}
        value={keyValue}
        onChange={({ target }) => setForm({ keyValue: target.value })}
      />
      <div className="flex justify-end gap-2">
        <Button variant="ghost" size="sm" disabled={saving} onClick={onClose}>
          {keyTexts.cancel}
        </Button>
        <Button type="submit" size="sm" disabled={saving || keyValue.trim() === ''}>
          {saving && <Spinner size={14} />}
          {keyTexts.save}
        </Button>
      </div>
    </form>
  )
}
