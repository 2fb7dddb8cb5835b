import { enableCompileCache } from 'node:module'
import { join } from 'node:path'

// Compiling the whole application anew at every start can be felt. Where this folder can't be written, it is.
enableCompileCache(join(import.meta.dirname, '.compiled'))
await import('./application.mjs')
