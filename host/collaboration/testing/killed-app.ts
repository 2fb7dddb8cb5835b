import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeSync } from 'node:fs'
import { flushCompileCache } from 'node:module'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { until } from '../../../tests/support/until.ts'
import { Device } from '../../membership/testing/sharing-devices.ts'
import { SyncBridgeClient } from '../../mesh/app-bridge/sync-bridge-client.ts'
import { SharedGenerationCoordinator } from '../../mesh/generations/generation-coordinator.ts'
import { MeshGenerations } from '../../mesh/generations/mesh-generations.ts'
import { TransferJobStore } from '../../mesh/repair/approval-transfers.ts'
import { ShapeActivationStore } from '../../mesh/shapes/shape-activation-store.ts'
import type { ShapeScope } from '../../mesh/shapes/shape-scope.ts'
import { WorkspaceRegistry } from '../../workspaces/registry/workspace-registry.ts'
import { BootstrapMarker } from '../joining/bootstrap-marker.ts'
import { StagedChunks } from '../shapes/incoming-bundle.ts'
import { OpenApp } from './open-app.ts'

const LONGEST_RUN_MS = 240_000

export interface KilledAppOptions {
  connectUrl: string
  /** What the person asks for in the first run. Later runs only open the app. */
  task?: { approve: string } | { restore: string }
}

type Run = KilledAppOptions & { root: string; step: string }

/**
 * Runs a closed app in one child process for each step, which dies by SIGKILL when the step's work is done but not
 * yet recorded. Fails when a run doesn't reach its step.
 */
export async function killAtEach(app: OpenApp, steps: string[], options: KilledAppOptions): Promise<void> {
  for (const [index, step] of steps.entries()) {
    const run: Run = { ...options, root: app.device.root, step, task: index === 0 ? options.task : undefined }
    const child = spawn(process.execPath, [import.meta.filename, JSON.stringify(run)], {
      stdio: ['ignore', 'ignore', 'pipe'],
      env: { NODE_COMPILE_CACHE: join(run.root, 'compile-cache'), ...process.env },
      timeout: LONGEST_RUN_MS,
    })
    const [output, [, signal]] = await Promise.all([text(child.stderr), once(child, 'exit')])
    assert.equal(signal, 'SIGKILL', `The app did not get to "${step}"\n${output}`)
  }
  await app.device.restart()
}

/** A step of a job goes by the state that it enters, and by each thing that it adds to the job. */
const jobStep = (_id: string, state: string, patch = {}) => [state, ...Object.keys(patch)]

const RECORDS: [owner: object, method: string, steps: (...args: never[]) => string[]][] = [
  [TransferJobStore.prototype, 'advance', jobStep],
  [SharedGenerationCoordinator.prototype, 'advance', jobStep],
  [MeshGenerations.prototype, 'activate', () => ['Mesh generation']],
  [BootstrapMarker.prototype, 'walkTo', (phase: string) => [phase]],
  [StagedChunks.prototype, 'write', () => ['Shape chunk']],
  [WorkspaceRegistry.prototype, 'setSourceState', () => ['source state']],
  [
    ShapeActivationStore.prototype,
    'activateLocal',
    ({ manifestDigest }: ShapeScope) => (manifestDigest ? ['Shape record'] : []),
  ],
  [SyncBridgeClient.prototype, 'importSnapshotChunk', () => ['snapshot chunk']],
  [SyncBridgeClient.prototype, 'finalizeSnapshotImport', () => ['snapshot import']],
]

function dieBefore(step: string): void {
  for (const [owner, method, stepsOf] of RECORDS) {
    const record = Reflect.get(owner, method) ?? assert.fail(`There is no ${method}`)
    Reflect.set(owner, method, function (this: object, ...args: never[]) {
      if (stepsOf(...args).includes(step)) process.kill(process.pid, 'SIGKILL')
      return Reflect.apply(record, this, args)
    })
  }
}

if (import.meta.main) {
  const { root, connectUrl, step, task }: Run = JSON.parse(process.argv[2] ?? '')
  dieBefore(step)
  // A process that is killed never writes it.
  flushCompileCache()
  // The Mesh's timers don't keep a process alive.
  setInterval(() => {}, LONGEST_RUN_MS)
  const app = await new OpenApp(new Device(root, { baseUrl: connectUrl })).open()
  process.on('SIGTERM', () => {
    writeSync(2, JSON.stringify(app.describe(), null, 1))
    process.exit(1)
  })
  const { collaboration } = app
  await app.status()
  await collaboration.bootstrap.bootstrapSharedWorkspace()
  await until('the Mesh', () => collaboration.mesh?.life.started)
  if (task && 'approve' in task) await collaboration.approveSharingJoin(task.approve)
  else if (task) await app.recovery.restore(task.restore)
}
