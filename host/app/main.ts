import { createDesktop } from '../../platform/desktop/create-desktop.ts'
import { PRODUCT_NAME, PRODUCT_VERSION } from '../core/product.ts'
import { launch } from './start/launch.ts'
import { locate } from './start/locations.ts'

const locations = locate(import.meta.filename)
const desktop = createDesktop({
  name: PRODUCT_NAME,
  version: PRODUCT_VERSION,
  packaged: locations.packaged,
  resourcesDirectory: locations.resources,
})
await launch(desktop, locations, async () => (await import('./start/start.ts')).start)
