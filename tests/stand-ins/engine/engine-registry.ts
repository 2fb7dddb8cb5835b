import { createReadStream } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { LoopbackServer } from '../../support/loopback-server.ts'

/** An npm registry on loopback that serves engines' tarballs from files. */
export class EngineRegistry implements AsyncDisposable {
  /** While true, a download begins and never ends. */
  stalled = false
  downloads = 0
  readonly #server = new LoopbackServer(({ url }, response) =>
    this.#answer(decodeURIComponent(url!), response),
  )
  readonly #packages = new Map<string, { version: string; tarball: string }>()

  static async start(): Promise<EngineRegistry> {
    const registry = new EngineRegistry()
    await registry.#server.start()
    return registry
  }

  /** Makes npm ask this registry. */
  get variables() {
    return {
      npm_config_registry: this.#server.url,
      npm_config_update_notifier: 'false',
      // Else the npm that a killed installation leaves would begin its stalled download anew, and write again.
      npm_config_fetch_timeout: '0',
    }
  }

  /** Offers a tarball as `name@version`. */
  offer(spec: string, tarball: string): void {
    const at = spec.lastIndexOf('@')
    this.#packages.set(spec.slice(0, at), { version: spec.slice(at + 1), tarball })
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.#server.stop()
  }

  #answer(path: string, response: ServerResponse): void {
    const [name = '', file] = path.slice(1).split('/-/')
    const offered = this.#packages.get(name)
    if (!offered) {
      response.writeHead(404).end('{}')
    } else if (file) {
      this.downloads++
      if (this.stalled) response.flushHeaders()
      else createReadStream(offered.tarball).pipe(response)
    } else {
      const { version } = offered
      const dist = { tarball: `${this.variables.npm_config_registry}/${name}/-/package.tgz` }
      response.end(JSON.stringify({ name, versions: { [version]: { name, version, dist } } }))
    }
  }
}
