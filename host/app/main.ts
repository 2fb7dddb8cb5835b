import { setImmediate } from 'node:timers/promises'
import { createDesktop } from '../../platform/desktop/create-desktop.ts'
import { PRODUCT_NAME, PRODUCT_VERSION } from '../core/product.ts'
import { prepareAhead } from '../runtime/setup/local-setup.ts'
import { startSourceWorkerAhead } from '../runtime/source/source-work.ts'
import { launch } from './start/launch.ts'
import { locate, runtimeLocations } from './start/locations.ts'

const locations = locate(import.meta.filename)
const desktop = createDesktop({
  name: PRODUCT_NAME,
  version: PRODUCT_VERSION,
  packaged: locations.packaged,
  resourcesDirectory: locations.resources,
})
// Not awaited: what it imports, once built, imports this module in turn, and the two would wait for each other.
void launch(desktop, locations, async (dataRoot) => {
  void prepareAhead(runtimeLocations(locations, dataRoot))
  startSourceWorkerAhead()
  // Lets its helpers start first: that takes longer once this process has loaded everything.
  await setImmediate()
  const { start } = await import('./start/start.ts')
  return start
})
