/*
 * Times snapshots of a page with 3,000 elements: a link, a field and a button in each of 1,000
 * rows. The first run also opens the window and loads the page, so it is reported apart from the
 * median of the later ones. The page measures its own longest pause and writes it into its first
 * paragraph, where the last snapshot picks it up.
 */
import assert from 'node:assert/strict'
import { median, milliseconds, watchLoop } from '../../../../tests/bench/timing.ts'
import { toolResultText } from '../../tools/guest-tool.ts'
import { openPreview } from './open-preview.ts'

const RUNS = 7

/** It shows the longest gap between two of its timers, from its first snapshot on. */
const PAGE = `<!doctype html><p id="block">0</p>
  ${'<div><a href="#">Fern</a> <input placeholder="Room"> <button>Water</button></div>'.repeat(1000)}
  <script>
    let last = performance.now()
    setInterval(() => {
      const gap = Math.round(performance.now() - last)
      if (window.__quorlinPreviewRefs && gap > Number(block.textContent)) block.textContent = gap
      last = performance.now()
    }, 4)
  </script>`

export async function previewSnapshot(): Promise<string> {
  let url = ''
  // Passed as a callback because the server comes from the opened preview, so its address is known
  // only afterwards.
  await using opened = openPreview(() => url)
  url = (
    await opened.around.serve((_, response) => response.setHeader('content-type', 'text/html').end(PAGE))
  ).url
  let text = ''
  async function snapshot(): Promise<void> {
    const result = await opened.preview.run({})
    text = toolResultText(result)
    assert(!result.isError, text)
  }

  const first = await milliseconds(snapshot)
  // Begun after the first snapshot, so that opening the window doesn't count.
  const longestBlock = watchLoop()
  const later: number[] = []
  while (later.length < RUNS) later.push(await milliseconds(snapshot))
  const block = longestBlock()
  const pageBlock = /Visible text:\n(\d+)/.exec(text)?.[1]
  return `preview: ${median(later).toFixed(0)} ms for a snapshot of 3,000 elements, ${first.toFixed(0)} ms for the first with its window; longest block of the main loop ${block} ms, of the page ${pageBlock} ms`
}
