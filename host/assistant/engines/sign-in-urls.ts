import type { ProviderId } from './engine-catalog.ts'

const SIGN_IN_HOSTS: Record<ProviderId, string[]> = {
  openai: ['auth.openai.com', 'auth0.openai.com'],
  anthropic: ['claude.com', 'claude.ai', 'platform.claude.com', 'console.anthropic.com'],
}

const SECRET_PARAMETER = /^(?:code|access_token|refresh_token|token)$/i
const MAX_UNFINISHED_LINE = 32_768

function isSignInUrl(provider: ProviderId, text: string): boolean {
  const url = URL.parse(text)
  if (!url || url.username || url.password || url.port) return false
  // Claude Code asks with `code=true` for a page that shows a code; that is no code itself.
  const carriesSecret = url.searchParams
    .entries()
    .some(([name, value]) => SECRET_PARAMETER.test(name) && !(name === 'code' && value === 'true'))
  return SIGN_IN_HOSTS[provider].includes(url.hostname) && !carriesSecret
}

/** Reads one output stream of a sign-in command piece by piece, and gives the sign-in pages of each whole line. */
export function createSignInUrlReader(provider: ProviderId): (text: string) => string[] {
  let unfinished = ''
  return (text) => {
    const lines = (unfinished + text).split(/[\r\n]/)
    unfinished = (lines.pop() ?? '').slice(-MAX_UNFINISHED_LINE)
    // A control character ends an address too: a terminal's colours and links begin with one.
    const candidates = lines.flatMap((line) => line.match(/https:\/\/[^\s<>"'\p{Cc}]+/gu) ?? [])
    return candidates.filter((candidate) => isSignInUrl(provider, candidate))
  }
}
