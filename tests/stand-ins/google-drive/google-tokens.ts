import { randomBytes } from 'node:crypto'

export const DRIVE_SCOPE = 'https://www.googleapis.com/auth/drive.file'

export interface Consent {
  user: string
  scopes: string[]
}

const newToken = (prefix: string) => prefix + randomBytes(24).toString('base64url')

/** The tokens that Google has issued. The broker asks for them, and Drive checks them. */
export class GoogleTokens {
  readonly access = new Map<string, Consent>()
  readonly refresh = new Map<string, Consent>()

  /** As at Google, only a person's first consent brings a refresh token. */
  issue(consent: Consent): { accessToken: string; refreshToken?: string } {
    const accessToken = newToken('ya29.')
    this.access.set(accessToken, consent)
    if (this.refresh.values().some(({ user }) => user === consent.user)) return { accessToken }
    const refreshToken = newToken('1//')
    this.refresh.set(refreshToken, consent)
    return { accessToken, refreshToken }
  }

  /** Either token ends the person's whole consent. */
  revoke(token: string): boolean {
    const user = (this.refresh.get(token) ?? this.access.get(token))?.user
    for (const tokens of [this.access, this.refresh]) {
      for (const [issued, consent] of tokens) if (consent.user === user) tokens.delete(issued)
    }
    return user !== undefined
  }
}
