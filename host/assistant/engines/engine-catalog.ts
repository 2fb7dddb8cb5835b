/*
 * Maps each provider id to its engine and checks ids that come from outside against the keys of
 * that map.
 */
import { CodedError } from '../../core/coded-error.ts'
import { claude } from './claude/claude.ts'
import { codex } from './codex/codex.ts'
import type { Engine, ProviderId } from './engine.ts'

export const ENGINES: Readonly<Record<ProviderId, Engine>> = { openai: codex, anthropic: claude }

export const PROVIDER_IDS = Object.keys(ENGINES) as ProviderId[]

/**
 * Compares by strict equality with the listed ids, so a non-string or an inherited property name
 * is refused.
 */
export function parseProviderId(value: unknown): ProviderId {
  const provider = PROVIDER_IDS.find((id) => id === value)
  if (!provider) throw new CodedError('INVALID_INPUT', `Provider must be one of ${PROVIDER_IDS.join(', ')}`)
  return provider
}
