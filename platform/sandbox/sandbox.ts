/** What the host gets when it loads the library. */
export interface SandboxLibrary {
  Sandbox: Sandboxes
  Volume: Volumes
  Snapshot: Snapshots
  Image: Images
  /** The file that every guest starts from; set before the first boot. */
  setRuntimeLibkrunfwPath(path: string): void
  setDefaultBackend(backend: 'local'): void
}

/** Every failure that callers tell apart carries one of these as its `code`. */
export type SandboxErrorCode =
  'sandboxNotFound' | 'sandboxNotRunning' | 'volumeNotFound' | 'execTimeout' | 'image' | 'sandboxFsOps'

export type Labels = Record<string, string>

export type SandboxState = 'starting' | 'running' | 'draining' | 'paused' | 'stopped' | 'crashed'

export interface Sandboxes {
  /** One page of the sandboxes that carry all the labels; ask again with `cursor` until it is null. */
  list(query?: { labels?: Labels; cursor?: string }): Promise<SandboxPage>
  get(name: string): Promise<SandboxRecord>
  create(options: CreateSandbox): Promise<RunningSandbox>
  restore(options: RestoreSandbox): Promise<RunningSandbox>
}

export interface SandboxPage {
  sandboxes: SandboxRecord[]
  cursor: string | null
}

/** A sandbox as the library's home knows it, started by this process or by an earlier one. */
export interface SandboxRecord {
  readonly name: string
  readonly state: SandboxState
  readonly labels: Labels
  /** Brings `state` up to date in this same object. */
  refresh(): Promise<void>
  /** Resolves when no guest process is left, `/state` is flushed and the host port is free. */
  stopWithTimeout(timeoutMs: number): Promise<void>
  killWithTimeout(timeoutMs: number): Promise<void>
  waitUntilStopped(): Promise<void>
  remove(): Promise<void>
}

interface SandboxResources {
  name: string
  cpus: number
  memoryMib: number
  user: string
  security: 'restricted'
  network: NetworkOptions
  mounts: Mount[]
  port: PortBinding
}

export interface CreateSandbox extends SandboxResources {
  image: string
  pullPolicy: 'never'
  maxCpus: number
  maxMemoryMib: number
  workdir: string
  shell: string
  labels: Labels
  env: Record<string, string>
  /** An existing sandbox of this name is stopped within this time and replaced. */
  replaceWithinMs: number
}

/** Labels, environment and working directory come from the snapshot. */
export interface RestoreSandbox extends SandboxResources {
  snapshot: string
  /** Mounts and ports that the snapshot doesn't know are taken from these options. */
  allowMissingResources: boolean
}

export interface PortBinding {
  hostAddress: string
  hostPort: number
  guestPort: number
}

export interface NetworkOptions {
  policy: NetworkPolicy
  dns?: { rebindProtection: boolean; queryTimeoutMs: number }
  maxConnections: number
}

export interface NetworkPolicy {
  readonly defaultEgress: NetworkAction
  readonly defaultIngress: NetworkAction
  /** The first rule that matches decides. */
  readonly rules: readonly NetworkRule[]
}

export type NetworkAction = 'allow' | 'deny'

export interface NetworkRule {
  readonly direction: 'egress' | 'ingress'
  readonly destination: NetworkDestination
  /** Empty: every protocol. */
  readonly protocols: readonly NetworkProtocol[]
  /** Inclusive; empty: every port. */
  readonly ports: readonly { readonly start: number; readonly end: number }[]
  readonly action: NetworkAction
}

export type NetworkDestination =
  { readonly kind: 'any' } | { readonly kind: 'group'; readonly group: NetworkGroup }

export type NetworkGroup =
  'host' | 'metadata' | 'loopback' | 'private' | 'link-local' | 'multicast' | 'public'

export type NetworkProtocol = 'tcp' | 'udp' | 'icmpv4' | 'icmpv6'

interface MountRestrictions {
  guestPath: string
  readonly?: boolean
  noexec?: boolean
  nosuid?: boolean
  nodev?: boolean
}

interface HostFileView {
  /** `strict`: the guest sees and sets owners of its own, never the host's. */
  statVirtualization?: 'strict' | 'off'
  hostPermissions?: 'private'
}

export type Mount =
  /** The real path of a folder: one with a link in it is refused. */
  | ({ kind: 'bind'; hostPath: string } & MountRestrictions & HostFileView)
  | ({ kind: 'volume'; volume: string; sizeMib?: number; quotaMib?: number } & MountRestrictions &
      HostFileView)
  | ({ kind: 'tmpfs'; sizeMib: number } & MountRestrictions)

export interface RunningSandbox {
  readonly name: string
  readonly fs: GuestFiles
  execWith(program: string | AgentProgram, options?: ExecOptions): Promise<ExecOutput>
  execStreamWith(program: string | AgentProgram, options?: ExecStreamOptions): Promise<ExecStream>
  metrics(): Promise<SandboxMetrics>
  stopWithTimeout(timeoutMs: number): Promise<void>
  killWithTimeout(timeoutMs: number): Promise<void>
  /** Lets go of the sandbox without stopping it. */
  detach(): Promise<void>
}

