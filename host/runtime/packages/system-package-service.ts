/*
 * Keeps an app's declared Debian packages installed as a snapshot layer of its guest. A change
 * goes from the declaration through inspect(), which yields a proposal with an id, to #apply,
 * which records the attempt and replaces the layer under a maintenance lease. The ledger on disk
 * is the shared state: it names the committed layer, and it is rewritten to name a new one only
 * after the app has started on it. reconcile() is meant for a fresh guest and first settles what
 * an interrupted run left behind.
 */
import { isAbsolute } from 'node:path'
import { errorMessage, errorStack } from '../../core/coded-error.ts'
import type { MicrosandboxExecutionBackend } from '../backend/execution-backend.ts'
import type { MaintenanceLease } from '../disks/maintenance-lease.ts'
import type { SystemSnapshots } from '../disks/system-snapshots.ts'
import type { RuntimeAudit } from '../sandbox/sandbox-resources.ts'
import { createAptPackageInspector, type InspectPackagePlan } from './apt-inspector.ts'
import { installPackages } from './apt-install.ts'
import {
  type InstalledPackage,
  readSystemPackageLedger,
  type SystemPackageLedger,
  writeSystemPackageLedger,
} from './package-ledger.ts'
import {
  checkPlan,
  haveSameNames,
  type PackagePlan,
  type PackageRepository,
  type PackageRequest,
  packageRequests,
  type SystemPackageProposal,
  systemPackageProposalId,
} from './package-plan.ts'

const OPERATION = 'system package maintenance'
const INTERRUPTED =
  'The instance stopped before this transaction committed; the last committed system layer remains active.'

export interface PackageBackend
  extends Pick<MicrosandboxExecutionBackend, 'withMaintenance' | 'startCommand'> {
  /**
   * Snapshots are looked up and cleared through this; taking and activating them needs a lease.
   */
  systemSnapshots: Pick<SystemSnapshots, 'activePath' | 'find' | 'removeAllBut'>
}

export interface SystemPackageServiceOptions {
  ledgerPath: string
  backend: PackageBackend
  loadConfig: () => Promise<{ systemPackages: readonly PackageRequest[] }>
  inspectPackagePlan?: InspectPackagePlan
  /**
   * Compared with the digest in the ledger: a layer made for another image is not used.
   */
  imageManifestDigest: string
  /** Null: the repository that the guest image names. */
  repositoryUrl: string | null
  signedBy: string
  /**
   * Run on a newly activated layer and again after a rollback. A rejection means that the app
   * doesn't work on that layer.
   */
  restartAndHealthCheck: () => Promise<unknown>
  /** Ends an inspection, which a silent repository holds up for minutes. An installation is always finished. */
  signal?: AbortSignal
  now?: () => Date
  audit?: RuntimeAudit
}

export interface AppliedPackages {
  applied: true
  packages: InstalledPackage[]
  snapshotDigest: string
}

export interface UnchangedPackages {
  changed: false
  /**
   * Null when the ledger's layer was enough and nothing was inspected; an id when the app declares
   * no packages.
   */
  proposalId: string | null
  packages: InstalledPackage[]
}

/**
 * `restored` and `reapplied` are never both true. Both are false when the ledger lists nothing or
 * when the proposal needs approval first.
 */
export interface PackageReconciliation {
  restored: boolean
  reapplied: boolean
  interrupted: number
  packages: InstalledPackage[]
  requiresApproval?: true
  proposal?: SystemPackageProposal
}

interface Approval {
  status: 'applying' | 'applied' | 'failed' | 'interrupted'
  [detail: string]: unknown
}

/**
 * The order of the two errors matters: #apply takes the first as the cause of the failure and the
 * second as that of the rollback.
 */
class RollbackFailure extends AggregateError {
  constructor(error: unknown, rollbackError: unknown) {
    super(
      [error, rollbackError],
      'System package changes failed and the previous system layer could not be resumed.',
    )
  }
}

const shortMessage = (error: unknown) => errorMessage(error).slice(0, 500)
const versionsOf = (packages: readonly InstalledPackage[]) =>
  packages.map(({ name, version }) => ({ name, version }))

/**
 * Turns the Debian packages that an app declares into a layer of its guest's system. The ledger is read anew
 * each time, since a Recovery restore replaces it.
 */
