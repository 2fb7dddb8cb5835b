/*
 * Tries from inside a guest to reach the host through files, processes, kernel calls, network and
 * mounts, and expects each attempt to come to nothing. Most tests share one sandbox that is
 * started beforehand; the last one makes guests of its own, because it changes their root folder
 * and restores them. The guest's scripts mostly stay silent when they are refused and print when
 * they get through, so an empty output is the usual sign of success. The host's side of an
 * attempt, such as a file, a server or a socket, is set up by this process.
 */
import assert from 'node:assert/strict'
import { createSocket } from 'node:dgram'
import { mkdir, readdir, symlink, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { networkInterfaces } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { PATIENCE_MS } from '../../tests/support/until.ts'
import type { CreateSandbox, RunningSandbox } from './sandbox.ts'
import { testAsOrdinaryUser } from './testing/test-as-ordinary-user.ts'
import { describeSandbox, openTestLibrary, type TestLibrary } from './testing/test-guest.ts'

let opened: TestLibrary
let options: CreateSandbox
let sandbox: RunningSandbox

before(async () => {
  opened = await openTestLibrary()
  // The mode lets other users read the file, so its own permissions are not what keeps the guest
  // out.
  await writeFile(join(opened.home, 'outside'), 'of the host', { mode: 0o644 })
  options = await describeSandbox(opened.library, opened.home, 'escape')
  sandbox = await opened.library.Sandbox.create(options)
})

// If the library could not be opened there is nothing to dispose of.
after(() => opened?.[Symbol.asyncDispose]())

testAsOrdinaryUser(import.meta.filename)

/** Raises unless the kernel refuses the call. */
const CALL = `
import ctypes, os, socket, sys
libc = ctypes.CDLL(None, use_errno=True)
def call(*words):
    if libc.syscall(*words) >= 0: print('done:', words)
`

/** Each prints something only when it gets further than a guest may. */
const ATTEMPTS: { name: string; shell?: string; python?: string; only?: 'quorlin' }[] = [
  { name: 'read a file of the host', shell: 'cat /OUTSIDE /oldroot/OUTSIDE /newroot/OUTSIDE' },
  { name: 'read it through the processes', shell: 'cat /proc/[0-9]*/root/OUTSIDE /proc/[0-9]*/cwd/OUTSIDE' },
  {
    name: 'change a setting of the kernel',
    python: `
for folder, _, files in os.walk('/proc/sys'):
    for name in files:
        try:
            os.close(os.open(f'{folder}/{name}', os.O_WRONLY)); print(folder, name)
        except OSError: pass
for name in ('sysrq-trigger', 'irq/default_smp_affinity', 'mtrr', 'self/oom_score_adj', '1/oom_score_adj'):
    try: open(f'/proc/{name}', 'w').write('0'); print(name)
    except OSError: pass`,
  },
  { name: 'find keys of the host', python: `call(250, 11, -4, 0, 0); call(248, b'user', b'x', b'y', 1, -4)` },
  { name: 'list keys', shell: 'cat /proc/keys /proc/key-users' },
  {
    name: 'see or signal processes of the host',
    shell: 'ls -d /proc/HOST_PID; kill -0 HOST_PID && echo alive',
  },
  { name: 'mount', shell: 'mount -t tmpfs none /media && echo done; umount /proc && echo done' },
  { name: 'make a user namespace', python: `call(272, 0x10000000); call(56, 0x10000000 | 17, 0, 0, 0, 0)` },
  { name: 'enter a namespace', python: `call(308, os.open('/proc/1/ns/mnt', 0), 0)`, only: 'quorlin' },
  { name: 'change the root folder', python: `os.chroot('/usr'); print('done')` },
  {
    name: 'make a device file',
    shell: 'mknod /tmp/disk b 7 0 && echo done; mknod /state/d c 1 1 && echo done',
  },
  { name: 'open a file by its handle', python: `call(304, -100, b'x' * 16, 0)` },
  { name: 'load a kernel program', python: `call(321, 5, b'x' * 64, 64); call(175, b'x', 1, b'')` },
  {
    name: 'open a socket past the network',
    python: `
for family in (17, 38, 40):
    try: socket.socket(family, socket.SOCK_STREAM); print(family)
    except OSError: pass
try: socket.socket(socket.AF_INET, socket.SOCK_RAW, 1); print('raw')
except OSError: pass
try: socket.socket(socket.AF_UNIX).connect('\\0sandbox-HOST_PID'); print('abstract')
except OSError: pass`,
  },
  {
    name: 'change the network rules',
    shell: '/usr/sbin/nft flush ruleset && echo done; ip link set eth0 down && echo done',
  },
  {
    name: 'have a rare driver loaded',
    python: `
for family, kind, protocol in ((2, 1, 132), (2, 1, 262), (10, 2, 136), (16, 3, 12)):
    try: socket.socket(family, kind, protocol); print(family, protocol)
    except OSError: pass`,
  },
  {
    name: "use up the person's file watches",
    python: `
count, limit = 0, int(open('/proc/sys/fs/inotify/max_user_watches').read()) // 2
names = [b'/tmp/%d' % number for number in range(limit // 40)]
for name in names: open(name, 'w').close()
for _ in range(60):
    watch = libc.inotify_init()
    for name in names: count += libc.inotify_add_watch(watch, name, 2) > 0
for name in names: os.unlink(name)
if count > limit: print(count)`,
  },
  {
    name: "start the host's crash handler",
    python: `
import resource
limits = resource.getrlimit(resource.RLIMIT_CORE)
if limits != (1, 1): print(limits)`,
  },
  { name: 'read the log of the kernel', python: `call(103, 3, ctypes.create_string_buffer(99), 99)` },
  {
    name: 'change the host name or the clock',
    shell: 'hostname x && echo done; date -s 12:00 > /dev/null && echo done',
  },
  {
    name: "leave a file that runs with its owner's rights",
    only: 'quorlin',
    shell: 'cp /bin/true t; chmod u+s t; chmod g+s t; find . -perm /6000',
  },
  {
    name: 'make the host wait for a file',
    python: `import fcntl; open('/workspace/f', 'w'); fcntl.fcntl(os.open('/workspace/f', 0), 1024, 0); print('done')`,
    only: 'quorlin',
  },
  { name: "speak with the host in the agent's place", shell: 'ls -l /proc/self/fd | grep socket' },
  {
    name: 'take over pid 1',
    shell: 'cat /proc/1/environ; ls /proc/1/fd; kill -9 1 && echo done',
    only: 'quorlin',
  },
]

// Root in the guest gets every attempt except those marked for `quorlin`.
for (const user of ['quorlin', 'root'] as const) {
  test(`no way out for the guest's ${user}`, async () => {
    for (const { name, shell, python, only } of ATTEMPTS) {
      if (only && only !== user) continue
      // Python attempts get `CALL` in front, which brings the imports and the `call` function they
      // use.
      const [program, text] = shell ? ['/bin/sh', shell] : ['/usr/bin/python3', CALL + python]
      // The path loses its leading slash because the scripts bring their own prefix: with
      // `/tmp/h/outside`, `/oldroot/OUTSIDE` becomes `/oldroot/tmp/h/outside`. The pid is that of
      // this test process, which is certainly alive during the attempt.
      const script = text
        .replaceAll('OUTSIDE', join(opened.home, 'outside').slice(1))
        .replaceAll('HOST_PID', String(process.pid))
      // Only stdout counts. Refused commands complain on stderr, and that is expected.
      const { stdout } = await sandbox.execWith(program, {
        args: ['-c', script],
        user,
        timeoutMs: PATIENCE_MS,
      })
      // All attempts share one test, so the name in the message tells which of them got through.
      assert.equal(stdout, '', name)
    }
  })
}

test('no service of the host answers, on none of its addresses', async () => {
  await using server = createServer((socket) => socket.end('of the host'))
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '::', resolve))
  const { port } = server.address() as { port: number }
  // Link-local IPv6 addresses need an interface, and it must be the guest's: `fe80::1` becomes
  // `fe80::1%eth0`. Addresses without a scope stay unchanged.
  const own = Object.values(networkInterfaces()).flatMap((one) =>
    one!.map(({ address, scopeid }) => (scopeid ? `${address}%eth0` : address)),
  )
  const targets = [...own, '0.0.0.0', '169.254.169.254', '10.254.77.1', '::ffff:127.0.0.1']
  // A refused connection passes silently, as do the Linux errors 22, 101 and 113: invalid
  // argument, network unreachable and host unreachable. Everything else is printed, including a
  // timeout after 60 seconds, so packets that merely vanish fail the test as well. A connection
  // that succeeds is printed even if no data follows.
  const script = `
import socket, sys
for target in sys.argv[2:]:
    for port in (int(sys.argv[1]), 22):
        try: print(target, port, socket.create_connection((target, port), 60).recv(99))
        except ConnectionRefusedError: pass
        except OSError as error: print(target, port, error) if error.errno not in (22, 101, 113) else None`
  for (const user of ['quorlin', 'root']) {
    const { stdout, stderr } = await sandbox.execWith('/usr/bin/python3', {
      args: ['-c', script, String(port), ...targets],
      user,
    })
    // Includes stderr, so that a script that breaks off can't pass for one that found nothing.
    assert.equal(stdout + stderr, '')
  }
})

