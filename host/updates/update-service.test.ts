/*
 * Tests the update service from the signed feed to the installer call, over a local HTTPS server
 * and real files. Each test builds its own installation, publishes a release and drives the
 * service through its public methods. Results are read from the returned status, the log of
 * states, the reported problems, the requests that the feed saw and the files left in the download
 * cache. Starting another service over the same folder stands for restarting the application.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { globSync, readFileSync, writeFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { type TestContext, test } from 'node:test'
import { surroundings } from '../../platform/desktop/testing/test-surroundings.ts'
import { type ReleaseFacts, releaseRecord, signRelease } from '../../scripts/package/signed-feed.ts'
import { UpdateFeed } from '../../tests/stand-ins/updates/update-feed.ts'
import { until } from '../../tests/support/until.ts'
import { AppLifecycle } from '../app/app-lifecycle.ts'
import { showStartFailure } from '../app/failure-dialogs.ts'
import { ScriptedDesktop } from '../app/testing/scripted-desktop.ts'
import { errorMessage } from '../core/coded-error.ts'
import { DownloadStore } from './feed/download-store.ts'
import { SignedUpdateProvider } from './feed/signed-update-provider.ts'
import { updateFeedFile } from './feed/update-targets.ts'
import { acceptanceConfig, hashOf, signingKey } from './testing/sample-release.ts'
import { createUpdateService } from './update-service.ts'

/**
 * "new" repeated 100,000 times, which makes 300,000 bytes, so that 150,000 of them are a progress
 * of 50.
 */
const RELEASE = Buffer.alloc(300_000, 'new')
const ARTIFACT = 'Quorlin.AppImage'
const ENVELOPE = updateFeedFile(acceptanceConfig())
const GENERAL_FAILURE = 'The update could not be completed. Check your connection and try again.'

function selfSigned() {
  const words =
    'req -x509 -newkey ed25519 -noenc -subj /CN=Feed -addext subjectAltName=IP:127.0.0.1 -keyout -'
  const both = execFileSync('openssl', words.split(' '), { encoding: 'utf8', stdio: 'pipe' })
  const start = both.indexOf('-----BEGIN CERTIFICATE')
  return { key: both.slice(0, start), cert: both.slice(start) }
}
const certificate = selfSigned()

/** Version 1.0.0 before a feed that offers 1.1.0. All is real but the apps and the installer. */
async function installation(context: TestContext) {
  const place = surroundings(context)
  const feed = new UpdateFeed(place.folder)
  const server = createServer(certificate, feed.listener)
  // Port 0 lets the system choose a free port. The configuration contains the port, so the server
  // has to listen before it is made.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // Closing alone would wait for open connections, such as that of a download which a test leaves
  // half sent.
  context.after(() => server.close().closeAllConnections())
  const config = acceptanceConfig(`https://127.0.0.1:${(server.address() as AddressInfo).port}`, {
    fixtureCertificate: certificate.cert,
  })
  // Replaces the release on offer. A service sees it only when it next asks the feed.
  function publish(facts: Partial<ReleaseFacts> = {}): void {
    const record = releaseRecord(config, {
      version: '1.1.0',
      artifact: { url: ARTIFACT, ...hashOf(RELEASE) },
      ...facts,
    })
    place.write(ENVELOPE, JSON.stringify(signRelease(record, 'release', signingKey)))
    writeFileSync(place.path(ARTIFACT), RELEASE)
  }
  publish()

  // Tests change these fields after the service exists. The lifecycle reads them through closures
  // at each call, so a change takes effect at once.
  const apps = { busy: false, shutDown: (): unknown[] => [] }
  const log: string[] = []
  const problems: string[] = []
  // Drops an entry equal to the last one, because every progress report emits "downloading" again
  // and their number varies.
  const note = (entry: string) => void (log.at(-1) === entry || log.push(entry))
  // Each call gives a fresh service with no candidate in memory, while preferences, rollout draw
  // and cached downloads carry over on disk.
  const start = () =>
    createUpdateService({
      currentVersion: '1.0.0',
      preferencesPath: place.path('preferences.json'),
      updater: {
        provider: new SignedUpdateProvider({
          config,
          currentVersion: '1.0.0',
          osVersion: '6.1',
          rolloutDrawPath: place.path('draw'),
        }),
        downloads: new DownloadStore(config, place.path('data')),
        installer: {
          // Reads the file at the moment of installation, so that a swapped one would show up as
          // "forged".
          install: async ({ file }) => note(RELEASE.equals(readFileSync(file)) ? 'installed' : 'forged'),
        },
      },
      lifecycle: new AppLifecycle({
        isBusy: () => apps.busy,
        cleanup: async () => ({ errors: apps.shutDown().map((error) => ({ stage: 'stop-app', error })) }),
        relaunch: () => note('relaunched'),
        blockWork() {},
        disarm() {},
        onFailure() {},
        quit() {},
        exit() {},
      }),
      emit: ({ state, restartRequired }) => note(restartRequired ? `${state}, blocked` : state),
      diagnose: (error) => problems.push(errorMessage(error)),
    })
  // Lists what lies four levels below the cache folder. An empty list means that no download is
  // left.
  const downloads = () => globSync(place.path('data', 'desktop-update-cache', '*', '*', '*', '*'))
  // Keeps the size the same, so only the hash can tell the difference.
  const swapDownload = () => writeFileSync(downloads()[0]!, Buffer.alloc(RELEASE.length, 'bad'))
  return {
    updates: start(),
    start,
    place,
    server,
    feed,
    publish,
    apps,
    log,
    problems,
    downloads,
    swapDownload,
  }
}

