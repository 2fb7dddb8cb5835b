import { commands, files, longestBlock, openingAnApp } from '../host/runtime/bench.ts'
import { appliedOperations, catchUp, localWrites, snapshot, writeToEvent } from '../runtime/app-sync/bench.ts'
import { callRoundTrip, startAndSwitch } from '../tests/application-bench.ts'

/** One line for each thing that a person waits for. Machines differ: compare ratios within one run. */
const measures = [
  startAndSwitch,
  callRoundTrip,
  openingAnApp,
  commands,
  files,
  longestBlock,
  localWrites,
  appliedOperations,
  snapshot,
  catchUp,
  writeToEvent,
]

const only = process.argv[2]
for (const measure of measures) {
  if (only === undefined || measure.name === only) console.log(await measure())
}
