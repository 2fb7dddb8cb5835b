// Runs on the person's computer, before a packaged file's first start. It names what is missing and installs nothing.
import { APPLICATION_PACKAGES, installSystemPackages } from '../setup/system-packages.mjs'

try {
  installSystemPackages(
    APPLICATION_PACKAGES.filter(({ onlyToBuild }) => !onlyToBuild),
    false,
  )
} catch (error) {
  console.error(error.message)
  process.exit(1)
}
