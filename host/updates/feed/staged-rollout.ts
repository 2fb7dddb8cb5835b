import { randomInt } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'

/** A number from 0 to 99, drawn once for the installation: a rollout that grows never loses one that it had. */
async function rolloutDraw(path: string): Promise<number> {
  const kept = await readFile(path, 'utf8').catch(() => '')
  if (/^\d\d?$/.test(kept)) return Number(kept)
  const draw = randomInt(100)
  await writeFileAtomic(path, String(draw))
  return draw
}

export async function isInRollout(stagingPercentage: number, drawPath: string): Promise<boolean> {
  return stagingPercentage === 100 || (await rolloutDraw(drawPath)) < stagingPercentage
}
