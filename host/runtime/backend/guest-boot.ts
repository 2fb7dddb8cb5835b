/*
 * Starts an app's guest from a plan and then hands the places it may write to over to the guest's
 * own user. The plan becomes mounts, a network policy and resource limits, which go either to a
 * restore of a changed system or to a fresh guest made from the image. Setting ownership is a
 * second step: it runs commands as root inside the sandbox that the first step returned, so that
 * guest must already be up. Nothing is kept here between calls.
 */
import { realpathSync } from 'node:fs'
import type { Mount, PortBinding, RunningSandbox, SandboxLibrary } from '../../../platform/sandbox/sandbox.ts'
import { ExecutionContractError } from '../contract/execution-contract.ts'
import type { FolderGrant } from '../folders/folder-grants.ts'
import { type GuestBind, type GuestLayout, type GuestVolume, guestBaseEnv } from '../policy/guest-layout.ts'
import { buildNetworkPolicy } from '../policy/network-policy.ts'
import { ownerLabels, sandboxNameOf } from '../sandbox/sandbox-identity.ts'

/**
 * The whole environment of root's commands. `find` starts `chown` by its bare name, so it needs
 * this path to find it.
 */
const ROOT_PATH = '/usr/sbin:/usr/bin:/sbin:/bin'
/**
 * Numeric, so that it holds even without an account entry in the guest. The scope killer in
 * guest-programs.ts switches to the same ids.
 */
const OWNER = '10001:10001'
const MAX_CONNECTIONS = 512
const DNS = { rebindProtection: true, queryTimeoutMs: 3000 }

export interface GuestPlan {
  instanceId: string
  imageReference: string
  layout: GuestLayout
  volumes: readonly GuestVolume[]
  sourcePath: string
  appSyncRuntimePath: string | null
  packageArchivesPath: string | null
  folderGrants: readonly FolderGrant[]
  /** Boots from this changed system in place of the image. */
  systemSnapshotPath: string | null
  cpus: number
  memoryMiB: number
  port: PortBinding
  stopTimeoutMs: number
}

function platformMount(path: string | null, bind: GuestBind): Mount[] {
  // Null means that the app doesn't use this mount; the empty list vanishes when spread.
  if (path === null) return []
  // Resolves links on the host now, and throws if the path is gone, before any guest is asked for.
  return [{ kind: 'bind', hostPath: realpathSync(path), ...bind, statVirtualization: 'off' }]
}

function mountsOf(plan: GuestPlan): Mount[] {
  const { layout, sourcePath, folderGrants, volumes } = plan
  // The quota is taken out because the workspace is a bind of a host folder; the other fields go
  // into its mount as they are.
  const { quotaMib: _, ...workspace } = layout.workspace
  return [
    { kind: 'bind', hostPath: sourcePath, ...workspace, statVirtualization: 'strict' },
    ...platformMount(plan.appSyncRuntimePath, layout.platform.appSync),
    ...platformMount(plan.packageArchivesPath, layout.platform.packages),
    ...folderGrants.map(
      ({ hostPath, guestPath, mode }): Mount => ({
        kind: 'bind',
        hostPath,
        guestPath,
        readonly: mode !== 'write',
        noexec: true,
        nosuid: true,
        nodev: true,
        statVirtualization: 'strict',
        hostPermissions: 'private',
      }),
    ),
    ...volumes.map((volume): Mount => {
      const { name, guestPath, nosuid, nodev } = volume
      const common = { kind: 'volume', volume: name, guestPath, nosuid, nodev } as const
      // A disk has a fixed size; any other kind gets a quota, and the same strict, private
      // treatment as a granted folder.
      return volume.kind === 'disk'
        ? { ...common, sizeMib: volume.sizeMib }
        : {
            ...common,
            quotaMib: volume.quotaMib,
            statVirtualization: 'strict',
            hostPermissions: 'private',
          }
    }),
    { kind: 'tmpfs', ...layout.tmp },
  ]
}

