import type { TestContext } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { until } from '../../../tests/support/until.ts'
import { SharingDevices } from '../../membership/testing/sharing-devices.ts'
import { OpenApp } from './open-app.ts'

const PATIENCE = { seconds: 120, every: 100 }

/** An owner whose app runs and holds one note, with ways to bring other devices in. It uses Iroh: enter the closed world. */
export async function shareApp(t: TestContext) {
  const devices = await SharingDevices.start()
  const owner = new OpenApp(devices.owner)
  const apps = [owner]
  t.after(async () => {
    await Promise.all(apps.map((app) => app.close()))
    await devices.dispose()
  })

  /** Runs the passes that a Mesh would run every 30 seconds, until the condition holds. */
  async function eventually(what: string, look: () => unknown): Promise<void> {
    let looks = 0
    async function lookAndRefresh() {
      if (++looks % 10 === 0) for (const app of apps) void app.collaboration.mesh?.refresh()
      return look()
    }
    await until(what, lookAndRefresh, PATIENCE).catch((error) => {
      const states = apps.map(({ notes, diagnostics, collaboration }) => ({
        notes,
        diagnostics: [...new Set(diagnostics)],
        sync: collaboration.mesh?.status(),
        refused: collaboration.mesh?.quarantine().map(({ reason }) => reason),
      }))
      throw new Error(`${error.message}\n${JSON.stringify(states, null, 1)}`)
    })
  }

  async function run(app: OpenApp): Promise<void> {
    await app.status()
    await app.runtime.start()
    await eventually('the Mesh runs', () => app.collaboration.mesh?.started)
  }

  async function approve() {
    const device = devices.addDevice()
    const requestId = await devices.requestJoin(device)
    await owner.collaboration.approvals.approveSharingJoin(requestId)
    await device.completeJoin(requestId)
    const app = await new OpenApp(device).open()
    apps.push(app)
    return app
  }

  async function bootstrap(app: OpenApp): Promise<OpenApp> {
    const running = app.collaboration.bootstrap.bootstrapSharedWorkspace()
    await Promise.all([
      running,
      eventually('the first data', () => !app.collaboration.bootstrap.requiresSharedBootstrap),
    ])
    await eventually(
      'the end of the approval',
      () => owner.collaboration.mesh?.transfers.countIncomplete() === 0,
    )
    return app
  }

  const allHold = (holders: OpenApp[], notes: string[]) =>
    eventually(`all hold ${notes}`, () =>
      holders.every((app) => isDeepStrictEqual(app.notes, notes.toSorted())),
    )

  owner.version = 'first'
  await run(await owner.open())
  owner.store.create('notes', { id: 'early' })
  return {
    devices,
    owner,
    eventually,
    run,
    approve,
    bootstrap,
    allHold,
    join: () => approve().then(bootstrap),
  }
}
