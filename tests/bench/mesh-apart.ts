/*
 * Gives a served app its own worker thread and a joining mesh device its own child process. Both
 * are started from this same module, and the bottom branch picks the role: a worker serves a store
 * and posts its address, a child process runs the joiner. The parent hears from the child twice,
 * first a sign that it has started, then its longest block.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { Device } from '../../host/membership/testing/sharing-devices.ts'
import { MeshDevice, type ServedApp } from '../../host/mesh/testing/mesh-device.ts'
import { overIroh } from '../../host/mesh/testing/mesh-group.ts'
import { type ServeOptions, serveStore } from '../../runtime/app-sync/testing/served-store.ts'
import { watchLoop } from './timing.ts'

// Takes an app or another device off the main loop that is measured. The file is also their thread's and process's program.

export async function serveInThread(name: string, options: ServeOptions): Promise<ServedApp> {
  const worker = new Worker(import.meta.filename, { workerData: { name, options } })
  const [address] = await once(worker, 'message')
  return { ...address, stop: async () => void (await worker.terminate()) }
}

/** `longestBlock` resolves when the device has its first data. */
export async function startJoiner(root: string, connectUrl: string) {
  const child = fork(import.meta.filename, [root, connectUrl])
  const ended = once(child, 'exit')
  const answer = async () => {
    // Without the race, a child that ends before it has sent anything would leave the caller
    // waiting for good. `ended` is shared with the disposal, so it is listened for only once.
    const [message] = await Promise.race([once(child, 'message'), ended.then(() => [null])])
    if (message === null) throw new Error('The joining device has ended')
    return message
  }
  // This takes the 'started' message, so the next `answer()` gets the number.
  await answer()
  return {
    longestBlock: answer() as Promise<number>,
    async [Symbol.asyncDispose]() {
      child.kill('SIGKILL')
      await ended
    },
  }
}

async function runJoiner(root: string, baseUrl: string): Promise<void> {
  const device = new MeshDevice(new Device(root, { baseUrl }), { ...overIroh, now: Date.now })
  device.joining = true
  device.serve = serveInThread
  await device.start({ live: false })
  // The watch begins after the start, so blocks during start-up don't count.
  const longestBlock = watchLoop()
  process.send!('started')
  await once(device.mesh, 'operations')
  process.send!(longestBlock())
}

if (!isMainThread) {
  const { url, token } = await serveStore(workerData.name, workerData.options)
  parentPort!.postMessage({ url, token })
} else if (import.meta.main) {
  await runJoiner(process.argv[2]!, process.argv[3]!)
}
