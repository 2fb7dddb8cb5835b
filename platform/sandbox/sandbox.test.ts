/*
 * Boots real guests and compares what commands in them print, how they end and what they leave on
 * the host. Most tests share one guest, started once; those that stop, lose or restore a guest
 * create their own under another name. The shared guest keeps its files from test to test, and one
 * test compares the whole listing of its workspace, so the tests before it must not leave anything
 * new there.
 */
import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { access, mkdir, readdir, rename, stat, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { commandLines } from '../../tests/support/installation/processes.ts'
import { PATIENCE_MS, until } from '../../tests/support/until.ts'
import type { ExecEvent, RunningSandbox, SandboxLibrary } from './sandbox.ts'
import { testAsOrdinaryUser } from './testing/test-as-ordinary-user.ts'
import { describeSandbox, IMAGE, openTestLibrary, type TestLibrary } from './testing/test-guest.ts'

let opened: TestLibrary
let library: SandboxLibrary
let sandbox: RunningSandbox

before(async () => {
  opened = await openTestLibrary()
  library = opened.library
  sandbox = await library.Sandbox.create(await describe('shared'))
})

// `opened` is undefined when opening the library itself failed, and this hook runs even then.
after(() => opened?.[Symbol.asyncDispose]())

testAsOrdinaryUser(import.meta.filename)

/**
 * Reads `library` and `opened` at the time of the call, so it works only once `before` has set
 * them.
 */
const describe = (name: string) => describeSandbox(library, opened.home, name)
/**
 * A command that fails still resolves, with its exit code in the result, so callers have to check
 * it. The parameter hides the shared guest of the same name.
 */
const shell = (sandbox: RunningSandbox, script: string, user = 'quorlin') =>
  sandbox.execWith('/bin/sh', { args: ['-c', script], user })

test('what an app wrote is there after a stop, and belongs to the person outside', async () => {
  const options = await describe('kept')
  // Readable for its owner alone. That the guest's user 10001 can print it shows that the guest
  // sees owners of its own for this folder.
  await writeFile(join(opened.home, 'source/kept/secret'), 'mine', { mode: 0o600 })
  const first = await library.Sandbox.create(options)
  const script =
    'id -u; cat secret; touch /workspace/made /workspace/node_modules/a; echo row > /state/data; sync'
  assert.deepEqual(await shell(first, script), {
    success: true,
    exitCode: 0,
    stdout: '10001\nmine',
    stderr: '',
  })
  await first.stopWithTimeout(PATIENCE_MS)

  const made = await stat(join(opened.home, 'source/kept/made'))
  assert.equal(made.uid, process.getuid!())
  // `node_modules` is missing here although the guest wrote to it: its content is kept outside the
  // source folder. The second guest below finds it again, together with `/state`.
  assert.deepEqual(await readdir(join(opened.home, 'source/kept')), ['made', 'secret'])
  assert.equal((await library.Sandbox.get('kept')).state, 'stopped')

  const second = await library.Sandbox.create(options)
  assert.equal((await shell(second, 'cat /state/data; ls /workspace/node_modules')).stdout, 'row\na\n')
  await second.stopWithTimeout(PATIENCE_MS)
})

test('records that a power cut has emptied keep no app from starting', async () => {
  const options = await describe('emptied')
  const folder = join(opened.home, 'sandboxes/emptied')
  await mkdir(folder)
  // Empty files are no valid JSON. The list must leave the sandbox out instead of failing, and
  // `create` must cope with the folder that is already there.
  for (const name of ['sandbox.json', 'running.json']) await writeFile(join(folder, name), '')
  assert.ok((await library.Sandbox.list()).sandboxes.every(({ name }) => name !== 'emptied'))
  const started = await library.Sandbox.create(options)
  assert.equal((await shell(started, 'echo here')).stdout, 'here\n')
  await started.stopWithTimeout(PATIENCE_MS)
})

test('commands get what they were given, and tell how they ended', async () => {
  // Each case has a name, a script, the exit code and the output. A signal counts as 128 plus its
  // number, so 9 gives 137. The pattern of the last case checks that none of the five million
  // bytes is lost or changed.
  const cases: [string, string, number, string | RegExp][] = [
    [
      'the app has its environment',
      'echo $GREETING $LANG $HOME $PWD',
      0,
      'hello C.UTF-8 /workspace /workspace\n',
    ],
    ['an exit code', 'exit 7', 7, ''],
    ['a signal', 'kill -9 $$', 137, ''],
    ['a missing program', 'exec /no/such', 127, ''],
    ['much output', 'head -c 5000000 /dev/zero | tr "\\0" x', 0, /^x{5000000}$/],
  ]
  for (const [name, script, exitCode, stdout] of cases) {
    const output = await shell(sandbox, script)
    assert.equal(output.exitCode, exitCode, name)
    if (typeof stdout === 'string') assert.equal(output.stdout, stdout, name)
    else assert.match(output.stdout, stdout, name)
  }
  // What the app left in its home must not run with the rights of the guest's root.
  assert.equal((await shell(sandbox, 'echo $HOME$GREETING $LANG; pwd', 'root')).stdout, '/root C.UTF-8\n/\n')
  // `yes` never ends by itself, so only the time limit can stop it. The call may fail before the
  // process is gone, hence the wait that follows.
  await assert.rejects(sandbox.execWith('yes', { timeoutMs: 100 }), { code: 'execTimeout' })
  await until('it to be killed', async () => (await shell(sandbox, 'pgrep yes')).stdout === '')

  const copy = await sandbox.execStreamWith('/bin/cat', { stdin: 'pipe' })
  const input = copy.takeStdin()!
  const sent = Buffer.alloc(3_000_000, 'abc')
  // All 30 pieces are written before any output is read, so neither side may block the other for
  // good. `cat` ends only when its input is closed; without that `collect` would wait forever.
  for (let at = 0; at < sent.length; at += 100_000) await input.write(sent.subarray(at, at + 100_000))
  await input.close()
  assert.equal((await copy.collect()).stdout, sent.toString())
})

test('a command that times out while others start ends alone', async () => {
  for (let round = 0; round < 50; round++) {
    // The limit grows from 10 to 59 ms, so the kill falls at a different moment of the start each
    // round. The echo shows that the agent has survived it.
    await assert.rejects(sandbox.execWith('yes', { timeoutMs: 10 + round }), { code: 'execTimeout' })
    assert.equal((await shell(sandbox, 'echo alive')).stdout, 'alive\n')
  }
})

test('a command ends with its process, though a stray one holds its output open', async () => {
  // The background `sleep` inherits the output and holds it open for 60 seconds. The limit of 50
  // below tells an end with the shell from an end with the last writer.
  const stream = await sandbox.execStreamWith('/bin/sh', { args: ['-c', 'echo out; sleep 60 & exit 3'] })
  const started = performance.now()
  const events: ExecEvent[] = []
  for await (const event of stream) events.push(event)
  assert.ok(performance.now() - started < 50_000, 'the stray process was waited for')
  assert.deepEqual(
    events.map((event) => event.type),
    ['started', 'stdout', 'exited'],
  )
})

test('whoever asks at the same time hears what the guest uses', async () => {
  const asked = await Promise.all([sandbox.metrics(), sandbox.metrics(), sandbox.metrics()])
  for (const { memoryBytes, memoryLimitBytes, uptimeMs } of asked) {
    assert.ok(memoryBytes > 0 && memoryBytes < memoryLimitBytes && uptimeMs > 0)
  }

  // The kernel cuts a process's name to 15 bytes, here in the middle of a letter.
  const program = `/tmp/${'é'.repeat(8)}`
  // A process is named after the path it was started by, here the link. Eight letters of two bytes
  // make 16, so the cut at 15 leaves half a letter, which the metrics have to get past.
  await shell(sandbox, `ln -s /bin/sleep ${program}`)
  const named = await sandbox.execStreamWith(program, { args: ['60'] })
  assert.ok((await sandbox.metrics()).memoryBytes > 0)
  await named.kill()
})

// A busy machine measures its volumes more rarely than once a minute.
const FILL = 'for part in 1 2 3 4 5 6 7 8 9; do head -c 10000000 /dev/zero > $part || exit; done; sleep 600'
/**
 * The first text is for a full disk, the second for a used-up quota; either may stop the writer.
 */
const IS_FULL = /no space left on device|disk quota exceeded/i

test('a volume that is full ends whoever fills it, and can be emptied', async () => {
  // The script writes at most nine parts of 10 MB and gives up at the first that fails. If all
  // fit, the sleep keeps the shell alive until a measurement ends it.
  const full = await shell(sandbox, `cd node_modules; ${FILL}`)
  assert.match(full.stderr, IS_FULL)
  // Removing files must work while the volume is full, and writing must work again afterwards. The
  // tests that follow need this guest too.
  assert.equal((await shell(sandbox, 'rm node_modules/*; echo x > node_modules/y')).exitCode, 0)
})

test('folders nested deeper than a path can be long count too, and can be removed', async () => {
  const deep = await library.Sandbox.create(await describe('deep'))
  // Each level adds the 7 bytes of `folder/`, so 1500 levels make 10,500, beyond Linux's limit of
  // 4096 for one path. That is why the script goes down step by step. `execv` keeps the working
  // directory, so the filling happens at the very bottom.
  const script = `
import os, sys
os.chdir('node_modules')
for _ in range(1500): os.mkdir('folder'); os.chdir('folder')
os.execv('/bin/sh', ['sh', '-c', sys.argv[1]])`
  const { stderr } = await deep.execWith('/usr/bin/python3', { args: ['-c', script, FILL] })
  assert.match(stderr, IS_FULL)
  await deep.stopWithTimeout(PATIENCE_MS)
  await library.Volume.remove('deep-deps')
})

test('a guest that is let go of while it writes goes on', async () => {
  const left = await library.Sandbox.create(await describe('left'))
  const source = join(opened.home, 'source/left')
  // More than a pipe holds, so that some of it is on its way to this process.
  const script = 'head -c 100000 /dev/zero; touch written; sleep 1; touch later'
  // The stream is left unread on purpose. `written` appears only after `head` has got rid of all
  // its bytes, and `later` a second after that, so the app must outlive the loss of its reader to
  // make it.
  await left.execStreamWith('/bin/sh', { args: ['-c', script] })
  // Without a turn of the main loop, which would read it.
  while (!existsSync(join(source, 'written')));
  await left.detach()
  await until('the app to go on', () => existsSync(join(source, 'later')), { seconds: 60 })
  // The running object has been let go of, so the guest is stopped through a fresh record.
  await (await library.Sandbox.get('left')).stopWithTimeout(PATIENCE_MS)
})

test('a guest whose folder was deleted ends with the one who holds it', async () => {
  const lost = await library.Sandbox.create(await describe('lost'))
  const processes = () => commandLines().filter((line) => line.includes('sandboxes/lost'))
  // Makes sure that the filter finds something while the guest runs. Otherwise the wait at the end
  // would succeed without proving anything.
  assert.notDeepEqual(processes(), [])
  // The processes keep the old path in their command lines, so the filter still finds them after
  // the folder has moved.
  await rename(join(opened.home, 'sandboxes/lost'), join(opened.home, 'deleted'))
  await lost.stopWithTimeout(PATIENCE_MS)
  await lost.detach()
  await until('its end', () => processes().length === 0)
})

test('text that is no Unicode fails what it was given to, and nothing else', async () => {
  // The first half of a surrogate pair, which has no encoding in UTF-8.
  const halfAnEmoji = '\ud83d'
  await assert.rejects(sandbox.fs.stat(`/workspace/${halfAnEmoji}`), { code: 'sandboxFsOps' })
  const { exitCode, stderr } = await sandbox.execWith('/bin/echo', { args: [halfAnEmoji] })
  // The same code as for a program that doesn't exist, since the command never started. The reason
  // is in its error output.
  assert.equal(exitCode, 127)
  assert.match(stderr, /surrogates not allowed/)
  assert.equal((await shell(sandbox, 'echo alive')).stdout, 'alive\n')
})

test('what a killed start left half made is made anew', async () => {
  const { home } = opened
  // Stands for a start that was cut off: a disk with a few bytes of text and an image layer with a
  // folder that the image doesn't have. The new guest must show only `old` in `/opt` and be able
  // to write to `/state`.
  await mkdir(join(home, 'volumes/cut-off-state'), { recursive: true })
  await writeFile(join(home, 'volumes/cut-off-state/disk.raw'), 'half a disk')
  await mkdir(join(home, 'sandboxes/cut-off/layer/base/opt/strange'), { recursive: true })
  const made = await library.Sandbox.create(await describe('cut-off'))
  assert.equal((await shell(made, 'ls /opt; echo x > /state/y')).stdout, 'old\n')
  await made.stopWithTimeout(PATIENCE_MS)
})

test("files are looked up in the guest's root, so its links never lead out", async () => {
  await writeFile(join(opened.home, 'outside'), 'of the host')
  // `out` names a file that exists on the host but not in the guest, while `in` names one that
  // both have. Reading `in` must give the guest's version, which knows the user `quorlin`.
  await shell(
    sandbox,
    `ln -s ${opened.home}/outside out; ln -s /etc/passwd in; mkfifo pipe; echo hi > f; mkdir d`,
  )
  const { fs } = sandbox
  // Only whether a size is above zero is compared, as the exact size of folders and links isn't
  // the point here. The result is sorted because the test relies on no order of the listing.
  const kinds = (await fs.list('/workspace')).map((entry) => `${entry.path} ${entry.kind} ${entry.size > 0}`)
  assert.deepEqual(kinds.sort(), [
    '/workspace/d directory true',
    '/workspace/f file true',
    '/workspace/in symlink true',
    '/workspace/node_modules directory true',
    '/workspace/out symlink true',
    '/workspace/pipe other false',
  ])
  assert.equal(await fs.exists('/workspace/out'), false)
  assert.match(Buffer.from(await fs.read('/workspace/in')).toString(), /quorlin/)
  assert.equal((await fs.stat('/usr')).readonly, true)
  assert.equal((await fs.stat('/workspace/out')).kind, 'symlink')
  // A dangling link, a pipe, a folder and a missing path. The pipe has no writer, so a plain open
  // would wait for one; the read has to fail instead.
  for (const path of ['/workspace/out', '/workspace/pipe', '/workspace/d', '/nothing']) {
    await assert.rejects(fs.read(path), { code: 'sandboxFsOps' })
  }
})

test('an image has its layers over each other, whatever they are packed with', async () => {
  assert.equal(
    (await shell(sandbox, 'cd /opt; find . | sort; stat -c %u /opt')).stdout,
    '.\n./old\n./old/new\n0\n',
  )
})

test('a snapshot brings back what changed in the system, and stands alone', async () => {
  const options = await describe('snapshot')
  const path = (name: string) => join(opened.home, 'snapshots/group', name)
  const take = (name: string) =>
    library.Snapshot.create({
      sandbox: 'snapshot',
      path: path(name),
      group: 'g',
      labels: { role: name },
      integrity: true,
    })
  // The command must succeed without a word, so that a change that failed can't go into a snapshot
  // unnoticed. The guest is stopped because a snapshot of a running one is refused.
  const change = async (sandbox: RunningSandbox, script: string) => {
    assert.deepEqual(await shell(sandbox, script, 'root'), {
      success: true,
      exitCode: 0,
      stdout: '',
      stderr: '',
    })
    await sandbox.stopWithTimeout(PATIENCE_MS)
  }

  const first = await library.Sandbox.create(options)
  await assert.rejects(take('early'), /running/)
  // `/opt/old` is deleted and made again empty, so the image's `/opt/old/new` must stay hidden
  // after a restore. The odd owner 7:8 shows whether ownership is kept.
  await change(
    first,
    'rm -r /opt/old; mkdir /opt/old /opt/own; echo 1 > /opt/own/one; chown 7:8 /opt/own/one',
  )
  await take('first')
  // With the sandbox gone, the restore can draw on the snapshot alone for what was changed.
  await (await library.Sandbox.get('snapshot')).remove()
  await change(
    await library.Sandbox.restore({ ...options, snapshot: path('first'), allowMissingResources: true }),
    'rm /opt/own/one; echo 2 > /opt/own/two',
  )
  const second = await take('second')
  const { manifestDigest } = await library.Image.inspect(IMAGE)
  // `take` passes only `role`; the label `owner` is expected to come along from the sandbox.
  assert.deepEqual(
    [second.imageReference, second.imageManifestDigest, second.labels],
    [IMAGE, manifestDigest, { owner: 'snapshot', role: 'second' }],
  )
  assert.deepEqual((await library.Snapshot.list()).map((found) => found.path).sort(), [
    path('first'),
    path('second'),
  ])

  // The first snapshot is removed at the end of its round, before the second is opened. As the
  // second was taken from a guest restored from the first, this shows that it doesn't need its
  // predecessor's files.
  for (const [name, expected] of [
    ['first', '/opt\n/opt/old\n/opt/own\n/opt/own/one\n7 8\n'],
    ['second', '/opt\n/opt/old\n/opt/own\n/opt/own/two\n0 0\n'],
  ] as const) {
    // `verified` requires that the snapshot was taken with `integrity`; the type has `unrecorded`
    // for one without.
    assert.deepEqual(await (await library.Snapshot.open(path(name))).verify(), {
      upper: { kind: 'verified' },
    })
    const sandbox = await library.Sandbox.restore({
      ...options,
      snapshot: path(name),
      allowMissingResources: true,
    })
    assert.equal((await shell(sandbox, 'find /opt | sort; stat -c "%u %g" /opt/own/*')).stdout, expected)
    assert.equal((await shell(sandbox, 'echo $GREETING')).stdout, 'hello\n')
    await sandbox.stopWithTimeout(PATIENCE_MS)
    await library.Snapshot.remove(path(name))
  }
  assert.deepEqual(await library.Snapshot.list(), [])
})

test('failures carry the code that callers tell them apart by', async () => {
  const options = await describe('failing')
  const taken = createServer()
  // Holds the guest's host port, so that `create` meets an address in use. The port is released
  // before the same options are tried again.
  await new Promise<void>((resolve) => taken.listen(options.port.hostPort, '127.0.0.1', resolve))
  await assert.rejects(library.Sandbox.create(options), /address already in use/)
  await new Promise((resolve) => taken.close(resolve))

  const running = await library.Sandbox.create(options)
  // Neither call is awaited yet, so both are under way when the guest is killed. The command must
  // fail with a code, while the metrics must still resolve.
  const command = running.execWith('sleep', { args: ['60'] })
  const measured = running.metrics()
  // The rejection is awaited along with the kill. If it were awaited only afterwards, it could
  // count as unhandled in the meantime.
  await Promise.all([
    running.killWithTimeout(PATIENCE_MS),
    assert.rejects(command, { code: 'sandboxNotRunning' }),
  ])
  await running.detach()
  await measured
  await assert.rejects(running.execWith('true'), { code: 'sandboxNotRunning' })
  await (await library.Sandbox.get('failing')).remove()
  await assert.rejects(library.Sandbox.get('failing'), { code: 'sandboxNotFound' })
  await assert.rejects(library.Volume.get('nothing'), { code: 'volumeNotFound' })
  await assert.rejects(library.Sandbox.create({ ...options, image: 'nothing:1' }), {
    code: 'image',
    message: /image not cached/,
  })
  await library.Volume.remove('failing-state')
  await assert.rejects(library.Sandbox.create(options), { code: 'volumeNotFound' })
  // The failed `create` must not have made a folder for the missing volume, which a later start
  // could take for the real one.
  await assert.rejects(access(join(opened.home, 'volumes/failing-state')), { code: 'ENOENT' })
})
