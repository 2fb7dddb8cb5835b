import { join } from 'node:path'
import { agentPaths } from '../agent-paths.ts'
import { ModelService, type ModelServiceOptions } from '../model-service.ts'
import { createProviderCredentialStore, type ProviderCredentialOptions } from '../provider-credentials.ts'

const invert = (bytes: Uint8Array) => Buffer.from(bytes.map((byte) => ~byte))

/** Hides a text well enough that a search for it finds nothing. */
export const testKeyring: ProviderCredentialOptions['keyring'] = {
  encryptString: async (text) => invert(Buffer.from(text)),
  decryptString: async (sealed) => invert(sealed).toString(),
}

/** A service on a test's own folder. It sees no engine, key or sign-in of this machine. */
export function createTestModelService(globalRoot: string, options: Partial<ModelServiceOptions> = {}) {
  return new ModelService({
    globalRoot,
    userHome: join(globalRoot, 'home'),
    hostEnv: {},
    credentials: createProviderCredentialStore(agentPaths(globalRoot).apiKeysPath, { keyring: testKeyring }),
    onDiagnostic() {},
    ...options,
  })
}