/**
 * A program that the guest's agent carries in itself:
 * - `replace-file <path> <size>` replaces a file whole with its standard input, or leaves it as it was.
 * - `digest <folder>` prints the SHA-256 of all names, owners, modes and contents below a folder.
 */
export interface AgentProgram {
  agent: 'replace-file' | 'digest'
}

export interface ExecOptions {
  args?: readonly string[]
  cwd?: string
  user?: string
  env?: Record<string, string>
  /** After this time the process is killed and the call fails with `execTimeout`; 0 or absent: never. */
  timeoutMs?: number
}

export interface ExecStreamOptions extends ExecOptions {
  stdin?: 'null' | 'pipe'
  /**
   * Makes the command answer for all that it starts: signals reach every process of it, and it is over when the last
   * has ended. What still runs 2 s after the program itself is killed, and an exit code of 0 becomes 125. From then on
   * a user of the guest can have only so many processes.
   */
  maxProcesses?: number
}

export interface ExecOutput {
  success: boolean
  exitCode: number
  stdout: string
  stderr: string
}

export type ExecEvent =
  | { type: 'started'; pid: number }
  | { type: 'stdout'; data: Uint8Array }
  | { type: 'stderr'; data: Uint8Array }
  | { type: 'exited'; code: number }

/** Its events in order, once; a process that died from a signal exits with 128 and the signal's number. */
export interface ExecStream extends AsyncIterable<ExecEvent> {
  signal(signal: number): Promise<void>
  kill(): Promise<void>
  /** The pipe to the process, once; null without one. */
  takeStdin(): ExecInput | null
  /** Reads the events that are left to the end. */
  collect(): Promise<ExecOutput>
}

export interface ExecInput {
  write(data: Uint8Array): Promise<void>
  close(): Promise<void>
}

export type GuestFileKind = 'file' | 'directory' | 'symlink' | 'other'

export interface GuestEntry {
  path: string
  kind: GuestFileKind
  size: number
  mode: number
  modified: Date | null
}

export interface GuestStat {
  kind: GuestFileKind
  size: number
  mode: number
  readonly: boolean
  modified: Date | null
  created: Date | null
}

/** Runs inside the guest's own root, so a link made there never leads to the host. */
export interface GuestFiles {
  list(path: string): Promise<GuestEntry[]>
  /** Of a link itself, not of what it leads to. */
  stat(path: string): Promise<GuestStat>
  read(path: string): Promise<Uint8Array>
  readStream(path: string): Promise<GuestFileStream>
  exists(path: string): Promise<boolean>
}

export interface GuestFileStream extends AsyncIterable<Uint8Array> {
  close(): Promise<void>
}

export interface SandboxMetrics {
  cpuPercent: number
  memoryBytes: number
  memoryLimitBytes: number
  diskReadBytes: number
  diskWriteBytes: number
  networkRxBytes: number
  networkTxBytes: number
  uptimeMs: number
}

export interface Volumes {
  list(): Promise<VolumeRecord[]>
  get(name: string): Promise<VolumeRecord>
  create(options: CreateVolume): Promise<VolumeRecord>
  remove(name: string): Promise<void>
}

export type CreateVolume = { name: string; labels: Labels } & (
  | { kind: 'disk'; sizeMib: number }
  | { kind: 'directory'; quotaMib: number }
)

/** A disk's data is the file `disk.raw` in `<home>/volumes/<name>`. */
export interface VolumeRecord {
  name: string
  /** `dir` and `directory` mean the same. */
  kind: 'dir' | 'directory' | 'disk'
  quotaMib: number | null
  capacityBytes: number | null
  labels: Labels
  diskFormat: string | null
  filesystem: string | null
}

export interface Snapshots {
  /** From a stopped sandbox; the folder must not exist yet. */
  create(options: CreateSnapshot): Promise<SnapshotRecord>
  open(path: string): Promise<SnapshotRecord>
  /** The folders of all snapshots in the library's home, sound or not. */
  list(): Promise<{ path: string }[]>
  /** A snapshot's files belong in part to guest users, so that an ordinary user can't remove the folder alone. */
  remove(path: string): Promise<void>
}

export interface CreateSnapshot {
  sandbox: string
  path: string
  group: string
  labels: Labels
  /** Records what `verify` compares with. */
  integrity: boolean
}

export interface SnapshotRecord {
  readonly path: string
  readonly digest: string
  readonly imageReference: string
  readonly imageManifestDigest: string
  readonly sizeBytes: number
  readonly group: string
  readonly labels: Labels
  verify(): Promise<{ upper: { kind: 'verified' | 'mismatch' | 'unrecorded' } }>
}

export interface Images {
  inspect(reference: string): Promise<{ manifestDigest: string }>
}
