/*
 * Times how soon the models can be listed after a start. A first run adds an app, waits until it
 * is live and stores a key for each provider, then quits; only the second start is timed. The page
 * and the list are both counted from the same moment, so the difference between them is what the
 * list adds.
 */
import { PROVIDER_IDS } from '../../host/assistant/engines/engine-catalog.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { pinnedEngineVariables } from '../support/pinned-engines.ts'
import { inOwnProcess } from './own-process.ts'

export function modelList(): string {
  return inOwnProcess(import.meta.filename)
}

async function measure(): Promise<string> {
  const world = await enterClosedWorld()
  // Without another endpoint, Claude Code would first wait for its maker's, which the world doesn't have.
  const environment = { ...pinnedEngineVariables(), QUORLIN_MODEL_URL: 'http://127.0.0.1:9' }
  await using quorlin = await world.install({ environment })
  await quorlin.addApp({ name: 'Plants' })
  await quorlin.start()
  await quorlin.appIsLive()
  for (const provider of PROVIDER_IDS) await quorlin.call('auth-set-key', { provider, key: 'made-up-key' })
  await quorlin.quit()

  const start = performance.now()
  const seconds = () => ((performance.now() - start) / 1000).toFixed(2)
  await quorlin.start()
  const page = seconds()
  const { models } = await quorlin.call('models')
  return `models: ${seconds()} s from the start to ${models.length} models of both engines; the page came after ${page} s`
}

if (import.meta.main) {
  console.log(await measure())
  // By now `measure` has disposed its installation, so the exit cuts off nothing that it still had
  // to do.
  process.exit(0)
}