test('a release is found, downloaded once, and installed only after all work has stopped', async (context) => {
  const { updates, start, feed, publish, log, downloads } = await installation(context)
  // The two checks run at once and share one request. The one after them finds a verified download
  // and doesn't ask the feed.
  const [status] = await Promise.all([updates.check(), updates.check()])
  assert.partialDeepStrictEqual(status, { state: 'ready', availableVersion: '1.1.0', progress: 100 })
  await updates.check()
  await Promise.all([updates.restart(), updates.restart()])
  // "preparing" appears twice because the service emits once before the lifecycle blocks work and
  // once after.
  assert.deepEqual(log, [
    'checking',
    'available',
    'downloading',
    'ready',
    'preparing',
    'preparing, blocked',
    'installing, blocked',
    'installed',
  ])

  // The new service asks the feed again but takes the artifact from the cache, so the artifact is
  // requested once in all.
  assert.equal((await start().check()).state, 'ready')
  assert.deepEqual(feed.requests, [ENVELOPE, ARTIFACT, ENVELOPE])
  // A release equal to the running version is no offer, and a check without an offer clears the
  // cache.
  publish({ version: '1.0.0' })
  assert.deepEqual([(await start().check()).state, downloads()], ['idle', []])
})

test('a feed or download that is not as signed leaves nothing to install', async (context) => {
  const { updates, feed, problems, downloads } = await installation(context)
  const sends =
    (body: Buffer): RequestListener =>
    (_request, response) =>
      response.end(body)
  const redirects: RequestListener = (request, response) =>
    response.writeHead(302, { location: request.url }).end()
  // Each case breaks one answer of the feed. The changed byte leaves the size as it was, so the
  // hash must catch it, while the doubled body is refused for its length. Cases without a message
  // of their own expect the general one.
  const cases: [string, RequestListener, problem: RegExp, message?: string][] = [
    [
      ENVELOPE,
      redirects,
      /feed unavailable/,
      'Update information is not available right now. Try again later.',
    ],
    [ENVELOPE, sends(Buffer.alloc(1024 * 1024 + 1)), /envelope is too large/],
    [ARTIFACT, redirects, /redirects are not permitted/],
    [ARTIFACT, sends(Buffer.from(RELEASE).fill('X', 1000, 1001)), /failed integrity verification/],
    [ARTIFACT, sends(Buffer.concat([RELEASE, RELEASE])), /larger than its release says/],
    [
      ARTIFACT,
      (request, response) => response.write('new', () => request.socket.destroy()),
      /aborted|hang up/,
    ],
  ]
  for (const [name, fault, problem, message = GENERAL_FAILURE] of cases) {
    feed.faults.set(name, fault)
    await updates.check()
    // Without a verified download a restart does nothing but answer the current status, which
    // still holds the failure.
    assert.partialDeepStrictEqual(await updates.restart(), {
      state: 'error',
      message,
      restartRequired: false,
    })
    assert.match(problems.pop()!, problem)
    assert.deepEqual(downloads(), [])
  }
  // The offer of the last check is still known after its download failed, so a download can be
  // retried without another check.
  assert.equal((await updates.download()).state, 'ready')
})

test('a server with another certificate is not asked, and a quiet check keeps that to itself', async (context) => {
  const { updates, server, feed, problems } = await installation(context)
  // The service trusts only the first certificate. The connection therefore fails before any
  // request is sent, which is why the feed has seen none.
  server.setSecureContext(selfSigned())
  // Nothing has been checked yet, so waking up counts as stale and starts a quiet check. Its
  // failure is diagnosed once but leaves no message.
  assert.partialDeepStrictEqual(await updates.resume(), { state: 'idle', message: null, lastChecked: null })
  assert.deepEqual([feed.requests, problems.length], [[], 1])
})

