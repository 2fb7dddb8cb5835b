/*
 * Runs the backend against one real guest, which is booted before the first test and disposed
 * after the last. Files and processes that a test leaves there are seen by the next ones, so
 * several tests end by checking that no `sleep` is left. The process and workspace quotas are set
 * low, at 64 processes and 256 MiB, so that tests can exceed them.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { linkSync, mkdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { onlyAsRoot } from '../../../tests/support/only-as-root.ts'
import { cutPowerAfter } from '../../../tests/support/power-cut.ts'
import { PATIENCE_MS } from '../../../tests/support/until.ts'
import type { CommandOptions } from '../contract/execution-contract.ts'
import { openAppInGuest } from '../testing/app-in-guest.ts'

let app: Awaited<ReturnType<typeof openAppInGuest>>
before(async () => {
  app = await openAppInGuest({ quotas: { maxProcesses: 64, volumesMib: { workspace: 256 } } })
})
after(() => app[Symbol.asyncDispose]())

/**
 * A string goes through the guest's shell, an array straight to the program, which therefore sees
 * `$HOME` as plain text. The logs are read only once the result is there.
 */
async function run(command: string | string[], options?: CommandOptions) {
  const { backend } = app
  const handle =
    typeof command === 'string'
      ? backend.startShell(command, options)
      : backend.startCommand(command, options)
  const result = await handle.result
  return { ...result, stdout: handle.logs.text('stdout'), stderr: handle.logs.text('stderr') }
}

/** The commands of these tests that still run in the guest; the clean-up's own script may be about to end. */
async function processes(): Promise<string[]> {
  const { sandbox } = app.backend
  const { stdout } = await sandbox!.execWith('/bin/ps', { args: ['-eo', 'args='], user: 'root' })
  // The long sleeps carry different numbers, from 77 to 86, so a line that is left over tells
  // which test it came from.
  return stdout.split('\n').filter((line) => /sleep \d/.test(line))
}

test('a command has its exit code, its output and its surroundings', async () => {
  // The columns are command, exit code, stdout and stderr. 137 is 128 plus signal 9, and 127 is
  // the shell's code for a program that is not found. `cat` can end only if its input is closed.
  // `yes` dies of the broken pipe, but a pipeline has the exit code of its last command.
  const cases: [string | string[], number, string, string][] = [
    ['echo out; echo err >&2; exit 3', 3, 'out\n', 'err\n'],
    ['id -un; pwd', 0, 'quorlin\n/workspace\n', ''],
    [['echo', '', 'a b', '$HOME', 'ä'], 0, ' a b $HOME ä\n', ''],
    ['kill -9 $$', 137, '', ''],
    [['no-such-program'], 127, '', 'no-such-program: No such file or directory\n'],
    ['yes | head -1', 0, 'y\n', ''],
    ['cat', 0, '', ''],
  ]
  for (const [command, exitCode, stdout, stderr] of cases) {
    const result = await run(command)
    assert.deepEqual(
      [result.exitCode, result.stdout, result.stderr],
      [exitCode, stdout, stderr],
      String(command),
    )
    assert.equal(result.status, exitCode === 0 ? 'succeeded' : 'failed')
  }
})

test('what a command leaves running ends with it, and a zero exit does not hide it', async () => {
  // `setsid` puts the second sleep into a session of its own, so ending the shell's process group
  // would miss it.
  const left = await run('sleep 77 & (setsid sleep 78 &) ; exit 0')
  assert.equal(left.exitCode, 125)
  assert.equal(
    left.stderr,
    'persistent background processes are not allowed in command sessions; run services through the app runtime\n',
  )
  // A command that fails by itself keeps its own code, here 4, although it too has left a sleep
  // behind.
  assert.equal((await run('sleep 79 & exit 4')).exitCode, 4)
  // Its first thread has ended, so that it looks as if it had ended itself.
  const headless = `
import ctypes, os, signal, threading, time
if os.fork(): os._exit(0)
signal.signal(signal.SIGTERM, signal.SIG_IGN)
threading.Thread(target=os.system, args=('sleep 80',)).start()
ctypes.CDLL(None).pthread_exit(None)`
  // The parent exits right after the fork, and the child ignores SIGTERM and has an empty
  // environment. So neither the first process, nor a SIGTERM, nor an inherited variable is enough
  // to find and end it.
  assert.equal((await run(['env', '-i', '/usr/bin/python3', '-c', headless])).exitCode, 125)
  // The reader outlives the shell, and then needs no program to start: it has only a moment.
  const passing = await run('echo through > >(read -r line; while kill -0 $$ 2>&-; do :; done; echo $line)')
  assert.deepEqual([passing.exitCode, passing.stdout], [0, 'through\n'])
  assert.deepEqual(await processes(), [])
})

