import { join } from 'node:path'

/** Where the assistant's files that belong to no single app lie below the data root. */
export function agentPaths(globalRoot: string) {
  const agentDir = join(globalRoot, 'agent')
  return {
    agentDir,
    skillsDir: join(agentDir, 'skills'),
    engineDir: join(agentDir, 'engines'),
    accountsDir: join(agentDir, 'accounts'),
    apiKeysPath: join(agentDir, 'api-keys.json'),
    authModesPath: join(agentDir, 'provider-connections.json'),
  }
}

export type AgentPaths = ReturnType<typeof agentPaths>
