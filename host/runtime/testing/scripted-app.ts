/*
 * Puts the real life, runtime and project classes over a `ScriptedBackend`, so tests can drive
 * them without a guest. A small loopback server stands in for the app: the backend publishes its
 * port, and `answers` decides what a request gets.
 */
import { mkdtempDisposableSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { serveOnLoopback } from '../../../tests/support/loopback-server.ts'
import { AppLife, type AppLifeOptions } from '../app-life.ts'
import { RuntimeService } from '../runtime-service.ts'
import { ProjectLifecycle, type ProjectLifecycleOptions } from '../source/project-lifecycle.ts'
import { SourceWork } from '../source/source-work.ts'
import { ScriptedBackend } from './scripted-backend.ts'

export interface ScriptedAppOptions extends AppLifeOptions {
  /** Whether the app's server answers its health check. */
  answers?: () => boolean
  project?: Partial<ProjectLifecycleOptions>
  /**
   * A folder given here is the caller's to remove. Without one, the source is the temporary
   * folder, which also holds the checkpoints.
   */
  sourceDir?: string
}

/** An app's life, runtime and source as the application puts them together, over a guest in which nothing real runs. */
export async function openScriptedApp({
  answers = () => true,
  project: projectOptions,
  sourceDir,
  ...lifeOptions
}: ScriptedAppOptions = {}) {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-scripted-'))
  const paths = {
    sourceDir: sourceDir ?? folder.path,
    runtimeCacheDir: folder.path,
    checkpointsDir: join(folder.path, 'checkpoints'),
  }
  // `answers` is asked at each request, so a test can turn a running app unhealthy.
  const server = await serveOnLoopback((_, response) => response.writeHead(answers() ? 200 : 500).end())
  const backend = new ScriptedBackend(server.port)
  const sourceWork = new SourceWork()
  const life = new AppLife(lifeOptions)
  const runtime = new RuntimeService({ paths, life, backend, backendKind: 'microsandbox', sourceWork })
  // The options come last, so a test can replace any of these parts.
  const project = new ProjectLifecycle({ paths, life, runtime, sourceWork, ...projectOptions })
  return {
    life,
    runtime,
    project,
    backend,
    paths,
    sourceWork,
    async [Symbol.asyncDispose]() {
      await runtime.disposeWorkloads()
      // Source work under way must finish before its folder is removed.
      await sourceWork.dispose()
      await server.stop()
      folder.remove()
    },
  }
}

export type ScriptedApp = Awaited<ReturnType<typeof openScriptedApp>>
