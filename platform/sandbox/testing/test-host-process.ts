import { describeSandbox, loadTestLibrary } from './test-guest.ts'

// A host that tells which rows its guest has written for good, until somebody kills it.
const [home, name] = process.argv.slice(2) as [string, string]
const library = await loadTestLibrary(home)
const sandbox = await library.Sandbox.create(await describeSandbox(library, home, name))
const writer = `
import os
rows = os.open('/state/rows', os.O_CREAT | os.O_WRONLY | os.O_APPEND)
for number in range(10**9):
    os.write(rows, f'{number}\\n'.encode()); os.fsync(rows); print(number, flush=True)`
const stream = await sandbox.execStreamWith('/usr/bin/python3', { args: ['-c', writer, name] })
for await (const event of stream) if (event.type === 'stdout') process.stdout.write(event.data)
