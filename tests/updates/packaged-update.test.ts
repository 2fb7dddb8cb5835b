/*
 * Runs packed AppImage files as an ordinary computer would. Two releases are packed once when the
 * module loads, and all three tests share them. The first test updates a running installation from
 * the older to the newer; the others start the older file where programs, the file's own end or a
 * range of user ids are lacking. Tests that alter a file work on a copy, so the shared ones stay
 * fit for comparing digests.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { test } from 'node:test'
import { fileSha256 } from '../../host/core/files/file-digest.ts'
import { makeOrdinaryUser } from '../../platform/sandbox/testing/ordinary-user.ts'
import { LICENCES } from '../../scripts/licences.ts'
import { findProgram } from '../../scripts/setup/programs.mjs'
import { ScriptedEngine } from '../stand-ins/engine/scripted-engine.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { chooseFromHelpMenu } from './help-menu.ts'
import { giveTo, installPackaged, packReleases } from './packaged-installation.ts'

const world = await enterClosedWorld()
const releases = await packReleases(world)

test('the packaged file replaces itself with the signed release, and opens the same app again', async () => {
  const { file, unpacked, ...installed } = await installPackaged(world, releases)
  await using quorlin = installed.quorlin
  const press = (name: string) => quorlin.page.getByRole('button', { name }).click()
  // The command sleeps for ten minutes, so the agent is still busy when the update is requested.
  // The first restart is therefore refused, until `agent-abort` ends the turn.
  const turn = [{ text: 'Working on it.' }, { tool: 'bash', args: { command: 'sleep 600' } }]
  const engine = new ScriptedEngine(quorlin.surroundings.folder, 'openai', { turn })
  // As a kill during an earlier update leaves it.
  writeFileSync(join(dirname(file), `.quorlin-update-${randomUUID()}`), '')
  // The engine and the leftover file were written after `installPackaged` had handed over its
  // folders, so ownership passes to the person once more before Quorlin starts as that person.
  giveTo(releases.person, dirname(engine.executable), dirname(file))
  const page = await quorlin.start(engine.variables)
  const address = await quorlin.appIsLive()
  await quorlin.call('auth-login', { provider: 'openai' })
  await page.getByRole('button', { name: /current Scripted 1/ }).waitFor()
  await page.locator('textarea').fill('Take your time')
  await page.locator('textarea').press('Enter')
  await page.getByText('Working on it.').first().waitFor()

  await chooseFromHelpMenu(quorlin, 'Check for updates…')
  await page.getByText('Installed version 1.0.0').waitFor()
  await press('Restart to update')
  await page.getByText('Finish or cancel the current operation before restarting to update.').waitFor()
  await quorlin.call('agent-abort')
  // By default a role query skips hidden elements, so a Stop button that is merely hidden would
  // count as gone at once. With `includeHidden` the wait lasts until it has left the page.
  await page
    .getByRole('button', { name: 'Stop', exact: true, includeHidden: true })
    .waitFor({ state: 'detached' })
  await press('Retry check')
  await press('Restart to update')
  assert.equal(await quorlin.ended(), 0)

  await quorlin.cameBack()
  assert.equal(await quorlin.appIsLive(), address)
  assert.equal((await quorlin.call('workspace-identity-get')).name, 'Plants')
  assert.partialDeepStrictEqual(await quorlin.call('app-update-check'), {
    state: 'idle',
    currentVersion: '1.1.0',
  })
  // The exact listing also proves that the leftover `.quorlin-update-` file was removed.
  assert.deepEqual(readdirSync(dirname(file)), ['Quorlin.AppImage', 'Quorlin.AppImage.previous'])
  assert.deepEqual(
    await Promise.all([file, `${file}.previous`].map(fileSha256)),
    await Promise.all([releases.newer, releases.older].map(fileSha256)),
  )

  // The watchdog starts the file too, and each start removes the versions that no longer run.
  await quorlin.crash()
  await quorlin.cameBack()
  // One entry means that the unpacked 1.0.0 is gone. The licence file inside it shows that the
  // remaining folder has its contents.
  const [version = '', ...others] = readdirSync(unpacked)
  assert.deepEqual(others, [])
  assert.ok(existsSync(join(unpacked, version, basename(LICENCES))))
  assert.equal(await quorlin.appIsLive(), address)
})

test('the packaged file names at once all that the computer lacks, and keeps nothing of a damaged copy', () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  const programs = join(home, 'programs')
  mkdirSync(programs)
  // With just these three on the path, one start has to name several missing packages together,
  // not stop at the first.
  for (const name of ['readlink', 'mkdir', 'apt-get']) symlinkSync(findProgram(name)!, join(programs, name))
  // The environment is replaced, not extended, so the file unpacks below this temporary home.
  const start = (file: string, path = process.env.PATH) =>
    spawnSync(file, { env: { HOME: home, PATH: path }, encoding: 'utf8' })
  assert.match(start(releases.older, programs).stderr, /--no-install-recommends chromium .* zstd npm\n$/)

  const cutOff = join(home, 'cut-off.AppImage')
  copyFileSync(releases.older, cutOff)
  // Keeps the first 1,048,576 bytes: enough for the file to start and report the failure itself,
  // too few to unpack.
  truncateSync(cutOff, 1024 * 1024)
  assert.match(start(cutOff).stderr, /could not be unpacked/)
  // Reading a missing folder would throw, so this expects the folder to exist and be empty.
  assert.deepEqual(readdirSync(join(home, '.cache', 'quorlin', 'unpacked', releases.productName)), [])
})

test('the packaged file says what lets apps run on a computer that can’t run them yet', () => {
  const folder = mkdtempSync(join(tmpdir(), 'person-'))
  const { home, prefix } = makeOrdinaryUser(folder)
  // As where accounts come from a directory service.
  writeFileSync(join(folder, 'subuid'), '')
  // `spawnSync` takes the program apart from its arguments, so the person's prefix and the file
  // are joined and then split after the first word.
  const [program, ...words] = [...prefix, releases.older]
  const { status, stderr } = spawnSync(program!, words, {
    env: { HOME: home, PATH: process.env.PATH },
    encoding: 'utf8',
  })
  assert.equal(status, 1)
  assert.match(
    stderr,
    /can't run apps yet\. \/etc\/subuid gives person no range .*\n {2}sudo usermod --add-subuids/,
  )
})
