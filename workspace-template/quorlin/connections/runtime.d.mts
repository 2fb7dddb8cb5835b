/** For the backend. Quorlin adds the key or sign-in outside the app; at most 16 calls run at a time. */

export const connections: {
  /** Every connection of quorlin.json. Only a `connected` one can be called. */
  status(): Promise<ConnectionStatus[]>
  /**
   * Calls a custom connection. A path goes to its alphabetically first origin; a whole URL may name any of them.
   * Bodies hold up to 4 MiB, and a redirect comes back as it is. A call fails when the service is silent for 15 seconds,
   * and after a minute in all: have a slow one, such as a language model, stream its answer.
   */
  fetch(slot: string, url: string | URL | Request, init?: RequestInit): Promise<Response>
  /** Calls Google Drive. A connection sees only the files that it has created itself, of up to 5 MiB. */
  invoke<O extends keyof DriveOperations>(
    slot: string,
    operation: O,
    input?: DriveOperations[O]['input'],
  ): Promise<DriveOperations[O]['result']>
}

export interface ConnectionStatus {
  slot: string
  label: string
  state: 'connected' | 'needs_review' | 'not_connected' | 'needs_grant' | 'needs_reauth'
  connection: { label: string | null; email: string | null; scopes: string[] } | null
}

export interface DriveFile {
  id: string
  name: string
  mimeType: string
  /** Bytes, as a decimal number. */
  size?: string | null
  modifiedTime: string | null
}

/** Text goes in `content`, other bytes in `contentBase64`. */
type DriveContent = { mimeType?: string; content?: string; contentBase64?: string }

export interface DriveOperations {
  /** The last changed file comes first. Up to 100 files a page (default 50), and 10 pages (default 1). */
  'files.list': {
    input: { pageSize?: number; maxPages?: number }
    result: { files: (DriveFile & { createdTime: string })[]; nextPageAvailable: boolean }
  }
  'files.create': { input: { name: string } & DriveContent; result: DriveFile }
  /** Without `includeContent: false` the bytes come too, and `content` when they are text. */
  'files.get': {
    input: { fileId: string; includeContent?: boolean }
    result: DriveFile & { contentBase64?: string; contentType?: string; content?: string }
  }
  'files.update': { input: { fileId: string; name?: string } & DriveContent; result: DriveFile }
}

/** A call that was refused or failed. Its message says what to do. An HTTP error status from `fetch` is none. */
export class ConnectionError extends Error {
  /** Such as `MISSING_BINDING` (not connected yet), `REAUTH_REQUIRED`, `RATE_LIMITED` or `BUSY`. */
  code: string
  /** Google Drive's `Retry-After` header. */
  retryAfter: string | null
  requiredScopes: string[] | null
}

export const connectionBridge: {
  /** Takes Node's request and response. True when the request was Quorlin's, and is answered. */
  handle(request: unknown, response: unknown, next?: () => void): boolean
}
