import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { probeHttpHealth } from '../../host/runtime/processes/http-health.ts'
import type { WorkspacePaths } from '../../host/workspaces/paths.ts'
import type { Installation } from '../support/closed-world.ts'
import { until } from '../support/until.ts'
import type { Point, Screen } from './screen.ts'

/** In the app's own margin, whether it fills a window or only the preview. */
export const IN_THE_APP: Point = [1250, 800]

export const cssColour = (colour: number) => `#${colour.toString(16).padStart(6, '0')}`

export interface MarkedApp {
  name: string
  colour: number
  paths: WorkspacePaths
}

/** The blank app, whose React tree paints a background by which it is recognised on the screen. */
export async function addMarkedApp(quorlin: Installation, name: string, colour: number): Promise<MarkedApp> {
  const paths = await quorlin.addApp({ name })
  const file = join(paths.sourceDir, 'src', 'App.tsx')
  const style = `style={{ background: '${cssColour(colour)}', maxWidth: 'none' }}`
  writeFileSync(file, readFileSync(file, 'utf8').replace('<main ', `<main ${style} `))
  return { name, colour, paths }
}

export function painted(screen: Screen, { name, colour }: MarkedApp): Promise<number> {
  return screen.shows(`${name} to be painted`, IN_THE_APP, (seen) => seen === colour)
}

/** Resolves with the time of the first answer. */
export async function answering(port: number): Promise<number> {
  await until('the server to answer', () => probeHttpHealth(`http://127.0.0.1:${port}/`), {
    every: 15,
    seconds: 300,
  })
  return performance.now()
}