test('a command that takes too long is killed with all that it started', async () => {
  // An ignored signal stays ignored in children, so SIGTERM ends neither sleep. The first one also
  // has its own session and no environment.
  const hidden = 'trap "" TERM; env -i setsid sleep 81 & sleep 82'
  const late = await run(hidden, { timeoutMs: 1000 })
  assert.deepEqual([late.status, late.signal], ['timed_out', 'SIGKILL'])
  // The sleeps last 81 and 82 seconds, so less than 60 proves that they were cut short.
  assert.ok(late.durationMs < 60_000, 'the command was waited for')
  assert.deepEqual(await processes(), [])
})

test('arguments go through whole up to what Linux takes', async () => {
  // Four bytes, 25,000 times: 100,000 bytes in the one argument that holds the script.
  const quoted = "'x' ".repeat(25_000)
  assert.equal((await run(`set -- ${quoted}; echo $#`)).stdout, '25000\n')
  // Linux takes 131,072 bytes for one argument, and the closing NUL is one of them.
  const long = 'a'.repeat(131_071)
  // The second `sh` becomes `$0`, so `$#` counts just the seven long ones, 917,497 bytes together.
  const many = await run(['sh', '-c', 'echo $#; printf %s "$1" | wc -c', 'sh', ...Array(7).fill(long)])
  assert.equal(many.stdout, '7\n131071\n')
  const tooLong = await run(['echo', `${long}a`])
  assert.equal(tooLong.status, 'failed')
  assert.match(tooLong.error ?? '', /Argument 1 is longer than 131071 bytes/)
})

test('too much output, and too many processes, end with a sentence that says so', async () => {
  const loud = await run('yes')
  assert.equal(loud.status, 'failed')
  assert.match(loud.error ?? '', /^Command output quota exceeded \(\d+ of 524288 bytes\)/)
  // The parent forks until the guest refuses; each child leaves the loop and turns into a sleep,
  // so that none makes room.
  const crowd = await run([
    'python3',
    '-c',
    'import os\nwhile os.fork(): pass\nos.execlp("sleep", "sleep", "84")',
  ])
  assert.match(crowd.error ?? '', /^Guest process quota reached \(64\)/)
  // No disk is full here: the words on stderr are enough to bring about the quota message.
  const full = await run('echo "write: No space left on device" >&2')
  assert.match(full.error ?? '', /^Guest disk quota reached/)
  assert.deepEqual(await processes(), [])
})

test('a source that outgrows its quota ends what writes there, and can be made smaller', async () => {
  const { backend, paths } = app
  const excess = /Workspace write quota exceeded \(\d+ of 268435456 bytes\)/
  // The last sleep keeps the command alive until a count has seen the 300 MiB, which are over the
  // 256 MiB (268,435,456 bytes) allowed.
  const growing = await run('sleep 1; fallocate -l 300M large; sleep 86')
  assert.equal(growing.status, 'failed')
  assert.match(growing.error ?? '', excess)
  // While the source is over its quota, even one more byte is refused.
  await assert.rejects(backend.files.writeGuestFile('small', 'x'), excess)
  // Long enough for a count: what is there already ends nobody.
  assert.equal((await run('mv large moved; sleep 5; mv moved large')).status, 'succeeded')
  // Replacing the 300 MiB with eleven bytes is let through, since it makes the source smaller.
  // After that `small` has room again.
  await backend.files.writeGuestFile('large', 'small again')
  await backend.files.writeGuestFile('small', 'x')
  rmSync(join(paths.sourceDir, 'large'))
})

test('two cancellations share the first reason', async () => {
  const handle = app.backend.startCommand(['sleep', '83'])
  await handle.started
  // The second call names no reason and gets the status that the first has brought about.
  const [one, two] = await Promise.all([handle.cancel({ reason: 'stopped' }), handle.cancel()])
  assert.deepEqual([one.status, two.status], ['stopped', 'stopped'])
})

test('a guest that ended by itself is replaced, and its data is there again', async () => {
  await run('echo data > /state/kept')
  const handle = app.backend.startCommand(['sleep', '85'])
  await handle.started
  // The guest ends here without the backend being asked. After this stop `ensureSandbox` boots
  // another; after the kill below, `run` has to do so by itself.
  await app.backend.sandbox!.stopWithTimeout(PATIENCE_MS)
  assert.equal((await handle.result).status, 'failed')
  await app.backend.ensureSandbox()
  await app.backend.sandbox!.killWithTimeout(PATIENCE_MS)
  assert.equal((await run('cat /state/kept')).stdout, 'data\n')
})

