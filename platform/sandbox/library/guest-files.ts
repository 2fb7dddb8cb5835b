/*
 * Reads the guest's files by putting questions to an agent. `ask` gives each question a channel of
 * its own and takes the first frame on it as the answer, either JSON or raw bytes. Listing and
 * describing take one question, while reading a file opens it, asks for piece after piece and
 * closes it again.
 */
import type { GuestEntry, GuestFileKind, GuestFileStream, GuestFiles, GuestStat } from '../sandbox.ts'
import type { AgentSocket } from './guest-link.ts'
import { notRunning, SandboxError } from './sandbox-error.ts'

interface Description {
  name: string
  kind: GuestFileKind
  size: number
  mode: number
  /**
   * In seconds; `Date` wants milliseconds, hence the factor of 1000 below.
   */
  modified: number
  readonly: boolean
}

interface Answer {
  channel: number
  json: Record<string, unknown>
  data: Buffer
}

function ask(agent: AgentSocket, question: object): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const channel = agent.open({
      frame: (kind, data) => {
        agent.close(channel)
        // Only an `A` frame carries JSON. Other kinds are file content, which must not be parsed.
        const json = kind === 'A' ? JSON.parse(data.toString()) : {}
        if (json.error === undefined) resolve({ channel, json, data })
        else reject(new SandboxError(String(json.error), 'sandboxFsOps'))
      },
      lost: () => reject(notRunning()),
    })
    agent.send(channel, 'R', Buffer.from(JSON.stringify(question)))
  })
}

export function guestFiles(agent: AgentSocket): GuestFiles {
  return {
    async list(path): Promise<GuestEntry[]> {
      const { json } = await ask(agent, { do: 'list', path })
      // Avoids a double slash: `etc` in `/` becomes `/etc`, and `a` in `/home` becomes `/home/a`.
      const folder = path.endsWith('/') ? path : `${path}/`
      return (json.entries as Description[]).map(({ name, kind, size, mode, modified }) => ({
        path: `${folder}${name}`,
        kind,
        size,
        mode,
        modified: new Date(modified * 1000),
      }))
    },

    async stat(path): Promise<GuestStat> {
      const { json } = await ask(agent, { do: 'stat', path })
      const { kind, size, mode, modified, readonly } = json as unknown as Description
      return { kind, size, mode, readonly, modified: new Date(modified * 1000), created: null }
    },

    async exists(path): Promise<boolean> {
      const { json } = await ask(agent, { do: 'exists', path })
      return json.exists === true
    },

    async read(path): Promise<Uint8Array> {
      const pieces: Uint8Array[] = []
      for await (const piece of await openFile(agent, path)) pieces.push(piece)
      return Buffer.concat(pieces)
    },

    readStream: (path) => openFile(agent, path),
  }
}

async function openFile(agent: AgentSocket, path: string): Promise<GuestFileStream> {
  // The number of the channel that opened the file names it in later questions, though the channel
  // itself is closed by then.
  const { channel: file } = await ask(agent, { do: 'open', path })
  let open = true
  const close = async () => {
    if (!open) return
    // Set before waiting, so that a second call doesn't close the file again.
    open = false
    await ask(agent, { do: 'close', file })
  }
  return {
    close,
    async *[Symbol.asyncIterator]() {
      try {
        while (open) {
          const { data } = await ask(agent, { do: 'read', file })
          // An empty piece marks the end of the file.
          if (data.length === 0) return
          yield data
        }
      } finally {
        // Also runs when the reader leaves the loop early. A stream that was never iterated must
        // be closed by its owner.
        await close()
      }
    },
  }
}
