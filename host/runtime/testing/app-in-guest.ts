/*
 * Opens one app with the application's own runtime parts in a real guest, and gives tests and
 * benchmarks a handle on it. Loading the module already settles the sandbox home in the
 * environment. Opening prepares the folders and the source, then builds the backend, the runtime
 * and the project around one shared `AppLife` and one `SourceWork`. It doesn't start the app: that
 * is left to `life.start()`. Closing keeps the app's data for another opening, while disposal also
 * removes it.
 */
import { spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { starterPackageFiles } from '../../assistant/design/starter-packages.ts'
import type { SendShellEvent } from '../../core/ipc/channels.ts'
import type { AppRuntimeStatus } from '../../core/records/runtime-records.ts'
import { ensureWorkspaceDirectories, globalPaths, workspacePaths } from '../../workspaces/paths.ts'
import { AppLife } from '../app-life.ts'
import { MicrosandboxExecutionBackend } from '../backend/execution-backend.ts'
import { type QuotaOverrides, resolveRuntimeQuotas } from '../policy/runtime-quotas.ts'
import type { Starter } from '../processes/package-archives.ts'
import { RuntimeService } from '../runtime-service.ts'
import { createSandboxDataRemoval } from '../sandbox/sandbox-data.ts'
import { createSecureRuntime } from '../setup/secure-runtime.ts'
import { ProjectLifecycle } from '../source/project-lifecycle.ts'
import { SourceWork } from '../source/source-work.ts'

const root = join(import.meta.dirname, '../../..')
const compiledRoot = join(root, 'dist')
// A child process inherits the variable, so it uses its parent's home and neither makes nor
// removes one of its own.
process.env.QUORLIN_MSB_HOME ??= makeSandboxHome()

/** A home for this process and its children, short enough to need no alias. Only the unpacked image outlives it. */
function makeSandboxHome(): string {
  // The cache goes into the project only if this user owns it, and otherwise into the user's home;
  // so it does where the platform has no `getuid`.
  const ownsProject = statSync(root).uid === process.getuid?.()
  const cache = join(ownsProject ? root : homedir(), '.cache', 'test-sandboxes')
  const folder = mkdtempSync(join(tmpdir(), 'quorlin-msb-'))
  const home = join(folder, 'home')
  for (const made of [cache, home]) mkdirSync(made, { recursive: true })
  // The cache is only linked into the temporary home, so its contents lie outside the folder that
  // is removed at exit.
  symlinkSync(cache, join(home, 'cache'))
  const helper = join(compiledRoot, 'sandbox', `microsandbox-linux-${process.arch}-gnu`, 'bin', 'msb')
  // Files that belong to the guest's user ids are not an ordinary user's to remove.
  process.once('exit', () =>
    spawnSync(helper, ['layer', 'remove', folder], { env: { ...process.env, MSB_HOME: home } }),
  )
  return home
}

/** A server that needs no packages. */
export const SMALL_APP = {
  'quorlin.json': JSON.stringify({ version: 2, app: { command: ['node', 'server.mjs'] } }),
  'server.mjs': `
    import { createServer } from 'node:http'
    createServer((_, answer) => answer.end('hello')).listen(process.env.PORT, process.env.HOST)
  `,
}

export interface AppInGuestOptions {
  /**
   * Ignored with `template`. An empty object adds nothing, so an app that is opened again keeps
   * the source it has.
   */
  files?: Record<string, string>
  /** Starts from the application's own template. */
  template?: boolean
  quotas?: QuotaOverrides
  localWorkspaceId?: string
  /**
   * The same folder and `localWorkspaceId` as before open the same app again. Disposal removes
   * this folder even when the caller gave it.
   */
  dataRoot?: string
  /** The template alone if nothing is said. */
  starters?: () => Starter['files'][]
}

/** One app as the application runs it, in a real guest. */
export async function openAppInGuest({
  files = SMALL_APP,
  template = false,
  quotas,
  localWorkspaceId = crypto.randomUUID(),
  dataRoot = mkdtempSync(join(tmpdir(), 'quorlin-guest-')),
  starters = () => starterPackageFiles(join(root, 'workspace-template')).slice(0, 1),
}: AppInGuestOptions = {}) {
  const paths = globalPaths(dataRoot)
  const workspace = ensureWorkspaceDirectories(workspacePaths(paths, localWorkspaceId))
  const { sourceDir, checkpointsDir } = workspace
  const write = (tree: Record<string, string>) => writeTree(sourceDir, tree)
  if (template) cpSync(join(root, 'workspace-template'), sourceDir, { recursive: true })
  else write(files)

  const sourceWork = new SourceWork()
  // A reused data root may hold checkpoints that a killed process left half made, so they go
  // before anything else works with the project.
  await sourceWork.run('removeUnfinishedCheckpoints', checkpointsDir)
  const events: { name: string; status: AppRuntimeStatus }[] = []
  // The payload is taken for a runtime status whatever the event is, so `name` tells whether
  // `status` can be relied on.
  const sendEvent: SendShellEvent = (name, payload) => {
    events.push({ name, status: payload as AppRuntimeStatus })
  }
  // Made before the runtime, which needs its `closing`; the runtime service and the project must
  // share this same one.
  const life = new AppLife({ sendEvent })
  const locations = { packaged: false, paths, projectRoot: root, compiledRoot, resourcesPath: compiledRoot }
  const secure = await createSecureRuntime({
    ...locations,
    instanceId: localWorkspaceId,
    quotas: resolveRuntimeQuotas({ overrides: quotas }),
    sourceWork,
    closing: life.closing,
    starters,
  })
  const backend = secure.backend
  // The setup can end with another backend, on which nothing here would run in a guest. Failing
  // now shows the setup's own error.
  if (!(backend instanceof MicrosandboxExecutionBackend)) {
    throw new Error(`This computer runs no apps: ${secure.runtimeSetup.status().error?.message}`)
  }
  const runtime = new RuntimeService({
    paths: workspace,
    life,
    runtimeSetup: secure.runtimeSetup,
    backend,
    backendKind: secure.kind,
    packageArchives: secure.packageArchives,
    sourceWork,
    integrationEnv: { QUORLIN_APP_SYNC_RUNTIME_ROOT: secure.appSyncRuntimeRoot },
  })
  const project = new ProjectLifecycle({
    paths: workspace,
    life,
    runtime,
    sourceWork,
    sendEvent,
  })
  await runtime.prepareProject({ projectId: localWorkspaceId })
  /** Ends everything as closing the app does: its data stays. */
  const close = async () => {
    // The workloads end before the backend that they run on, and a source change that has begun is
    // awaited last. Disposal calls this again after an explicit close, so a second call must do no
    // harm.
    await runtime.disposeWorkloads()
    await runtime.disposeBackend()
    await sourceWork.dispose()
  }
  return {
    backend,
    life,
    runtime,
    project,
    paths: workspace,
    events,
    write,
    /** What a shell script prints in the guest; it throws what the script complains of. */
    async shell(script: string): Promise<string> {
      const { result, logs } = backend.startShell(script)
      const { status, error } = await result
      // The script's own complaint comes first; if it printed none, the backend's error is used,
      // and then the bare status.
      if (status !== 'succeeded') throw new Error(logs.text('stderr') || error || status)
      return logs.text('stdout')
    },
    /** Another app in the same place. */
    async startOver(tree: Record<string, string>) {
      await life.stop()
      await backend.stopProject()
      // Only the entries are removed; the source folder itself stays in place.
      for (const name of readdirSync(sourceDir)) rmSync(join(sourceDir, name), { recursive: true })
      write(tree)
      // Cleared after the stop, so the old app's last events aren't taken for the next one's.
      // Setting the length keeps the array that `sendEvent` fills and the caller holds.
      events.length = 0
    },
    close,
    async [Symbol.asyncDispose]() {
      await close()
      // The app must be closed before its sandbox data goes, and the data root that held it all
      // goes last.
      await createSandboxDataRemoval(locations)(localWorkspaceId)
      await rm(dataRoot, { recursive: true, force: true })
    },
  }
}

export type AppInGuest = Awaited<ReturnType<typeof openAppInGuest>>
