/** Runs in the main process and in the page, and tells of every pause of the event loop. */
export function reportBlocks(tell: (line: string) => void = console.log) {
  // On a busy machine a pause may be the scheduler's: the thread's processor time tells the two apart.
  const processorTime = () => {
    const { user = 0, system = 0 } = globalThis.process?.threadCpuUsage() ?? {}
    return (user + system) / 1000
  }
  let last = performance.now()
  let lastUsed = processorTime()
  const timer: unknown = setInterval(() => {
    const block = performance.now() - last - 4
    if (block > 5) tell(`[block] ${block} [used] ${processorTime() - lastUsed}`)
    last = performance.now()
    lastUsed = processorTime()
  }, 4)
  ;(timer as Partial<NodeJS.Timeout>).unref?.()
  return () => clearInterval(timer as NodeJS.Timeout)
}

const probe = `import { isMainThread } from 'node:worker_threads'
  if (isMainThread && process.argv.length === 2) (${reportBlocks})()`

/** The environment in which an installation's main process reports its blocks. */
export const BLOCK_PROBE = { NODE_OPTIONS: `--import=data:text/javascript;base64,${btoa(probe)}` }

export function largest(figure: 'block' | 'used', output: string): string {
  const times = output.matchAll(new RegExp(`\\[${figure}\\] ([\\d.]+)`, 'g')).map(([, time]) => Number(time))
  return `${Math.round(Math.max(0, ...times))} ms`
}

export const longestBlockIn = (output: string) =>
  `${largest('block', output)} (processor time ${largest('used', output)})`
