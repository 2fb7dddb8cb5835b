import { errorCode, errorMessage } from '../../core/coded-error.ts'
import type { RuntimeRemediation, RuntimeSetupStatus } from '../../core/records/runtime-records.ts'
import {
  type BackendStatus,
  ExecutionBackend,
  ExecutionContractError,
} from '../contract/execution-contract.ts'
import type { RuntimeSetup } from './runtime-setup.ts'

/** Stands in for a setup that could not be made: its answer stays the same while the workspace is open. */
export function unavailableRuntimeSetup(
  error: unknown,
  {
    developmentMode = false,
    remediation = null,
  }: { developmentMode?: boolean; remediation?: RuntimeRemediation | null } = {},
): RuntimeSetup {
  const message = errorMessage(error) || 'Secure runtime setup is unavailable'
  const code = errorCode(error)
  const fixed: RuntimeSetupStatus = {
    state: 'degraded',
    executionAllowed: false,
    canRetry: false,
    doctor: null,
    error: { code: code ?? 'runtime-unavailable', message },
    remediation: remediation ?? {
      code: code ?? 'retry-runtime-setup',
      title: 'Secure runtime is unavailable',
      steps: ['Review runtime diagnostics and retry setup. Generated execution remains disabled.'],
      detail: null,
    },
    developmentMode,
    updatedAt: new Date().toISOString(),
  }
  return {
    status: () => structuredClone(fixed),
    prepare: async () => structuredClone(fixed),
    on: () => {},
    off: () => {},
    assertReady: (label = 'Secure execution') => {
      throw new ExecutionContractError(`${label} is unavailable: ${message}`)
    },
  }
}

const REFUSAL = 'Secure runtime is unavailable; generated execution is disabled'

/** Refuses to run anything, so that a workspace opens on a computer that can't run apps. */
export class UnavailableExecutionBackend extends ExecutionBackend {
  readonly runtimeStatus: Partial<RuntimeSetupStatus>

  constructor(runtimeStatus: Partial<RuntimeSetupStatus> = { state: 'degraded', executionAllowed: false }) {
    super()
    this.runtimeStatus = runtimeStatus
  }

  override async prepareProject(): Promise<never> {
    throw new ExecutionContractError(REFUSAL)
  }

  override startCommand(): never {
    throw new ExecutionContractError(REFUSAL)
  }

  override startShell(): never {
    throw new ExecutionContractError(REFUSAL)
  }

  override spawnApp(): never {
    throw new ExecutionContractError(REFUSAL)
  }

  override async stopApp(): Promise<null> {
    return null
  }

  override async status(): Promise<BackendStatus> {
    return {
      state: 'failed',
      kind: 'unavailable',
      project: null,
      sandbox: null,
      active: [],
      error: REFUSAL,
    }
  }

  override stopProject(): Promise<BackendStatus> {
    return this.status()
  }

  override dispose(): Promise<BackendStatus> {
    return this.status()
  }
}