export async function startGuest({ Sandbox }: SandboxLibrary, plan: GuestPlan): Promise<RunningSandbox> {
  const { instanceId, layout, cpus, memoryMiB, port } = plan
  const network = { policy: buildNetworkPolicy(port.guestPort), maxConnections: MAX_CONNECTIONS }
  const common = {
    name: sandboxNameOf(instanceId),
    cpus,
    memoryMib: memoryMiB,
    user: 'quorlin',
    security: 'restricted' as const,
    mounts: mountsOf(plan),
    port,
  }
  // A restore gets neither image, labels, environment nor DNS settings: only what both ways of
  // starting have in common, plus the network and the snapshot.
  if (plan.systemSnapshotPath !== null) {
    return Sandbox.restore({
      ...common,
      network,
      snapshot: plan.systemSnapshotPath,
      allowMissingResources: true,
    })
  }
  // With `never`, an image that isn't cached makes this fail, which GuestMachine can answer with a
  // repair and another attempt. The maximums equal the starting values, so the guest has no room
  // to grow.
  return Sandbox.create({
    ...common,
    network: { ...network, dns: DNS },
    image: plan.imageReference,
    pullPolicy: 'never',
    maxCpus: cpus,
    maxMemoryMib: memoryMiB,
    workdir: layout.workspace.guestPath,
    shell: '/bin/bash',
    labels: ownerLabels(instanceId),
    env: { ...guestBaseEnv, ...layout.environment },
    replaceWithinMs: plan.stopTimeoutMs,
  })
}

/** Volumes and `/tmp` belong to the guest's own user, whatever the guest's root left behind. */
export async function initializeOwnership(
  sandbox: RunningSandbox,
  layout: GuestLayout,
  operationTimeoutMs: number,
): Promise<void> {
  // Resolves even when the program fails; whoever needs success has to look at the result, as
  // `required` does.
  const asRoot = (program: string, args: string[], timeoutMs = operationTimeoutMs) =>
    sandbox.execWith(program, { args, cwd: '/', user: 'root', env: { PATH: ROOT_PATH }, timeoutMs })
  // GuestMachine recognises the opening words of this message as a sign of a damaged image, so
  // change them in both places.
  const required = async (what: string, program: string, args: string[]) => {
    const { success, stderr } = await asRoot(program, args)
    if (!success) throw new ExecutionContractError(`Could not initialize ${what}: ${stderr.trim()}`)
  }
  const volumePaths = layout.volumes.map(({ guestPath }) => guestPath)
  // Touches only what root owns. `-h` changes a link itself and not what it points to, and `+`
  // passes many paths to one `chown`.
  const changeOwner = ['-uid', '0', '-exec', 'chown', '-h', OWNER, '{}', '+']
  const { guestPath: workspace } = layout.workspace
  // The workspace is walked whole, but within its own filesystem. Of the volumes, only the direct
  // children of the first are looked at, so the layout must have at least one volume, and their
  // order matters.
  const walks = [
    [workspace, '-xdev', ...changeOwner],
    [volumePaths[0]!, '-mindepth', '1', '-maxdepth', '1', ...changeOwner],
  ]
  // Leaves the walks well inside the deadline that the caller sets for all of this: a limit of
  // 20,000 ms gives them 5,000, and one of 60,000 gives them 10,000.
  const walkTimeoutMs = Math.min(10_000, operationTimeoutMs / 4)
  await Promise.all([
    // The longest first. A file that stays the root's is a nuisance to one command, not a reason to refuse the app.
    Promise.allSettled(walks.map((args) => asRoot('/usr/bin/find', args, walkTimeoutMs))),
    required('persistent volume ownership', '/bin/chown', [OWNER, ...volumePaths]),
    required('guest temporary storage', '/bin/chmod', ['1777', layout.tmp.guestPath]),
  ])
}