test('files: limits, links, missing parents, and a mode that stays', async () => {
  const {
    backend: { files },
    paths,
  } = app
  const MIB = 1024 ** 2
  // The limit itself is allowed: exactly 8 MiB pass, and one byte more does not.
  await files.writeGuestFile('big', Buffer.alloc(8 * MIB, 1))
  await assert.rejects(files.writeGuestFile('big', Buffer.alloc(8 * MIB + 1)), {
    message: 'Guest file write exceeds the secure guest filesystem limit',
  })
  assert.equal((await files.readGuestFile('big')).length, 8 * MIB)
  await assert.rejects(files.readGuestFile('big', { maxBytes: MIB }), /exceeds the secure guest/)

  await run('echo old > script.sh; chmod 750 script.sh; mkdir real; ln -s real link; ln -s script.sh alias')
  // The name with a leading `@` and the absolute path lead to the same file, whose mode 750
  // outlives the write.
  await files.writeGuestFile('@script.sh', 'neu ä')
  assert.equal(Buffer.from(await files.readGuestFile('/workspace/script.sh')).toString(), 'neu ä')
  assert.equal((await files.statGuestPath('script.sh')).mode, 0o750)
  const denied = { message: 'Guest filesystem access denied' }
  // In turn: a linked parent folder, a linked file, a way out of the workspace, and a platform
  // file that can be seen but not written.
  for (const path of ['link/x', 'alias', '../etc/passwd', '/opt/quorlin/app-sync/store.mjs']) {
    await assert.rejects(files.writeGuestFile(path, 'x'), denied, path)
  }
  // A write does not create missing parents; `makeGuestDirectory` does, several levels at once.
  await assert.rejects(files.writeGuestFile('none/x', 'x'), { code: 'GUEST_PATH_MISSING' })
  await assert.rejects(files.readGuestFile('none'), { code: 'GUEST_PATH_MISSING' })
  await assert.rejects(files.writeGuestFile('real', 'x'), /Is a directory/)
  await files.makeGuestDirectory('none/deeper')
  await files.writeGuestFile('none/deeper/x', '')
  assert.deepEqual(await files.listGuestDirectory('none/deeper').then(([entry]) => entry?.name), 'x')
  assert.equal(await files.guestPathExists('/opt/quorlin/app-sync/store.mjs'), true)
  // The link is made on the host, past the guest's own checks, and reading through it must still
  // be denied.
  symlinkSync('/etc/shadow', join(paths.sourceDir, 'shadow'))
  await assert.rejects(files.readGuestFile('shadow'), denied)
})

test('a write that fails half-way leaves the file as it was', async () => {
  await run('echo old > /var/tmp/kept')
  const { sandbox } = app.backend
  // That folder holds 64 MiB.
  const exec = await sandbox!.execStreamWith(
    { agent: 'replace-file' },
    { args: ['/var/tmp/kept', '99999999'], user: 'quorlin', stdin: 'pipe' },
  )
  const input = exec.takeStdin()!
  // 99 MiB cannot fit into 64, so the space runs out midway. The writes are not awaited one by
  // one, as the other end may stop reading; `allSettled` takes in those that fail.
  const sent = Array.from({ length: 99 }, () => input.write(Buffer.alloc(1024 ** 2)))
  const { exitCode, stderr } = await exec.collect()
  await Promise.allSettled(sent)
  assert.deepEqual([exitCode, stderr], [1, 'No space left on device'])
  // The listing shows that no half-written file stays beside the old one.
  assert.equal((await run('cd /var/tmp; cat kept; ls -A')).stdout, 'old\nkept\n')
})

test('a power cut takes back no written file', onlyAsRoot, async () => {
  const folder = join(app.paths.workspaceRoot, 'own-disk')
  mkdirSync(folder)
  const file = join(folder, 'new')
  const agent = join(import.meta.dirname, '../../../platform/sandbox/guest')
  const script = 'import sys; sys.path.append(sys.argv[1]); import agent; agent.replace_file(*sys.argv[2:])'
  // Calls the agent's `replace_file` directly on this computer, without a guest. `-B` keeps Python
  // from leaving compiled files in the source tree.
  const write = async () => execFileSync('python3', ['-B', '-c', script, agent, file, '4'], { input: 'text' })
  using _left = await cutPowerAfter(folder, write)
  assert.equal(readFileSync(file, 'utf8'), 'text')
})

test('a second name for a file is fine within the source, and never mounted when it lies elsewhere', async () => {
  const { backend, paths } = app
  const prepare = () =>
    backend.prepareProject({ projectId: paths.localWorkspaceId, workspaceHostPath: paths.sourceDir })
  // All three names lie within the source, so the project can be prepared. The fourth name, made
  // outside below, is what gets the file refused, and the message may give any of the three inner
  // names.
  await run('mkdir -p deep && echo x > one && ln one deep/two && ln one deep/three')
  await prepare()
  linkSync(join(paths.sourceDir, 'one'), join(paths.workspaceRoot, 'outside'))
  await assert.rejects(prepare(), {
    message: /^Workspace contains a hard-linked file that cannot be safely mounted: (one|two|three)$/,
  })
})
