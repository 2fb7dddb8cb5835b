import { after } from 'node:test'
import { Installation, type InstallationOptions } from './installation/installation.ts'
import { InstallationSlots } from './installation/installation-slots.ts'
import { isInsideWorld, runThisFileInside } from './world/entrance.ts'
import { GuestNetwork } from './world/guest-network.ts'
import { NameServer } from './world/name-server.ts'
import { NpmRegistry } from './world/npm-registry.ts'
import { PublicNetwork } from './world/public-network.ts'

export type { Installation }

export interface ClosedWorldOptions {
  /** The most installations that this file has at the same time. */
  installations?: number
  /** Packages (`name@version`) that the registry offers beside the template's. List their dependencies too. */
  packages?: string[]
}

export interface ClosedWorld {
  /** A service with a public name and address, over HTTPS. This process and every installation trust it. */
  serve: PublicNetwork['serve']
  /** A key and a certificate for a server that the test starts itself; the name leads to `PUBLIC_ADDRESS`. */
  certify: PublicNetwork['certify']
  /** A service that guests can reach too, over plain HTTP. */
  serveToGuests: GuestNetwork['serve']
  /** Where every guest gets its packages. */
  registry: NpmRegistry
  /** Quorlin on a computer of its own, not started yet. */
  install(options?: InstallationOptions): Promise<Installation>
}

/**
 * Moves the calling test file into namespaces with no way out to a real network, a private `/tmp`, an empty home and few
 * of the environment's own variables. Call it first: the file starts over in there, and out here the call never returns.
 * Every process in the world ends with the file.
 */
export async function enterClosedWorld({
  installations = 1,
  packages = [],
}: ClosedWorldOptions = {}): Promise<ClosedWorld> {
  if (!isInsideWorld()) return runThisFileInside(packages)

  const names = await NameServer.open()
  const [publicNetwork, guestNetwork] = await Promise.all([
    PublicNetwork.open(names),
    GuestNetwork.open(names),
  ])
  const registry = new NpmRegistry(guestNetwork, packages)
  const slots = new InstallationSlots(installations)
  const installed: Installation[] = []
  if (/\.test\.m?ts$/.test(process.argv[1]!)) {
    after(() => Promise.all(installed.map((installation) => installation.dispose())))
  }
  return {
    serve: (name, listener) => publicNetwork.serve(name, listener),
    certify: (name) => publicNetwork.certify(name),
    serveToGuests: (name, listener) => guestNetwork.serve(name, listener),
    registry,
    async install(options) {
      const installation = await Installation.create(await slots.take(), options)
      installed.push(installation)
      return installation
    },
  }
}
