// Plain JavaScript for the machine's own Node: it brings the packages, Node 26 among them, that all else needs.
import { buildApplication } from './application-build.mjs'
import { doctorHasPassed, examineComputer, examineInPassing, guestsOf } from './doctor.mjs'
import { installNodePackages } from './node-packages.mjs'
import { runScript, SetupFailure } from './programs.mjs'
import { isRunning } from './running-application.mjs'
import {
  APPLICATION_PACKAGES,
  BENCH_PACKAGES,
  installSystemPackages,
  NODE_PACKAGES,
  TEST_PACKAGES,
} from './system-packages.mjs'

export const NO_DISPLAY = 'Quorlin opens a window, and this session has no display.'

/** Tells whether any of the system's packages was installed. */
function installPackages(systemPackages) {
  // An ordinary user is told at once what to install by hand. Root's apt needs a network, which npm misses sooner.
  const isRoot = process.getuid?.() === 0
  if (!isRoot) installSystemPackages(systemPackages)
  installNodePackages()
  return isRoot && installSystemPackages(systemPackages)
}

function prepareToRun(name) {
  if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
    throw new SetupFailure(NO_DISPLAY)
  }
  const installed = installPackages(APPLICATION_PACKAGES)
  const examine = () => examineComputer(guestsOf(name))
  const built = buildApplication(examine)
  if (!built && (installed || !doctorHasPassed())) examine()
  // Nothing else is printed before the window is there, seconds later.
  console.log('Starting Quorlin…')
}

/** A build would replace the page, the workers and the sandbox's parts under an application that runs from there. */
function prepareToStart() {
  if (!isRunning()) return prepareToRun('Quorlin')
  console.log(
    'Starting Quorlin as it was last built, since one is running already. To start what has changed since, quit that one first.',
  )
}

function prepareToTest() {
  installPackages([...APPLICATION_PACKAGES, ...TEST_PACKAGES])
  if (!buildApplication(examineInPassing)) examineInPassing()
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
  installPackages(APPLICATION_PACKAGES)
  buildApplication(examineInPassing)
}

const goals = {
  start: prepareToStart,
  // A run from the sources has data of its own.
  dev: () => prepareToRun('quorlin'),
  test: prepareToTest,
  bench: prepareToMeasure,
  package: prepareToPackage,
  tools: () => installPackages(NODE_PACKAGES),
}

export function reach(goal = 'start') {
  // By themselves npm and apt wait for minutes before they say that the network has gone, as during the image's build.
  process.env.npm_config_fetch_retry_mintimeout ??= '500'
  process.env.npm_config_fetch_retry_maxtimeout ??= '3000'
  process.env.RES_OPTIONS ??= 'timeout:2 attempts:2'
  try {
    goals[goal]()
  } catch (error) {
    console.error(explain(error))
    process.exit(1)
  }
}

function explain(error) {
  if (error instanceof SetupFailure) return error.message
  if (error?.code === 'ENOSPC') return 'The disk is full. Free up some space, then start again.'
  if (error?.code === 'EROFS') {
    return `The disk is read-only. Make it writable, then start again:\n  ${error.path}`
  }
  return `The set-up failed: ${error?.message ?? error}`
}
