import { abortError, hasErrorCode } from '../../core/coded-error.ts'
import type { AssistantService, HostAction } from '../assistant-service.ts'
import type { DesignPack } from './design-catalog.ts'
import type { DesignTransition } from './design-transition.ts'
import { designMigrationFindings } from './migration-checks.ts'
import { stagedDifferences } from './migration-files.ts'
import { correctionAction, migrationAction } from './migration-prompts.ts'
import type { ReversibleChange } from './reversible-change.ts'

export interface Migration {
  root: string
  pack: DesignPack
  transition: DesignTransition
  assistant: Pick<AssistantService, 'promptHostAction'> | null
  change: Pick<ReversibleChange, 'proceed' | 'isCurrent'>
}

/** Has the agent rewrite the app. A Theme is in place already, so it can do without. */
export async function promptDesignMigration(migration: Migration): Promise<void> {
  const { root, pack, transition, assistant, change } = migration
  if (!assistant) {
    if (transition.fullMigration) throw new Error('Design migration assistant is unavailable')
    return
  }
  try {
    const differing = pack.kind === 'theme' ? stagedDifferences(root) : []
    await takeTurn(assistant, migrationAction(transition.sourceLabel, pack, differing), change)
  } catch (error) {
    if (transition.fullMigration || !hasErrorCode(error, 'NO_MODEL_PROVIDER')) throw error
  }
}

/** Checks the rewrite; the agent gets one turn to correct it. */
export async function completeMigrationChecklist({
  root,
  pack,
  assistant,
  change,
}: Migration): Promise<void> {
  const findings = designMigrationFindings(root, pack)
  if (findings.length === 0) return
  if (!assistant) throw new Error(`Migration checklist is incomplete: ${findings.join('; ')}`)
  await takeTurn(assistant, correctionAction(findings, pack), change)
  const remaining = designMigrationFindings(root, pack)
  if (remaining.length > 0)
    throw new Error(`Migration checklist remained incomplete: ${remaining.join('; ')}`)
}

/** A turn that fails has told the chat so, and the checks judge what it left. A stopped one ends the change. */
async function takeTurn(
  assistant: NonNullable<Migration['assistant']>,
  action: HostAction,
  change: Migration['change'],
): Promise<void> {
  await change.proceed()
  // The turn may have to wait, and somebody may replace the source meanwhile.
  const outcome = await assistant.promptHostAction({ ...action, isCurrent: () => change.isCurrent })
  if (outcome === 'stopped' || outcome === 'cut-off') throw abortError('The agent was stopped')
}
