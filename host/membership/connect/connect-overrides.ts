import { join } from 'node:path'
import { z } from 'zod'
import { readJsonFile } from '../../core/files/json-file.ts'
import { PRODUCT_APP_ID } from '../../core/product.ts'

const identitySchema = z.object({ appId: z.string().regex(/^[A-Za-z0-9.-]+$/) })

/**
 * Whether the environment and settings files may point this build at other services. The product itself never
 * allows it: a variable must not be enough to send someone's keys elsewhere.
 */
export function connectOverridesAllowed(build: { packaged: boolean; resourcesPath: string }): boolean {
  if (!build.packaged) return true
  try {
    const identity = readJsonFile(join(build.resourcesPath, 'quorlin-identity.json'), identitySchema)
    return identity !== null && identity.appId !== PRODUCT_APP_ID
  } catch {
    // An identity that can't be read names no other application.
    return false
  }
}