test('a download that is swapped after its verification is never installed', async (context) => {
  const { updates, apps, log, downloads, swapDownload } = await installation(context)
  await updates.check()
  // This swap is caught by the verification before work is stopped, so the application can go on
  // as usual.
  swapDownload()
  assert.partialDeepStrictEqual(await updates.restart(), { message: GENERAL_FAILURE, restartRequired: false })

  await updates.download()
  // This swap happens during the shutdown, after the first verification has passed. Only the
  // second one can catch it, and by then work is blocked.
  apps.shutDown = () => {
    swapDownload()
    return []
  }
  assert.partialDeepStrictEqual(await updates.restart(), { state: 'error', restartRequired: true })
  // The last entry is the error. The one before it shows that "installing" was never reached.
  assert.deepEqual([log.at(-2), downloads()], ['preparing, blocked', []])
})

test('a refused restart is offered again; after a failed clean-up only the normal one is left', async (context) => {
  const { updates, apps, log } = await installation(context)
  await updates.check()
  // A busy application refuses the preparation before anything is blocked, so the candidate is
  // kept and the next check offers it again.
  apps.busy = true
  assert.partialDeepStrictEqual(await updates.restart(), {
    message: 'Finish or cancel the current operation before restarting to update.',
    restartRequired: false,
  })
  assert.partialDeepStrictEqual(await updates.check(), { state: 'ready', message: null })

  Object.assign(apps, { busy: false, shutDown: () => [new Error('stuck')] })
  await updates.restart()
  // Work stays blocked after a failed clean-up, so this check changes nothing and repeats the
  // message.
  assert.match((await updates.check()).message!, /^Update preparation stopped/)
  await updates.restartNormally()
  assert.deepEqual(log.slice(-2), ['error, blocked', 'relaunched'])
})

test('without automatic downloads a release waits, and a download can be cancelled', async (context) => {
  const { updates, start, feed, downloads } = await installation(context)
  updates.preferences({ automaticDownload: false })
  // Reads the stored preference when it is built, which shows that the choice outlasts the first
  // service.
  const restarted = start()
  assert.equal((await restarted.check()).state, 'available')
  // The last check was a moment ago, so waking up asks for nothing.
  await restarted.resume()
  assert.deepEqual(feed.requests, [ENVELOPE])

  // Sends half of the release and never ends the response, which holds the download at 50 until it
  // is cancelled.
  feed.faults.set(ARTIFACT, (_request, response) => response.write(RELEASE.subarray(0, 150_000)))
  restarted.preferences({ automaticDownload: true })
  await until('half of the download', () => restarted.status().progress === 50)
  restarted.cancel()
  // The cancelled download hasn't settled yet, so this call joins it and answers with its outcome.
  assert.partialDeepStrictEqual(await restarted.download(), {
    state: 'available',
    progress: null,
    message: null,
  })
  assert.deepEqual(downloads(), [])
})

test('a staged release reaches an installation once its share passes that one’s draw', async (context) => {
  const { start, place, publish } = await installation(context)
  const stateAt = async (stagingPercentage: number) => {
    publish({ stagingPercentage })
    return (await start().check()).state
  }
  assert.equal(await stateAt(0), 'idle')
  // The first check has stored the draw, and later services reuse it. With a draw of 42, a share
  // of 42 gives "idle" and 43 gives "ready".
  const draw = Number(readFileSync(place.path('draw'), 'utf8'))
  assert.deepEqual([await stateAt(draw), await stateAt(draw + 1)], ['idle', 'ready'])
})

test('a failed start leads to the next release, or says that there is none', async (context) => {
  const { start, publish, log } = await installation(context)
  async function askAfterFailedStart() {
    const scripted = new ScriptedDesktop()
    // Presses the first button in each of two boxes: "Check for an update", then "Restart to
    // update" or, when there is no release, "Quit".
    scripted.answers = [0, 0]
    await showStartFailure(scripted.desktop, new Error('broken'), start())
    return scripted.boxes.map(({ message, buttons }) => [message, ...buttons])
  }
  assert.deepEqual(await askAfterFailedStart(), [
    ['Quorlin couldn’t start.', 'Check for an update', 'Quit'],
    ['An update is ready', 'Restart to update', 'Quit'],
  ])
  assert.equal(log.at(-1), 'installed')
  publish({ version: '1.0.0' })
  assert.deepEqual((await askAfterFailedStart())[1], ['No update is available.', 'Quit'])
})
