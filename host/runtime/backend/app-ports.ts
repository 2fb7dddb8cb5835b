import { randomInt } from 'node:crypto'
import { z } from 'zod'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { readJsonFile, setAsideCorruptFile, writeJsonAtomic } from '../../core/files/json-file.ts'
import { isLoopbackPortFree } from './loopback-port.ts'

/** Above the ports that browsers refuse, and below those that systems hand out for outgoing connections. */
const FIRST_PORT = 20_000
const LAST_PORT = 32_767
const MAX_DRAWS = 1000

const fileSchema = z.object({
  version: z.literal(1),
  /** By local workspace id: the app's own port, then those that it took while that one was in use. */
  apps: z.record(z.string(), z.array(z.int().min(1).max(65_535))),
})

/**
 * The host port of each app. The port is part of the app's origin, under which the browser keeps its `localStorage`
 * and IndexedDB. So an app keeps its port, and no port ever passes to another app, not even after a deletion.
 */
export class AppPorts {
  readonly #path: string
  readonly #draw: () => number

  constructor(path: string, draw = () => randomInt(FIRST_PORT, LAST_PORT + 1)) {
    this.#path = path
    this.#draw = draw
  }

  /** Every port that the app has ever had. */
  of(appId: string): number[] {
    return this.#read()[appId] ?? []
  }

  /** A port of this app that was free a moment ago. `refused` are those that this boot has failed to bind. */
  async allocate(appId: string, refused: readonly number[] = []): Promise<number> {
    for (const port of this.of(appId)) {
      if (!refused.includes(port) && (await isLoopbackPortFree(port))) return port
    }
    for (let draws = 0; draws < MAX_DRAWS; draws++) {
      const port = this.#draw()
      if ((await isLoopbackPortFree(port)) && this.#claim(appId, port)) return port
    }
    throw new CodedError('PORT_UNAVAILABLE', 'Could not allocate a loopback port')
  }

  #claim(appId: string, port: number): boolean {
    const apps = this.#read()
    if (Object.values(apps).some((ports) => ports.includes(port))) return false
    writeJsonAtomic(this.#path, { version: 1, apps: { ...apps, [appId]: [...(apps[appId] ?? []), port] } })
    return true
  }

  #read(): Record<string, number[]> {
    try {
      return readJsonFile(this.#path, fileSchema)?.apps ?? {}
    } catch (error) {
      if (!hasErrorCode(error, 'INVALID_FILE')) throw error
      // The apps lose what they kept in the browser, but they start.
      setAsideCorruptFile(this.#path)
      return {}
    }
  }
}
