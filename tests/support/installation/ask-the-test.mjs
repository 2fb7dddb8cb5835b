// Runs in the place of a program: sends its name and arguments to the test, and ends as the test says.
import { connect } from 'node:net'
import { json } from 'node:stream/consumers'

const [socketPath, ...call] = process.argv.slice(2)
const socket = connect(socketPath)
socket.write(`${JSON.stringify(call)}\n`)
const { status = 0, output = '' } = await json(socket)
process.stdout.write(output)
process.exitCode = status
