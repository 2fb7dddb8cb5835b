// Plain JavaScript for the machine's own Node: it brings the packages, Node 26 among them, that all else needs.
import { buildApplication } from './setup/application-build.mjs'
import { doctorHasPassed, runDoctor } from './setup/doctor.mjs'
import { installNodePackages } from './setup/node-packages.mjs'
import { runScript, SetupFailure } from './setup/programs.mjs'
import {
  APPLICATION_PACKAGES,
  BENCH_PACKAGES,
  installSystemPackages,
  TEST_PACKAGES,
} from './setup/system-packages.mjs'

function prepareToRun() {
  if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
    throw new SetupFailure('Quorlin opens a window, and this session has no display.')
  }
  installNodePackages()
  const installed = installSystemPackages(APPLICATION_PACKAGES)
  const built = buildApplication()
  if (!installed && !built && doctorHasPassed()) return
  // The window opens all the same, and tells the person too.
  const problem = runDoctor()
  if (problem) console.error(problem)
}

function prepareToTest() {
  installNodePackages()
  installSystemPackages([...APPLICATION_PACKAGES, ...TEST_PACKAGES])
  buildApplication()
  const problem = runDoctor()
  if (problem) throw new SetupFailure(problem)
  if (!runScript('tests/support/pinned-engines.ts')) {
    throw new SetupFailure(
      'The coding engines that the tests run could not be fetched. The reason stands above.',
    )
  }
}

function prepareToMeasure() {
  prepareToTest()
  installSystemPackages(BENCH_PACKAGES)
}

function prepareToPackage() {
  installNodePackages()
  installSystemPackages(APPLICATION_PACKAGES)
  buildApplication()
}

const goals = {
  start: prepareToRun,
  dev: prepareToRun,
  test: prepareToTest,
  bench: prepareToMeasure,
  package: prepareToPackage,
  tools: installNodePackages,
}

try {
  goals[process.argv[2] ?? 'start']()
} catch (error) {
  console.error(
    error instanceof SetupFailure ? error.message : `The set-up failed: ${error?.message ?? error}`,
  )
  process.exit(1)
}
