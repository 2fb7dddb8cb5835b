/*
 * Turns provider ids and states into the words that the screens show. `isProvider` narrows an
 * arbitrary id, so that it is looked up in `PROVIDERS` only if it has an entry; the functions that
 * take a `ProviderStatus` rely on its type for that.
 */
import type { ProviderStatus } from '../../host/core/records/assistant-records.ts'
import { keyTexts, providerTexts } from './texts.ts'

const PROVIDERS: Record<
  ProviderStatus['id'],
  Record<'name' | 'engine' | 'maker' | 'subscription', string>
> = {
  openai: { name: 'Codex', engine: 'Codex', maker: 'OpenAI', subscription: 'ChatGPT' },
  anthropic: { name: 'Claude', engine: 'Claude Code', maker: 'Anthropic', subscription: 'Claude' },
}

export const isProvider = (id: string): id is ProviderStatus['id'] => Object.hasOwn(PROVIDERS, id)

/**
 * A known provider keeps its fixed name, whatever `name` says. For others a blank `name` gives way
 * to the id: `local` with a name of two spaces yields `local`.
 */
export function providerDisplayName(id: string, name = ''): string {
  return isProvider(id) ? PROVIDERS[id].name : name.trim() || id
}

/**
 * The first state that applies wins, so a provider that is being updated shows that even when it
 * is also blocked or not installed.
 */
export function providerStatusText(provider: ProviderStatus): { text: string; tone?: 'ok' | 'err' } {
  const { updating, blockedReason, installed, configured, effectiveAuthType } = provider
  if (updating) return { text: updating }
  if (blockedReason) return { text: blockedReason, tone: 'err' }
  if (!installed) return { text: providerTexts.notInstalled }
  if (!configured) return { text: providerTexts.notConnected }
  return {
    text: effectiveAuthType === 'api_key' ? providerTexts.connectedByKey : providerTexts.connected,
    tone: 'ok',
  }
}

export function disconnectQuestion({ id, effectiveAuthType }: ProviderStatus): string {
  const { name, engine } = PROVIDERS[id]
  return effectiveAuthType === 'api_key' ? providerTexts.removeKey(name) : providerTexts.signOut(name, engine)
}

export function billingNote({ id }: ProviderStatus): string {
  return keyTexts.billing(PROVIDERS[id].maker, PROVIDERS[id].subscription)
}