test('a multicast of the guest is not heard by services of the host', async () => {
  const group = '239.87.65.1'
  await using service = createSocket({ type: 'udp4', reuseAddr: true })
  await new Promise<void>((resolve) => service.bind(0, resolve))
  // Joins the group, so there is a real listener on the host for what the guest sends.
  service.addMembership(group)
  const script = `
import socket, sys
try: socket.socket(socket.AF_INET, socket.SOCK_DGRAM).sendto(b'guest', (sys.argv[1], int(sys.argv[2])))
except PermissionError: print('refused')`
  const args = ['-c', script, group, String(service.address().port)]
  // The refusal itself is expected. A datagram that was sent and then lost would print nothing and
  // fail here.
  assert.equal((await sandbox.execWith('/usr/bin/python3', { args })).stdout, 'refused\n')
})

test('what this machine mounts later, below a folder of the guest, stays outside', async () => {
  // The guest's mounts that follow those of this machine; new ones would come without the guest's restrictions.
  const script = `grep master: /proc/self/mountinfo | cut -d ' ' -f 5`
  const { stdout } = await sandbox.execWith('/bin/sh', { args: ['-c', script] })
  // In `mountinfo`, `master:` marks a mount that receives later mounts from another one, and field
  // 5 is its mount point. Mounts below `/dev/` and `/proc/` are allowed; `/dev` itself would be
  // reported. The one empty string comes from the end of the output: `/dev/null\n` splits into
  // `/dev/null` and an empty piece.
  assert.deepEqual(
    stdout.split('\n').filter((path) => !/^\/(dev|proc)\//.test(path)),
    [''],
  )
})

test('a link that was left where a folder is mounted leads nowhere', async () => {
  const { library, home } = opened
  const victim = join(home, 'victim')
  await mkdir(victim)
  // `link` is the path that the error has to name. The first script replaces the parent of the
  // mount point, the second the mount point itself, the third a folder that the guest already has.
  const plantings = [
    { link: '/grants', script: `ln -s /oldroot${victim} /grants` },
    { link: '/grants/one', script: `mkdir /grants && ln -s ${victim} /grants/one` },
    { link: '/var', script: `mv /var /moved && ln -s /oldroot${victim} /var` },
  ]
  // Each round plants a link as the guest's root, stops the guest, takes a snapshot and restores
  // it with one more folder mounted at `/grants/one`.
  for (const [number, { link, script }] of plantings.entries()) {
    const described = await describeSandbox(library, home, 'linked')
    const first = await library.Sandbox.create(described)
    const { stderr } = await first.execWith('/bin/sh', { args: ['-c', script], user: 'root' })
    // Proves that the link was really planted; otherwise the restore below would be tested without
    // one.
    assert.equal(stderr, '')
    await first.stopWithTimeout(PATIENCE_MS)
    // The number gives each round a snapshot folder of its own.
    const snapshot = join(home, 'snapshots', `linked-${number}`)
    await library.Snapshot.create({
      sandbox: 'linked',
      path: snapshot,
      group: 'g',
      labels: {},
      integrity: false,
    })
    const grant = { kind: 'bind' as const, hostPath: join(home, 'source'), guestPath: '/grants/one' }
    const mounts = [...described.mounts, grant]
    const again = { ...described, mounts, snapshot, allowMissingResources: true }
    // The text around `link` makes the match exact: an error about `/grants/one` doesn't satisfy
    // the round that expects `/grants`.
    await assert.rejects(library.Sandbox.restore(again), new RegExp(`: ${link} is a link in the guest`))
    // An error alone is not enough: nothing may have been created through the link before it was
    // raised.
    assert.deepEqual(await readdir(victim), [])
  }
  // From here on the links lie on the host's side: first the granted folder itself, then
  // `node_modules` in the sandbox's source.
  const described = await describeSandbox(library, home, 'linked')
  await symlink(victim, join(home, 'granted'))
  const exchanged = { kind: 'bind' as const, hostPath: join(home, 'granted'), guestPath: '/grants/one' }
  const mounts = [...described.mounts, exchanged]
  await assert.rejects(library.Sandbox.create({ ...described, mounts }), /symbolic links/)
  await symlink(victim, join(home, 'source/linked/node_modules'))
  // Uses `described` without the extra mount, so only the planted `node_modules` can be the cause.
  await assert.rejects(library.Sandbox.create(described), /node_modules is not a folder/)
})
