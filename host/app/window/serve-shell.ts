import { createServer } from 'vite'

const [shellFolder = '.', port = '0'] = process.argv.slice(2)

const server = await createServer({
  root: shellFolder,
  server: { host: '127.0.0.1', port: Number(port), strictPort: port !== '0' },
})
await server.listen()
const address = server.httpServer?.address()
if (address === null || typeof address !== 'object') throw new Error('The shell page server has no port')
console.log(`SHELL_DEV_READY:http://127.0.0.1:${address.port}/`)

// Killed, the application can't end this process, which would keep the port from its next start.
const application = process.ppid
setInterval(() => {
  if (process.ppid !== application) process.exit()
}, 1000).unref()
