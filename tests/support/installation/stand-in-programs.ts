import { once } from 'node:events'
import { createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { TestSurroundings } from '../../../platform/desktop/testing/test-surroundings.ts'

export interface ProgramAnswer {
  status?: number
  output?: string
}

/** `ended` aborts when the program is killed before it has answered. */
export type StandInProgram = (
  words: string[],
  ended: AbortSignal,
) => ProgramAnswer | undefined | Promise<ProgramAnswer | undefined>

/** Programs on an installation's search path whose every call is answered by a function of the test. */
export class StandInPrograms implements Disposable {
  readonly #surroundings: TestSurroundings
  readonly #programs = new Map<string, StandInProgram>()
  readonly #server: Server

  constructor(surroundings: TestSurroundings) {
    this.#surroundings = surroundings
    this.#server = createServer(async (socket) => {
      const ended = new AbortController()
      socket.unref().on('close', () => ended.abort())
      const lines = createInterface(socket).on('error', () => {
        // A killed caller breaks the socket, which `close` tells too.
      })
      const [name, ...words] = await once(lines, 'line').then(
        ([line]) => JSON.parse(line),
        () => [],
      )
      socket.end(JSON.stringify((await this.#programs.get(name)?.(words, ended.signal)) ?? {}))
    })
    this.#server.listen(surroundings.path('programs.socket')).unref()
  }

  set(name: string, program: StandInProgram): void {
    this.#programs.set(name, program)
    const command = [
      process.execPath,
      join(import.meta.dirname, 'ask-the-test.mjs'),
      this.#server.address(),
      name,
    ]
    this.#surroundings.tool(name, `exec ${command.map((word) => `'${word}'`).join(' ')} "$@"`)
  }

  [Symbol.dispose](): void {
    this.#server.close()
  }
}
