/*
 * Takes a picture of each wanted scene in four looks, two widths by two colour schemes, with one
 * browser for all.
 */
import { mkdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openStage } from './browser.ts'
import { scenes } from './scenes.ts'

// node shell/testing/screenshots.ts [folder] [part of a scene's name]
const folder = process.argv[2] ?? join(tmpdir(), 'quorlin-screenshots')
/**
 * Without a second argument the empty string matches every name.
 */
const wanted = Object.entries(scenes).filter(([name]) => name.includes(process.argv[3] ?? ''))
const looks = [1320, 900].flatMap((width) =>
  (['light', 'dark'] as const).map((colorScheme) => ({
    colorScheme,
    viewport: { width, height: width === 900 ? 600 : 860 },
  })),
)

await mkdir(folder, { recursive: true })
const stage = await openStage()
try {
  // The looks run side by side in tabs of their own, while each tab plays its scenes in turn.
  await Promise.all(
    looks.map(async (look) => {
      const { page, play } = await stage.openTab(look)
      for (const [name, scene] of wanted) {
        await play(scene)
        // Late texts and toasts have arrived by then.
        await page.waitForTimeout(600)
        // For example `app-running.light.1320.png`.
        const file = `${name.replaceAll(' ', '-')}.${look.colorScheme}.${look.viewport.width}.png`
        await page.screenshot({ path: join(folder, file) })
      }
    }),
  )
} finally {
  // Runs after a failed scene too, so the browser and servers don't linger.
  await stage.close()
}
console.log(`${wanted.length * looks.length} pictures in ${folder}`)
