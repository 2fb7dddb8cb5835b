import type { TestContext } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { until } from '../../../tests/support/until.ts'
import { type Device, SharingDevices } from '../../membership/testing/sharing-devices.ts'
import { OpenApp } from './open-app.ts'

/** `PATIENCE`, in seconds, makes a test that is stuck tell its state sooner. */
const PATIENCE = { seconds: Number(process.env.PATIENCE ?? 240), every: 50 }

/** An owner whose app runs and holds one note, with ways to bring other devices in. It uses Iroh: enter the closed world. */
export async function shareApp(t: TestContext) {
  const devices = await SharingDevices.start()
  const owner = new OpenApp(devices.owner)
  const apps = [owner]
  t.after(async () => {
    await Promise.all(apps.map((app) => app.close()))
    await devices.dispose()
  })

  async function eventually(what: string, look: () => unknown): Promise<void> {
    await until(what, look, PATIENCE).catch((error) => {
      const states = apps.map((app) => app.describe())
      throw new Error(`${error.message}\n${JSON.stringify(states, null, 1)}`)
    })
  }

  async function run(app: OpenApp): Promise<void> {
    await app.status()
    await app.life.start()
    await eventually('the Mesh runs', () => app.collaboration.mesh?.life.started)
  }

  /** Copies the device as it is now. What this returns puts it back, and leaves it closed. */
  async function backUp(app: OpenApp): Promise<() => Promise<void>> {
    await app.close()
    const putBack = app.backUp()
    await run(await app.open())
    return async () => {
      await app.close()
      await putBack()
    }
  }

  async function approve() {
    const device = devices.addDevice()
    const requestId = await devices.requestJoin(device)
    await owner.collaboration.approveSharingJoin(requestId)
    return enter(device, requestId)
  }

  /** Opens the app of an approved request, without starting it. */
  async function enter(device: Device, requestId: string) {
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

  /** Takes a Recovery point on the owner's device, which restarts its app. */
  async function capture(): Promise<string> {
    const { id } = await owner.recovery.capture()
    await owner.life.settled()
    await owner.collaboration.connected()
    return id
  }

  async function publish(version: string, present: OpenApp[]): Promise<void> {
    owner.version = version
    const shape = await owner.collaboration.publishSharingShape()
    const runsIt = ({ device }: OpenApp) =>
      owner.collaboration.mesh?.shapes.activeForPeer(device.deviceId, shape)
    await eventually(`the ${version} version`, () => present.every(runsIt))
  }

  const restoreEnded = () =>
    eventually('the end of the restore', () =>
      apps.every(
        ({ collaboration, notes }) => !notes || collaboration.mesh?.generationJobs.incomplete().length === 0,
      ),
    )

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
    backUp,
    approve,
    enter,
    bootstrap,
    capture,
    publish,
    restoreEnded,
    allHold,
    join: () => approve().then(bootstrap),
  }
}
