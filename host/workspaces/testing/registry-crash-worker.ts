/*
 * Takes one workspace after another through create, trash, restore, trash and permanent deletion,
 * and prints `ready` once the registry is built, before the first change.
 */
import { WorkspaceRegistry } from '../registry/workspace-registry.ts'

/** Changes a registry without end, until the test kills it. */
const [globalRoot, templateDir] = process.argv.slice(2) as [string, string]
const registry = new WorkspaceRegistry({ globalRoot, templateDir })
process.stdout.write('ready\n')
for (;;) {
  const { localWorkspaceId } = await registry.create({ name: 'Short-lived' })
  registry.trash(localWorkspaceId)
  registry.restore(localWorkspaceId)
  registry.trash(localWorkspaceId)
  await registry.permanentlyDelete(localWorkspaceId)
}
