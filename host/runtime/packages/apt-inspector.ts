import { addAbortListener } from 'node:events'
import type { ExecutionBackend } from '../contract/execution-contract.ts'
import {
  DEBIAN_VERSION,
  type PackagePlan,
  type PackageRepository,
  type PackageRequest,
  pinned,
  type ResolvedPackage,
} from './package-plan.ts'

const SOURCES_FILE = '/etc/apt/sources.list.d/quorlin-snapshot.sources'
const LISTS = '/tmp/quorlin-system-package-inspect/lists'
const CACHE = '/tmp/quorlin-system-package-inspect/cache'
/** With folders of its own, apt needs no root and leaves the guest's own state alone. */
const APT_OPTIONS = [
  `Dir::State::Lists=${LISTS}`,
  `Dir::Cache=${CACHE}`,
  'Debug::NoLocking=1',
  'Acquire::Check-Valid-Until=false',
].flatMap((setting) => ['-o', setting])
const TIMEOUT_MS = { usual: 30_000, simulation: 60_000, update: 180_000 }
const MAX_SUMMARY_LINES = 200

export type InspectPackagePlan = (requests: PackageRequest[]) => Promise<PackagePlan>

function repositoryIn(sources: string, expected: PackageRepository): PackageRepository {
  const url = expected.url ?? /^URIs: (\S+)/m.exec(sources)?.[1]
  if (!url || !sources.includes(url) || !sources.includes(`Signed-By: ${expected.signedBy}`)) {
    throw new Error('Guest Debian repository is not the pinned signed release source')
  }
  return { url, signedBy: expected.signedBy }
}

/** Asks the guest's apt what installing some packages would mean, without changing anything there. */
export function createAptPackageInspector(
  backend: Pick<ExecutionBackend, 'startCommand'>,
  expected: PackageRepository,
  signal?: AbortSignal,
): InspectPackagePlan {
  async function run(argv: string[], timeoutMs = TIMEOUT_MS.usual): Promise<string> {
    signal?.throwIfAborted()
    const command = backend.startCommand(argv, {
      cwd: '.',
      source: 'system-package-inspection',
      timeoutMs,
    })
    using _onAbort = signal && addAbortListener(signal, () => void command.cancel())
    const { status, exitCode } = await command.result
    const { logs } = command
    if (status !== 'succeeded') throw new Error(logs.text('stderr').trim() || `${argv[0]} exited ${exitCode}`)
    return logs.text('stdout')
  }
  const aptGet = (args: string[], timeoutMs: number) =>
    run(['/usr/bin/apt-get', ...APT_OPTIONS, ...args], timeoutMs)
  const aptCache = (args: string[]) => run(['/usr/bin/apt-cache', ...APT_OPTIONS, ...args])

  async function installedBytesOf(name: string, version: string): Promise<number> {
    const description = await aptCache(['show', '--no-all-versions', pinned({ name, version })])
    return Number(/^Installed-Size: (\d+)$/m.exec(description)?.[1] ?? 0) * 1024
  }

  async function resolve({ name, reason }: PackageRequest): Promise<ResolvedPackage> {
    const version = /^\s*Candidate: (\S+)/m.exec(await aptCache(['policy', name]))?.[1] ?? ''
    if (!DEBIAN_VERSION.test(version))
      throw new Error(`No signed repository candidate is available for ${name}`)
    return { name, version, reason, installedBytes: await installedBytesOf(name, version) }
  }

  async function simulate(resolved: ResolvedPackage[]): Promise<string[]> {
    const install = ['--simulate', '--no-install-recommends', 'install', ...resolved.map(pinned)]
    const lines = (await aptGet(install, TIMEOUT_MS.simulation)).split('\n')
    return lines.filter((line) => /^(Inst|Remv|\d+ upgraded)/.test(line)).slice(0, MAX_SUMMARY_LINES)
  }

  return async (requests) => {
    const repository = repositoryIn(await run(['/bin/cat', SOURCES_FILE]), expected)
    await run(['/bin/mkdir', '-p', `${LISTS}/partial`, `${CACHE}/archives/partial`])
    await aptGet(['update'], TIMEOUT_MS.update)
    const resolved: ResolvedPackage[] = []
    for (const request of requests) resolved.push(await resolve(request))
    const simulationSummary = await simulate(resolved)
    let estimatedDiskBytes = 0
    for (const line of simulationSummary) {
      // An upgrade has its old version in brackets after the name, and adds nothing to speak of.
      const [, name, version] = /^Inst (\S+) \((\S+)/.exec(line) ?? []
      if (name && version) estimatedDiskBytes += await installedBytesOf(name, version)
    }
    return { repository, resolved, estimatedDiskBytes, simulationSummary }
  }
}
