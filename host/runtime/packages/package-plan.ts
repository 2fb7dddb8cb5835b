import { hash } from 'node:crypto'
import { DEBIAN_PACKAGE_NAME } from '../../core/app-config/app-runtime-config.ts'

export const DEBIAN_VERSION = /^[A-Za-z0-9][A-Za-z0-9.+:~_-]{0,199}$/

export interface PackageRequest {
  name: string
  reason: string
}

export interface ResolvedPackage extends PackageRequest {
  version: string
  installedBytes: number
}

export interface PackageRepository {
  /** Null stands for the repository that the guest image names, before the guest has been asked. */
  url: string | null
  signedBy: string
}

export interface PackagePlan {
  repository: PackageRepository
  resolved: ResolvedPackage[]
  estimatedDiskBytes: number
  simulationSummary: string[]
}

export interface SystemPackageProposal extends PackagePlan {
  id: string
  imageManifestDigest: string
  requested: PackageRequest[]
  requiresApproval: boolean
}

export function packageRequests(declared: readonly PackageRequest[]): PackageRequest[] {
  return declared.map(({ name, reason }) => {
    if (!DEBIAN_PACKAGE_NAME.test(name) || reason.trim() === '') {
      throw new Error('System package declaration is invalid')
    }
    return { name, reason: reason.trim() }
  })
}

/** How apt is told to take exactly this version. */
export function pinned({ name, version }: { name: string; version: string }): string {
  return `${name}=${version}`
}

export function haveSameNames(
  some: readonly { name: string }[],
  others: readonly { name: string }[],
): boolean {
  const [ones, twos] = [some, others].map((list) => new Set(list.map(({ name }) => name)))
  return ones!.symmetricDifference(twos!).size === 0
}

/** Names and versions become arguments of root's commands, so nothing but what was asked for gets through. */
export function checkPlan(plan: PackagePlan, requested: PackageRequest[], expected: PackageRepository): void {
  const isValid = ({ name, version }: ResolvedPackage) =>
    DEBIAN_VERSION.test(version) && requested.some((request) => request.name === name)
  if (!plan.resolved.every(isValid))
    throw new Error('System package inspector returned an invalid resolution')
  const { url, signedBy } = plan.repository
  if (signedBy !== expected.signedBy || (expected.url !== null && url !== expected.url)) {
    throw new Error('System package plan did not use the pinned signed repository')
  }
}

/** The same declarations, versions, repository and guest image always give the same id. */
export function systemPackageProposalId(
  imageManifestDigest: string,
  requests: PackageRequest[],
  { resolved, repository }: PackagePlan,
): string {
  const identity = {
    imageManifestDigest,
    requests: requests.map(({ name, reason }) => ({ name, reason })),
    resolved: resolved.map(({ name, version, reason, installedBytes }) => ({
      name,
      version,
      reason,
      installedBytes,
    })),
    repository: { url: repository.url, signedBy: repository.signedBy },
  }
  return hash('sha256', JSON.stringify(identity))
}
