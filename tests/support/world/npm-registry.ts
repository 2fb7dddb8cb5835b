/*
 * Answers npm's requests inside the closed world from a list of packed packages held by one
 * object. The list starts with what the package cache holds and grows with `publish`. A request is
 * first compared with the tarball paths, then with the package names, for which a description of
 * all listed versions is put together on the spot. A package published between two requests is
 * therefore visible to the second.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdtempDisposableSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { writeTree } from '../write-tree.ts'
import type { GuestNetwork } from './guest-network.ts'
import { cachedPackages, type Manifest, type PackedPackage } from './package-cache.ts'
import { REGISTRY_NAME, WORLD_FOLDER } from './places.ts'

/** Offers the template's packages and those that a test names or makes up. Any other is not found, at once. */
export class NpmRegistry {
  readonly url: string
  /** The path of every request so far. */
  readonly requests: string[] = []
  /** While false, every request is answered with 503. */
  available = true
  readonly #packages: PackedPackage[]

  constructor(network: GuestNetwork, packages: string[]) {
    this.#packages = cachedPackages(packages)
    this.url = network.serve(REGISTRY_NAME, ({ url }, response) =>
      this.#answer(decodeURIComponent(url!), response),
    )
  }

  /** Adds a made-up package; the last version of a name is its `latest`. */
  publish(manifest: Manifest, files: Record<string, string> = {}): void {
    // The folder is gone when this method returns, so the tarball is kept in memory.
    using folder = mkdtempDisposableSync(join(WORLD_FOLDER, 'package-'))
    // The manifest comes last and replaces a `package.json` among the files, so the tarball agrees
    // with what the registry describes.
    writeTree(join(folder.path, 'package'), { ...files, 'package.json': JSON.stringify(manifest) })
    const tarball = execFileSync('tar', ['--create', '--gzip', '--directory', folder.path, 'package'])
    const integrity = `sha512-${createHash('sha512').update(tarball).digest('base64')}`
    this.#packages.push({ manifest, integrity, tarball: () => tarball })
  }

  #answer(path: string, response: ServerResponse): void {
    // Noted before the check below, so requests during an outage are listed as well.
    this.requests.push(path)
    if (!this.available) return void response.writeHead(503).end()
    const file = this.#packages.find(({ manifest }) => tarballPath(manifest) === path)
    if (file) return void response.end(file.tarball())
    const versions = this.#packages.filter(({ manifest }) => `/${manifest.name}` === path)
    response.writeHead(versions.length > 0 ? 200 : 404, { 'content-type': 'application/json' })
    response.end(JSON.stringify(versions.length > 0 ? this.#describe(versions) : { error: 'Not found' }))
  }

  #describe(versions: PackedPackage[]) {
    // Order decides, not the version number: publishing 1.0.0 and then 0.9.0 makes 0.9.0 the
    // latest.
    const latest = versions.at(-1)!.manifest
    const described = versions.map(({ manifest, integrity }) => [
      manifest.version,
      { ...manifest, dist: { integrity, tarball: this.url + tarballPath(manifest) } },
    ])
    return {
      name: latest.name,
      'dist-tags': { latest: latest.version },
      versions: Object.fromEntries(described),
    }
  }
}

function tarballPath({ name, version }: Manifest): string {
  return `/${name}/-/${name.split('/').at(-1)}-${version}.tgz`
}
