import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ConnectService } from '../../../tests/stand-ins/connect/connect-service.ts'
import { CodedError } from '../../core/coded-error.ts'
import { globalPaths } from '../../workspaces/paths.ts'
import { type WorkspaceEntry, WorkspaceRegistry } from '../../workspaces/registry/workspace-registry.ts'
import { decryptAesGcm, encryptAesGcm } from '../aes-gcm.ts'
import type { WorkspaceMeshAuthority } from '../authority/workspace-authority.ts'
import { ConnectClient } from '../connect/connect-client.ts'
import type { ConnectClientOptions } from '../connect/connect-enrollment.ts'
import { ConnectCredentialStore, type CredentialKeyring } from '../connect/credential-store.ts'
import { DesktopConnect } from '../desktop-connect.ts'
import { type DeviceIdentity, loadDeviceIdentity } from '../device-identity.ts'
import { MeshCrypto } from '../envelopes/mesh-crypto.ts'

/** Seals with a key of its own, as one account's keyring does. */
export function memoryKeyring(key: Uint8Array = randomBytes(32)): CredentialKeyring {
  return {
    available: async () => true,
    encryptString: async (text) => Buffer.from(JSON.stringify(encryptAesGcm(key, Buffer.from(text), ''))),
    async decryptString(sealed) {
      try {
        return decryptAesGcm(key, JSON.parse(Buffer.from(sealed).toString()), '').toString()
      } catch (cause) {
        throw new CodedError('SEALED_DATA', 'Sealed with another key', { cause })
      }
    },
  }
}

export type DeviceOptions = Omit<ConnectClientOptions, 'identity' | 'credentials'> & {
  keyring?: CredentialKeyring
}

/** One installation's membership services on a data root of its own. No timer runs, and a failure starts no back-off. */
export class Device {
  readonly root: string
  readonly identity: DeviceIdentity
  readonly deviceId: string
  readonly registry: WorkspaceRegistry
  connect: DesktopConnect
  readonly #options: DeviceOptions

  constructor(root: string, options: DeviceOptions) {
    const templateDir = join(root, 'empty-template')
    mkdirSync(templateDir, { recursive: true })
    this.root = root
    this.identity = loadDeviceIdentity({ secretPath: globalPaths(root).deviceIdentityPath })
    this.deviceId = this.identity.deviceId
    this.registry = new WorkspaceRegistry({ globalRoot: root, templateDir })
    this.#options = options
    this.connect = this.#build(options)
  }

  /** The app that this device made or joined. */
  get workspace(): WorkspaceEntry {
    const [record] = this.registry.list({ includeTrash: true })
    assert(record, 'This device has no app')
    return this.registry.get(record.localWorkspaceId)
  }

  authority(): WorkspaceMeshAuthority {
    return this.connect.localAuthority(this.workspace)
  }

  /** For the present key. */
  crypto(): MeshCrypto {
    return new MeshCrypto(this.authority())
  }

  /** Makes the app of an approved request, as the application does. */
  async completeJoin(requestId: string): Promise<WorkspaceEntry> {
    const answer = await this.connect.consumeJoinPackage(requestId)
    assert(!answer.pending, 'The request is not approved')
    const {
      workspace,
      ownerPublicKeyPem,
      membershipCertificate: certificate,
      ownerMembershipCertificate,
    } = answer
    const key = Buffer.from(workspace.key).toString('base64url')
    const members = [ownerMembershipCertificate, certificate]
    return this.registry.createJoined({
      workspaceId: workspace.workspaceId,
      authority: { epoch: workspace.epoch, key, ownerPublicKeyPem, certificate, members },
    })
  }

  /** As after a new start of the application, before `initialize`. */
  async restart(changes: Partial<DeviceOptions> = {}): Promise<DesktopConnect> {
    await this.connect.dispose()
    this.connect = this.#build({ ...this.#options, ...changes })
    return this.connect
  }

  #build({
    keyring = memoryKeyring(Buffer.from(this.deviceId, 'hex')),
    ...options
  }: DeviceOptions): DesktopConnect {
    const { identity, registry } = this
    const credentials = new ConnectCredentialStore({ file: globalPaths(this.root).connectPath, keyring })
    const client = new ConnectClient({
      random: () => 0,
      requestTimeoutMs: 120_000,
      ...options,
      identity,
      credentials,
    })
    return new DesktopConnect({ client, identity, registry, removalIntervalMs: 0, now: options.now })
  }
}

/** A Connect service in this process and the devices of one shared app, all on the service's clock. */
export class SharingDevices {
  readonly service: ConnectService
  readonly owner: Device
  readonly members: Device[] = []
  readonly #folder = mkdtempSync(join(tmpdir(), 'quorlin-sharing-'))
  readonly #devices: Device[] = []

  private constructor(service: ConnectService) {
    this.service = service
    this.owner = this.addDevice()
  }

  /** Everyone has joined, is prepared against Connect and holds everyone's certificate. */
  static async start({
    members = 0,
    now,
  }: {
    members?: number
    now?: () => number
  } = {}): Promise<SharingDevices> {
    const devices = new SharingDevices(await ConnectService.start({ now }))
    const { owner } = devices
    await owner.connect.prepareWorkspace(await owner.registry.create({ name: 'Plants' }))
    for (let count = 0; count < members; count++) await devices.addMember()
    // Between running devices the Mesh announces new members.
    for (const member of devices.members) {
      for (const certificate of owner.authority().members.values()) member.authority().addMember(certificate)
    }
    return devices
  }

  member(index: number): Device {
    const member = this.members[index]
    assert(member, `There is no member ${index}`)
    return member
  }

  /** A device that has no app and has not met Connect yet. */
  addDevice(options: Partial<DeviceOptions> = {}): Device {
    const { url: baseUrl, now } = this.service
    const device = new Device(join(this.#folder, `device-${this.#devices.length}`), {
      baseUrl,
      now,
      ...options,
    })
    this.#devices.push(device)
    return device
  }

  /** Redeems a fresh code on the device, and returns the id of its pending request. */
  async requestJoin(device: Device): Promise<string> {
    const { code = '' } = await this.owner.connect.createInvite(this.owner.workspace)
    const { requestId, error } = await device.connect.redeemCode(code)
    assert(requestId, error)
    return requestId
  }

  async approve(requestId: string): Promise<void> {
    const { connect, workspace } = this.owner
    await connect.commitJoinApproval(workspace, await connect.prepareJoinApproval(workspace, requestId))
  }

  /** The new member knows the owner alone, and only the owner knows it. */
  async addMember(device = this.addDevice()): Promise<Device> {
    const requestId = await this.requestJoin(device)
    await this.approve(requestId)
    await device.connect.prepareWorkspace(await device.completeJoin(requestId))
    this.members.push(device)
    return device
  }

  async dispose(): Promise<void> {
    await Promise.all(this.#devices.map((device) => device.connect.dispose()))
    await this.service.close()
    rmSync(this.#folder, { recursive: true, force: true })
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.dispose()
  }
}
