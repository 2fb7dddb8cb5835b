import { createReadStream } from 'node:fs'
import type { RequestListener } from 'node:http'
import { basename, join } from 'node:path'
import { pipeline } from 'node:stream/promises'

/** The maker's download server: the files of one folder, as any web server would serve them. */
export class UpdateFeed {
  /** The names that were asked for, in order. */
  readonly requests: string[] = []
  /** Each answers the next request for its name in the file's place. */
  readonly faults = new Map<string, RequestListener>()
  readonly folder: string

  constructor(folder: string) {
    this.folder = folder
  }

  readonly listener: RequestListener = (request, response) => {
    const name = basename(decodeURIComponent(request.url ?? ''))
    this.requests.push(name)
    const fault = this.faults.get(name)
    this.faults.delete(name)
    if (fault) return fault(request, response)
    const file = createReadStream(join(this.folder, name))
    file.once('error', () => response.headersSent || response.writeHead(404).end())
    // A client may leave in the middle of a download.
    file.once('open', () => pipeline(file, response).catch(() => {}))
  }
}
