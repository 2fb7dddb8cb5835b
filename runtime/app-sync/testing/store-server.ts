import { type ServedStore, type ServeOptions, serveStore } from './served-store.ts'

let served: ServedStore | undefined

// An app's server for tests that kill it. It is told which store to serve next, and answers with its address.
process.on('message', async (message) => {
  const { name, ...options } = message as ServeOptions & { name: string }
  await served?.stop()
  served = await serveStore(name, options)
  const { store, url } = served
  // As many apps do at their start.
  if (!store.get('settings', 'main')) store.create('settings', { id: 'main', writtenBy: name })
  process.send?.(url)
})
process.once('disconnect', () => process.exit())
