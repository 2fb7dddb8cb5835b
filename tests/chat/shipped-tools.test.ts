/*
 * Runs three tools in one turn of the built application, which reads a photo, a web page and a
 * skill's file, and checks the results that the model receives. The replies are queued before the
 * prompt, and the last request then holds the three results in the order of the calls.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import photon from '@silvia-odwyer/photon-node'
import { enterClosedWorld } from '../support/closed-world.ts'
import { ChatWindow, SMALL_APP } from './chat-window.ts'

const world = await enterClosedWorld()

test('the built application has the workers, scripts and skills that its tools load', async () => {
  const site = world.serveToGuests('ferns.example', (_request, response) =>
    response.end('<html><h1>Ferns</h1>'),
  )
  await using chat = await ChatWindow.open(world, 'anthropic', { files: SMALL_APP })
  // Four bytes for each pixel, all zero: only the photo's size matters here.
  const photo = new photon.PhotonImage(new Uint8Array(4000 * 3000 * 4), 4000, 3000).get_bytes_jpeg(50)
  writeFileSync(join(chat.paths.sourceDir, 'photo.jpg'), photo)
  chat.model.script(
    { tool: 'read', args: { path: 'photo.jpg' } },
    { tool: 'web_fetch', args: { url: site } },
    { tool: 'skill_read', args: { skill: 'quorlin-docs', path: 'references/index.md' } },
    { text: 'Done' },
  )
  // No wait follows, so the run's last request must have been made when this call is answered.
  await chat.quorlin.call('prompt', { text: 'Look around' })

  const { system, results } = chat.model.requests.at(-1)!
  assert.match(system, /^Skill quorlin-design-craft: /m)
  const [picture, page, index] = results
  assert.match(picture!.text, /4000x3000 shown at 2000x1500/)
  // The text only claims the smaller size. Decoding the picture shows that it was really halved,
  // from 4000x3000 to 2000x1500.
  const sent = photon.PhotonImage.new_from_base64(picture!.images[0]!.data)
  assert.deepEqual([sent.get_width(), sent.get_height()], [2000, 1500])
  assert.match(page!.text, /\n# Ferns/)
  assert.match(index!.text, /\[Folder access\]\(references\/folder-access\.md\)/)
})
