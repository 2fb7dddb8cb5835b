/*
 * Scenes of the Recovery tab, for an owner, a member and a host without Recovery. `tab` supplies
 * the answers and walks to the tab, then runs the steps of the single scene. The sample points are
 * shared between scenes, and some code picks them by position.
 */
import type { Page } from 'playwright-core'
import type { RecoveryStatus } from '../../host/core/records/recovery-records.ts'
import { samplePoint, sampleRecovery } from './sample-recovery.ts'
import type { Scene } from './scenes.ts'

/**
 * The order counts: the first point also supplies the last successful time in `sampleRecovery`,
 * the second dates the checkpoint, and `slice(2, 3)` hands the member just the automatic one.
 */
const points = [
  samplePoint({ createdAt: new Date().toISOString() }),
  samplePoint({ kind: 'pre-destructive', missingFiles: 2 }),
  samplePoint({ kind: 'automatic', tier: 'daily' }),
  samplePoint({ kind: 'unknown', damaged: 'This Recovery point is damaged, so it cannot be restored' }),
]

const checkpoints = [
  {
    id: 'checkpoint-000001',
    num: 1,
    label: 'before selecting Paper',
    auto: true,
    createdAt: points[1]!.createdAt,
  },
]

function tab(status: RecoveryStatus, steps?: Scene['steps']): Scene {
  return {
    app: '/',
    answers: {
      recoveryStatus: { value: status },
      checkpointsList: { value: checkpoints },
      recoveryExport: 'never',
    },
    // Waiting for the heading ensures that the tab has drawn its content before a scene's own
    // steps look for buttons or fields.
    async steps(page) {
      await page.getByRole('button', { name: 'Settings', exact: true }).click()
      await page.getByRole('tab', { name: 'Recovery & checkpoints' }).click()
      await page.getByText('Automatic Recovery', { exact: true }).waitFor()
      await steps?.(page)
    },
  }
}

/**
 * Fills every field with that placeholder with the same text, then submits by keyboard. The
 * progress event is sent by hand because the export itself is left unanswered: 1,500,000 of
 * 2,147,483,648 bytes, less than a tenth of a percent.
 */
async function exportFirstPoint(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Export' }).first().click()
  for (const field of await page.getByPlaceholder('recovery password').all()) await field.fill('secret')
  await page.keyboard.press('Enter')
  await page.evaluate(() => {
    const bytes = { completedBytes: 1_500_000, totalBytes: 2 ** 31 }
    scriptedHost.send('onRecoveryProgress', { operation: 'export', phase: 'exporting', ...bytes })
  })
}

export const recoveryScenes = {
  'recovery points': tab(sampleRecovery({ points })),
  'recovery of a member': tab(sampleRecovery({ role: 'member', points: points.slice(2, 3) })),
  'recovery unavailable': tab({
    available: false,
    error: 'Complete Recovery requires the secure VM runtime',
  }),
  'recovery export': tab(sampleRecovery({ points }), exportFirstPoint),
  'recovery limit': tab(sampleRecovery(), async (page) => {
    await page.getByLabel('Recovery storage limit').selectOption('Custom…')
    await page.getByLabel('Storage limit in GB').fill('0.5')
  }),
} satisfies Record<string, Scene>
