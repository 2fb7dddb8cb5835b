import packageFile from '../../package.json' with { type: 'json' }
import { createDesktop } from '../../platform/desktop/create-desktop.ts'
import { launch } from './start/launch.ts'
import { locate } from './start/locations.ts'

const locations = locate(import.meta.filename)
const desktop = createDesktop({
  name: 'Quorlin',
  version: packageFile.version,
  packaged: locations.packaged,
  resourcesDirectory: locations.resources,
})
await launch(desktop, locations, async () => (await import('./start/start.ts')).start)
