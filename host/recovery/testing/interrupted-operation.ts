import { createHook } from 'node:async_hooks'
import { join } from 'node:path'
import { openRecoverableApp, type RecoverableApp } from './recoverable-app.ts'

export const ARCHIVE_PASSWORD = 'secret'

export const OPERATIONS = {
  capture: ({ recovery }: RecoverableApp) => recovery.capture(),
  restore: ({ recovery }: RecoverableApp) => recovery.restore('target'),
  import: ({ recovery }: RecoverableApp, dataRoot: string) =>
    recovery.import(join(dataRoot, 'archive'), ARCHIVE_PASSWORD),
}

export type OperationName = keyof typeof OPERATIONS

// As a child process: node interrupted-operation.ts <data root> <operation> <n>
// It kills itself at the operation's n-th file system request, or prints how many there were. Counting them
// instead of milliseconds spreads the kills over the operation however slow the machine is.
if (import.meta.main) {
  const [dataRoot, name, killAt] = process.argv.slice(2) as [string, OperationName, string]
  await using app = await openRecoverableApp(dataRoot)
  let steps = 0
  const hook = createHook({
    init(_id, type) {
      if (type.startsWith('FSREQ') && ++steps === Number(killAt)) process.kill(process.pid, 'SIGKILL')
    },
  }).enable()
  await OPERATIONS[name](app, dataRoot)
  hook.disable()
  console.log(steps)
}
