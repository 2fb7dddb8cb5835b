import { addAbortListener } from 'node:events'
import { CodedError } from '../../core/coded-error.ts'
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

function unknownPackage(name: string): CodedError {
  return new CodedError('SYSTEM_PACKAGE_UNKNOWN', `No signed repository candidate is available for ${name}`, {
    userMessage: `Debian has no package “${name}”.`,
  })
}

/** apt prints `libc6:amd64` as `libc6` when that is the guest's own architecture. */
const withoutArchitecture = (name: string) => name.replace(/:.*/, '')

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
  /** Only the lines that begin with one of the fields: 200 packages have a megabyte of descriptions. */
  const aptCache = (args: string[], fields: string) =>
    run([
      '/bin/bash',
      '-o',
      'pipefail',
      '-c',
      // Finding nothing is an answer: of an unknown package, apt says nothing here.
      '"$@" | { /usr/bin/grep -E "$0" || [ $? = 1 ]; }',
      fields,
      '/usr/bin/apt-cache',
      ...APT_OPTIONS,
      ...args,
    ])

  /** What each of these versions takes when it is installed, by its name. */
  async function installedBytes(
    packages: readonly { name: string; version: string }[],
  ): Promise<(name: string) => number> {
    const sizes = new Map<string, number>()
    if (packages.length > 0) {
      const fields = await aptCache(
        ['show', '--no-all-versions', ...packages.map(pinned)],
        '^(Package|Installed-Size): ',
      )
      for (const [, name, size] of fields.matchAll(/^Package: (\S+)\nInstalled-Size: (\d+)$/gm)) {
        sizes.set(name!, Number(size) * 1024)
      }
    }
    return (name) => sizes.get(withoutArchitecture(name)) ?? 0
  }

  async function resolve(requests: PackageRequest[]): Promise<ResolvedPackage[]> {
    const names = requests.map(({ name }) => name)
    const policies = await aptCache(['policy', ...names], '^(\\S+:|  Candidate: .*)$')
    const candidates = new Map(
      Array.from(policies.matchAll(/^(\S+):\n {2}Candidate: (\S+)/gm), ([, name, version]) => [
        name!,
        version!,
      ]),
    )
    const found = requests.map(({ name, reason }) => {
      const version = candidates.get(name) ?? candidates.get(withoutArchitecture(name)) ?? ''
      return { name, reason, version }
    })
    const unknown = found.find(({ version }) => !DEBIAN_VERSION.test(version))
    if (unknown) {
      // An update without a network succeeds, and then apt knows no package at all. This one fails with the reason.
      await aptGet(['update', '--error-on=any'], TIMEOUT_MS.update)
      throw unknownPackage(unknown.name)
    }
    const bytesOf = await installedBytes(found)
    return found.map((one) => ({ ...one, installedBytes: bytesOf(one.name) }))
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
    const resolved = await resolve(requests)
    const simulationSummary = await simulate(resolved)
    // An upgrade has its old version in brackets after the name, and adds nothing to speak of.
    const added = simulationSummary
      .map((line) => /^Inst (?<name>\S+) \((?<version>\S+)/.exec(line)?.groups)
      .filter((groups) => groups !== undefined) as { name: string; version: string }[]
    const bytesOf = await installedBytes(added)
    const estimatedDiskBytes = added.reduce((sum, { name }) => sum + bytesOf(name), 0)
    return { repository, resolved, estimatedDiskBytes, simulationSummary }
  }
}