export class SystemPackageService {
  readonly #options: SystemPackageServiceOptions
  readonly #repository: PackageRepository
  readonly #inspectPlan: InspectPackagePlan
  readonly #now: () => Date
  readonly #audit: RuntimeAudit
  /**
   * Held in memory only, so a proposal from before a restart has to be inspected again. One that
   * was applied is removed, while one that failed stays.
   */
  readonly #proposals = new Map<string, SystemPackageProposal>()

  constructor(options: SystemPackageServiceOptions) {
    this.#options = options
    this.#repository = { url: options.repositoryUrl, signedBy: options.signedBy }
    this.#inspectPlan =
      options.inspectPackagePlan ??
      createAptPackageInspector(options.backend, this.#repository, options.signal)
    this.#now = options.now ?? (() => new Date())
    this.#audit = options.audit ?? (() => {})
  }

  ledger(): SystemPackageLedger {
    return readSystemPackageLedger(this.#options.ledgerPath)
  }

  /** What the next `applyDeclared` has to install, which may take minutes. */
  async pending(): Promise<string[]> {
    const declared = await this.#declared()
    const ledger = this.ledger()
    // Names alone are compared, so a newer version in the repository makes nothing pending.
    const isThere = haveSameNames(declared, ledger.packages) && this.#usableLayer(ledger) !== null
    // One changed name makes the whole declaration pending, since a change installs all of it:
    // with `jq` present and `bc` added, both are returned, where missing() returns just `bc`.
    return isThere ? [] : declared.map(({ name }) => name)
  }

  /** The names of what the app declares and doesn't have. */
  async missing(): Promise<string[]> {
    const ledger = this.ledger()
    // Without a usable layer the guest has none of the packages, whatever the ledger lists.
    const packages = this.#usableLayer(ledger) === null ? [] : ledger.packages
    const names = (await this.#declared()).map(({ name }) => name)
    return names.filter((name) => !packages.some((installed) => installed.name === name))
  }

  async inspect(): Promise<SystemPackageProposal> {
    const { imageManifestDigest } = this.#options
    const requested = await this.#declared()
    const requiresApproval = requested.length > 0
    // With nothing declared apt isn't asked, and the empty plan carries the expected repository so
    // that it passes checkPlan.
    const plan: PackagePlan = requiresApproval
      ? await this.#inspectPlan(requested)
      : { repository: this.#repository, resolved: [], estimatedDiskBytes: 0, simulationSummary: [] }
    checkPlan(plan, requested, this.#repository)
    const id = systemPackageProposalId(imageManifestDigest, requested, plan)
    const proposal = { id, imageManifestDigest, requested, ...plan, requiresApproval }
    this.#proposals.set(id, proposal)
    // The caller gets a copy, so changing it can't alter the proposal that apply() will use.
    return structuredClone(proposal)
  }

  async apply(proposalId: string): Promise<AppliedPackages> {
    const proposal = this.#proposals.get(proposalId)
    if (!proposal) throw new Error('System package proposal is missing or stale; inspect it again')
    // Inspects again and compares ids. The id covers the declarations, versions, sizes, repository
    // and image, so if `jq` has moved from 1.0 to 2.0 since the approval, the old proposal is
    // refused.
    if ((await this.inspect()).id !== proposalId) {
      throw new Error('System package declarations or repository resolution changed before approval')
    }
    return this.#apply(proposal)
  }

  async #apply(proposal: SystemPackageProposal): Promise<AppliedPackages> {
    const { id: proposalId } = proposal
    const { requested, resolved, repository, estimatedDiskBytes } = proposal
    const approvedAt = this.#timestamp()
    // Written before maintenance begins: if the process dies after this, the `applying` status is
    // what #markInterrupted finds at the next start.
    this.#record(proposalId, {
      status: 'applying',
      approvedAt,
      requested,
      resolved,
      repository,
      estimatedDiskBytes,
    })
    const detail = { proposalId, packages: versionsOf(resolved) }
    this.#audit('system_packages_apply', { ...detail, outcome: 'started' })
    try {
      // A lease that is refused because the backend is busy rejects here too, and is recorded as a
      // failed attempt like the rest.
      const applied = await this.#options.backend.withMaintenance(OPERATION, (lease) =>
        this.#replaceLayer(lease, proposal, approvedAt),
      )
      this.#audit('system_packages_apply', { ...detail, outcome: 'succeeded' })
      this.#proposals.delete(proposalId)
      return applied
    } catch (failure) {
      // After a failed rollback the ledger still gets the original cause, and the rollback's own
      // error goes to the audit. For other failures the second value is undefined.
      const [error, rollbackError] = failure instanceof RollbackFailure ? failure.errors : [failure]
      this.#amend(proposalId, { status: 'failed', failedAt: this.#timestamp(), error: shortMessage(error) })
      this.#audit('system_packages_rollback', {
        ...detail,
        error: shortMessage(error),
        stack: errorStack(error),
        rollbackError: rollbackError && shortMessage(rollbackError),
        outcome: 'failed',
      })
      throw failure
    } finally {
      // Runs after success and failure alike. It catches its own errors, so it can't replace the
      // result or the failure above.
      await this.#removeUnusedLayers()
    }
  }

  /** The repository moves on, so the ledger is the pin: while it has what is declared, apt is not asked. */
  async applyDeclared(): Promise<AppliedPackages | UnchangedPackages> {
    const declared = await this.#declared()
    if (declared.length > 0) {
      const ledger = this.ledger()
      // The names are compared first, so no guest is restarted onto a layer that doesn't fit the
      // declaration.
      if (haveSameNames(declared, ledger.packages) && (await this.#resumeLayer(ledger))) {
        return { changed: false, proposalId: null, packages: ledger.packages }
      }
    }
    const proposal = await this.inspect()
    if (proposal.requiresApproval) return this.#apply(proposal)
    return { changed: false, proposalId: proposal.id, packages: [] }
  }

  /** Gives a guest that has just been set up the packages that the ledger lists. */
  async reconcile(): Promise<PackageReconciliation> {
    // Interrupted records are settled before anything else, while every `applying` entry still
    // belongs to an earlier run and none to the installation that may follow below.
    const outcome = { restored: false, reapplied: false, interrupted: this.#markInterrupted(), packages: [] }
    await this.#removeUnusedLayers()
    const ledger = this.ledger()
    if (ledger.packages.length === 0) return outcome
    if (await this.#resumeLayer(ledger))
      return { ...outcome, restored: true, packages: versionsOf(ledger.packages) }
    const proposal = await this.inspect()
    const isListed = ({ name }: PackageRequest) => ledger.packages.some((listed) => listed.name === name)
    // Only packages that the ledger already lists are installed again unasked. With `jq` listed
    // and `jq` and `bc` declared, the proposal is returned for approval and nothing is installed.
    if (!proposal.requested.every(isListed)) return { ...outcome, requiresApproval: true, proposal }
    return { ...outcome, reapplied: true, packages: (await this.#apply(proposal)).packages }
  }

  async #replaceLayer(
    lease: MaintenanceLease,
    { id, resolved }: SystemPackageProposal,
    approvedAt: string,
  ): Promise<AppliedPackages> {
    const { imageManifestDigest, restartAndHealthCheck } = this.#options
    // The time sets repeated attempts at one proposal apart, as their ids are the same.
    const tag = `${this.#now().getTime()}-${id.slice(0, 10)}`
    let previousPath: string | undefined
    try {
      // The path is kept before the activation, so a failure from there on has a layer to go back
      // to.
      previousPath = (await lease.snapshot(`pre-${tag}`, { role: 'system-package-rollback' })).path
      await lease.activate(previousPath)
      await installPackages(lease, resolved)
      const { path, digest } = await lease.snapshot(`current-${tag}`, { role: 'system-package-current' })
      await lease.activate(path)
      // The app has to start on the new layer before the ledger may name it.
      await lease.verify(restartAndHealthCheck)
      const packages = resolved.map(({ name, version, reason }) => ({ name, version, reason, approvedAt }))
      // This single atomic write is the commit: approval, packages and snapshot change together. A
      // stop before it leaves the ledger naming the old layer, and an error in it leads to the
      // rollback below.
      this.#amend(
        id,
        { status: 'applied', completedAt: this.#timestamp() },
        { packages, imageManifestDigest, currentSnapshot: { path, digest, imageManifestDigest } },
      )
      return { applied: true, packages, snapshotDigest: digest }
    } catch (error) {
      try {
        // Without a path the first snapshot failed and nothing was installed, so the app only has
        // to be brought up again.
        if (previousPath) await lease.rollbackTo(previousPath)
        await lease.verify(restartAndHealthCheck)
      } catch (rollbackError) {
        throw new RollbackFailure(error, rollbackError)
      }
      throw error
    }
  }

  /** Makes the ledger's layer the active one. False when it is lost, damaged or made for another image. */
  async #resumeLayer(ledger: SystemPackageLedger): Promise<boolean> {
    const { backend, restartAndHealthCheck } = this.#options
    const path = this.#usableLayer(ledger)
    if (path === null) return false
    // The layer is already in use, so the app isn't restarted for it.
    if (backend.systemSnapshots.activePath === path) return true
    return backend.withMaintenance(OPERATION, async (lease) => {
      try {
        // Only a failed activation counts as an unusable layer and lets the caller install again.
        // If the app then fails its health check, the error goes to the caller, because the layer
        // itself could be activated.
        await lease.activate(path)
      } catch (error) {
        this.#audit('system_packages_layer_unusable', { error: shortMessage(error), outcome: 'failed' })
        return false
      }
      await lease.verify(restartAndHealthCheck)
      return true
    })
  }

  #usableLayer({ currentSnapshot, imageManifestDigest }: SystemPackageLedger): string | null {
    const path = currentSnapshot?.path
    if (!path || imageManifestDigest !== this.#options.imageManifestDigest) return null
    // An imported ledger names another computer's or another app's snapshot.
    return this.#options.backend.systemSnapshots.find(path)
  }

  async #removeUnusedLayers(): Promise<void> {
    const { systemSnapshots } = this.#options.backend
    try {
      const path = this.ledger().currentSnapshot?.path
      // Keeps the committed layer alone. A failure is audited and not thrown, so leftover
      // snapshots don't stop a change or a start.
      await systemSnapshots.removeAllBut(path ? systemSnapshots.find(path) : null)
    } catch (error) {
      this.#audit('system_packages_cleanup', { error: shortMessage(error), outcome: 'failed' })
    }
  }

  #markInterrupted(): number {
    const { approvals } = this.ledger()
    // The ids are collected before the loop, which rewrites the ledger once for each of them.
    const proposalIds = Object.keys(approvals).filter((id) => approvals[id]!.status === 'applying')
    for (const id of proposalIds) {
      this.#amend(id, { status: 'interrupted', interruptedAt: this.#timestamp(), error: INTERRUPTED })
    }
    if (proposalIds.length > 0) this.#audit('system_packages_interrupted', { proposalIds })
    return proposalIds.length
  }

  #amend(proposalId: string, fields: Approval, changes?: Partial<SystemPackageLedger>): void {
    // New fields are laid over the stored approval, so details such as `approvedAt` and
    // `requested` outlive a change of status.
    this.#record(proposalId, { ...this.ledger().approvals[proposalId], ...fields }, changes)
  }

  #record(proposalId: string, approval: Approval, changes?: Partial<SystemPackageLedger>): void {
    const ledger = this.ledger()
    // `approvals` and `updatedAt` come after `changes`, so changes can't displace the history. An
    // id that is already there is replaced and not added twice.
    writeSystemPackageLedger(this.#options.ledgerPath, {
      ...ledger,
      ...changes,
      approvals: { ...ledger.approvals, [proposalId]: approval },
      updatedAt: this.#timestamp(),
    })
  }

  async #declared(): Promise<PackageRequest[]> {
    // The configuration is loaded and checked at every call, so an edit counts from the next
    // operation on and an invalid declaration throws before anything is inspected.
    return packageRequests((await this.#options.loadConfig()).systemPackages)
  }

  #timestamp(): string {
    return this.#now().toISOString()
  }
}

export function createSystemPackageService(options: SystemPackageServiceOptions): SystemPackageService {
  // A relative path would depend on the working directory of the process.
  if (!isAbsolute(options.ledgerPath)) {
    throw new Error('System package service requires an instance ledger, secure backend, and config loader')
  }
  return new SystemPackageService(options)
}
