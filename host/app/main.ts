import { setImmediate } from 'node:timers/promises'
import { createDesktop } from '../../platform/desktop/create-desktop.ts'
import { PRODUCT_NAME, PRODUCT_VERSION } from '../core/product.ts'
import { prepareAhead } from '../runtime/setup/setup-ahead.ts'
import { launch } from './start/launch.ts'
import { locate, runtimeLocations } from './start/locations.ts'

const locations = locate(import.meta.filename)
const desktop = createDesktop({
  name: PRODUCT_NAME,
  version: PRODUCT_VERSION,
  packaged: locations.packaged,
  resourcesDirectory: locations.resources,
})
void launch(desktop, locations, async (dataRoot) => {
  prepareAhead(runtimeLocations(locations, dataRoot))
  // What that starts comes first: the larger this process has grown, the longer it takes to start another.
  await setImmediate()
  const { start } = await import('./start/start.ts')
  return start
})
