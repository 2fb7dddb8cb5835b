/*
 * Runs the benchmarks of the whole project in the order of the list and prints the line that each
 * gives. An argument picks a single one by the name of its function, such as `localWrites`;
 * renaming a function therefore changes what has to be typed.
 */
import { previewSnapshot } from '../host/assistant/preview/testing/bench.ts'
import { publishingAShape, receivingAShape } from '../host/collaboration/shapes/testing/bench.ts'
import { envelopes, loadingAnAuthority } from '../host/membership/testing/bench.ts'
import { chunkStore, recoveryPoint, recoveryStatus } from '../host/recovery/testing/bench.ts'
import { commands, diskCapture, files, longestBlock, openingAnApp } from '../host/runtime/testing/bench.ts'
import {
  appliedOperations,
  catchUp,
  localWrites,
  snapshot,
  writeToEvent,
} from '../runtime/app-sync/testing/bench.ts'
import { callRoundTrip, startAndSwitch } from '../tests/bench/application.ts'
import { chat } from '../tests/bench/chat.ts'
import { streamingAnswer } from '../tests/bench/chat-page.ts'
import { connections } from '../tests/bench/connections.ts'
import { endurance } from '../tests/bench/endurance.ts'
import { idleShared } from '../tests/bench/idle-shared.ts'
import { joining } from '../tests/bench/joining.ts'
import { mesh } from '../tests/bench/mesh.ts'
import { modelList } from '../tests/bench/model-list.ts'
import { newApp } from '../tests/bench/new-app.ts'
import { packagedFile } from '../tests/bench/packaged-file.ts'

/** One line for each thing that a person waits for. Machines differ: compare ratios within one run. */
const measures = [
  startAndSwitch,
  newApp,
  modelList,
  packagedFile,
  callRoundTrip,
  openingAnApp,
  commands,
  files,
  diskCapture,
  longestBlock,
  previewSnapshot,
  connections,
  chunkStore,
  recoveryPoint,
  recoveryStatus,
  localWrites,
  appliedOperations,
  snapshot,
  catchUp,
  writeToEvent,
  chat,
  envelopes,
  loadingAnAuthority,
  publishingAShape,
  receivingAShape,
  joining,
  mesh,
  streamingAnswer,
  idleShared,
  endurance,
]

const only = process.argv[2]
const chosen = measures.filter(({ name }) => only === undefined || name === only)
// One at a time, so that no measure competes with another for the disk and the processor. `await`
// takes plain strings and promises alike.
for (const measure of chosen) console.log(await measure())
// Only a name that matches nothing leads here. Setting the exit code, rather than exiting, lets
// the message be written out first.
if (chosen.length === 0) {
  console.error(`There is no "${only}" among ${measures.map(({ name }) => name).join(', ')}`)
  process.exitCode = 1
}
