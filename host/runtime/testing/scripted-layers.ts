/*
 * Keeps a guest's packages and snapshots in memory behind the `PackageBackend` interface, so that
 * no real guest runs. Work given to `withMaintenance` receives a lease, and the calls of that
 * lease change `installed`, `stored` and `activePath`. A test sets and reads those same fields
 * directly to arrange a state and to check the outcome.
 */
import { basename } from 'node:path'
import type { MaintenanceLease } from '../disks/maintenance-lease.ts'
import type { PackageBackend } from '../packages/system-package-service.ts'

/** A guest whose system is a list of `name=version`, with snapshots of that list. */
export class ScriptedLayers {
  installed: string[] = []
  activePath: string | null = null
  readonly stored = new Map<string, string[]>()
  readonly damaged = new Set<string>()
  /** What `apt-get install` does with the packages that it is given. */
  install = (packages: string[]) => packages
  busyWith: string | null = null

  /** A new process: the snapshots are there, and the guest boots from the image. */
  restart(): void {
    this.installed = []
    this.activePath = null
  }

  get backend(): PackageBackend {
    const layers = this
    return {
      startCommand: () => {
        throw new Error('No command runs here')
      },
      withMaintenance: async (_operation, work) => {
        // Thrown before `work` is called, so a busy runtime leaves the packages and snapshots as
        // they were.
        if (this.busyWith) throw new Error(`Secure runtime is busy with ${this.busyWith}`)
        return work(this.#lease() as MaintenanceLease)
      },
      systemSnapshots: {
        get activePath() {
          return layers.activePath
        },
        find: (path) => (this.stored.has(basename(path)) ? basename(path) : null),
        removeAllBut: async (kept) => {
          for (const path of this.stored.keys())
            if (path !== kept && path !== this.activePath) this.stored.delete(path)
        },
      },
    }
  }

  #lease(): Partial<MaintenanceLease> {
    const activate = async (path: string) => {
      // The check comes before both assignments, so a damaged snapshot leaves the running system
      // unchanged.
      if (this.damaged.has(path)) throw new Error('System snapshot integrity failed: mismatch')
      this.installed = this.stored.get(path)!
      this.activePath = path
      return { path, digest: path }
    }
    return {
      activate,
      rollbackTo: activate,
      verify: async (check) => check(),
      snapshot: async (name, { role = '' } = {}) => {
        // The snapshot shares the array with `installed`. It stays as it was because an install
        // assigns a new array, so a scripted `install` must not change the current one in place.
        this.stored.set(name, this.installed)
        return { path: name, digest: name, imageRef: '', imageManifestDigest: '', sizeBytes: 0, role }
      },
      rootExec: async ([, verb, ...rest]) => {
        // Only words with `=` count as packages: from `['apt-get', 'install', '-y', 'curl=8']` the
        // scripted `install` gets `['curl=8']`.
        if (verb === 'install') this.installed = this.install(rest.filter((word) => word.includes('=')))
        return { status: 'succeeded', exitCode: 0, stdout: this.installed.join('\n'), stderr: '' }
      },
    }
  }
}
