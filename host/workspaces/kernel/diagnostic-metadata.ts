/*
 * Condenses an opened kernel into a plain object: the app's identity, the platform, the state of
 * its runtime and a summary of synchronization. Nothing is changed; an empty framework version and
 * an absent mesh both come out as null.
 */
import type { WorkspaceKernel } from './workspace-kernel.ts'

/** How the open app describes itself in a diagnostics export or a bug report. */
export function diagnosticMetadata({ application, record, life, runtime, collaboration }: WorkspaceKernel) {
  // Picking three fields by name keeps whatever else the record holds out of the export.
  const { localWorkspaceId, workspaceId, name } = record
  return {
    application: { version: application.version, packaged: application.packaged },
    workspace: { localWorkspaceId, workspaceId, name },
    platform: {
      name: process.platform,
      architecture: process.arch,
      frameworkVersion: application.frameworkVersion || null,
      engineVersion: application.engineVersion,
    },
    runtime: {
      backend: runtime.backendKind,
      status: life.status(),
      setup: runtime.setupStatus({ developmentMode: !application.packaged }),
    },
    synchronization: collaboration.mesh?.diagnostics.summary() ?? null,
  }
}
