const SECRET_PARAMETER = /^(?:code|access_token|refresh_token|token)$/i
const MAX_UNFINISHED_LINE = 32_768

function isSignInUrl(hosts: readonly string[], text: string): boolean {
  const url = URL.parse(text)
  if (!url || url.username || url.password || url.port) return false
  // Claude Code asks with `code=true` for a page that shows a code; that is no code itself.
  const carriesSecret = url.searchParams
    .entries()
    .some(([name, value]) => SECRET_PARAMETER.test(name) && !(name === 'code' && value === 'true'))
  return hosts.includes(url.hostname) && !carriesSecret
}

/** Reads one output stream of a sign-in command piece by piece, and gives the sign-in pages of each whole line. */
export function createSignInUrlReader(hosts: readonly string[]): (text: string) => string[] {
  let unfinished = ''
  return (text) => {
    const lines = (unfinished + text).split(/[\r\n]/)
    unfinished = (lines.pop() ?? '').slice(-MAX_UNFINISHED_LINE)
    // A control character ends an address too: a terminal's colours and links begin with one.
    const candidates = lines.flatMap((line) => line.match(/https:\/\/[^\s<>"'\p{Cc}]+/gu) ?? [])
    return candidates.filter((candidate) => isSignInUrl(hosts, candidate))
  }
}
