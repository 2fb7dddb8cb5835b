import { lookup } from 'node:dns/promises'
import { isIP } from 'node:net'

export type ResolveName = (name: string) => Promise<string[]>

interface HeldName {
  users: number
  addresses?: Promise<string[]>
}

/** The addresses of names, each of which stays as it is while a request to it is judged and sent. */
export class HeldAddresses {
  #resolve: ResolveName
  #held = new Map<string, HeldName>()

  constructor(resolve: ResolveName = systemAddresses) {
    this.#resolve = resolve
  }

  /** In any of the spellings of a host; none when it has no address. */
  async of(host: string): Promise<string[]> {
    const name = plainName(host)
    if (isIP(name)) return [name]
    const held = this.#held.get(name)
    if (!held) return this.#resolve(name).catch(() => [])
    held.addresses ??= this.#resolve(name).catch(() => [])
    return held.addresses
  }

  async during<Result>(host: string, work: () => Promise<Result>): Promise<Result> {
    const name = plainName(host)
    const held = this.#held.get(name) ?? { users: 0 }
    this.#held.set(name, held)
    held.users++
    try {
      return await work()
    } finally {
      if (--held.users === 0) this.#held.delete(name)
    }
  }
}

function plainName(host: string): string {
  return host.toLowerCase().replace(/^\[|\]$|\.$/g, '')
}

async function systemAddresses(name: string): Promise<string[]> {
  // Not every system's resolver knows what browsers promise of these names.
  if (name === 'localhost' || name.endsWith('.localhost')) return ['127.0.0.1', '::1']
  return (await lookup(name, { all: true })).map((entry) => entry.address)
}
