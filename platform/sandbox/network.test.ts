/*
 * Runs itself again in a network namespace of its own, builds a small outside world there and
 * boots one guest that all tests share. A second namespace plays the hosts behind a private and a
 * public address, and a tiny UDP name server answers from a fixed table. Each test runs a Python
 * script in the guest and compares what it prints. The hosts and the name server must be up before
 * the guest. The tests leave addresses, links and a packet filter behind, so later tests run in
 * the network that earlier ones have changed.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { chmod, mkdir, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { onlyAsRoot } from '../../tests/support/only-as-root.ts'
import type { RunningSandbox } from './sandbox.ts'
import { describeSandbox, openTestLibrary, type TestLibrary } from './testing/test-guest.ts'

const { skip } = onlyAsRoot

// The file starts over in a network namespace of its own: other tests must not see its addresses come and go.
if (!skip && !process.env.OWN_NETWORK) {
  // A new network namespace starts with its loopback down. The tmpfs over /run/netns keeps the
  // namespaces named below out of the machine's own list. `sh -c` takes the first word after the
  // script as `$0`, here the Node binary, and the rest as `$@`.
  const setUp = 'ip link set lo up && mount --mkdir -t tmpfs none /run/netns && exec "$0" "$@"'
  const again = [process.execPath, ...process.execArgv, import.meta.filename]
  const { status } = spawnSync('unshare', ['--net', '--mount', 'sh', '-c', setUp, ...again], {
    env: { ...process.env, OWN_NETWORK: '1' },
    stdio: 'inherit',
  })
  // The outer process ends here and never registers a test. The status is null when the child died
  // from a signal or couldn't be started, which must count as a failure.
  process.exit(status ?? 1)
}

const NETWORK = 'hosts'
const PRIVATE_HOST = '10.87.65.2'
const PUBLIC_HOST = '198.51.100.7'
const NAME_SERVER = '127.87.65.53'
const LATE_ADDRESS = '10.87.66.1'

/**
 * Three names lead to the same private host, but the guest may learn only two of them.
 * `registry.company.example` lies under the search domain that `before` writes into the resolver
 * configuration, while `rebinding.example` looks like any outside name.
 */
const NAMES: Record<string, string> = {
  'public.example': PUBLIC_HOST,
  'rebinding.example': PRIVATE_HOST,
  'loopback.example': '127.0.0.1',
  'printer.lan': PRIVATE_HOST,
  'registry.company.example': PRIVATE_HOST,
}

let opened: TestLibrary
let sandbox: RunningSandbox
const cleanUp: (() => void)[] = []
/**
 * Splits at single spaces, so no argument may contain one. A command that fails throws and ends
 * the set-up or the test.
 */
const ip = (words: string) => execFileSync('ip', words.split(' '))

// The `skip` option of the tests doesn't reach this hook, so it has to check for itself. `opened`
// then stays undefined, which `after` allows for.
before(async () => {
  if (skip) return
  await startHosts()
  await startNameServer()
  opened = await openTestLibrary()
  // The helper sees a resolver configuration of ours.
  const resolvers = join(opened.home, 'resolv.conf')
  await writeFile(resolvers, `search company.example\nnameserver ${NAME_SERVER}\n`)
  const helper = join(opened.home, 'helper')
  // The bind mount happens in the mount namespace that the wrapper unshares, so /etc/resolv.conf
  // changes for the helper alone. This text ends up between single quotes in the wrapper and must
  // not contain one; the inner shell expands `$0` to the real helper and `$@` to its arguments.
  const start = `mount --bind ${resolvers} /etc/resolv.conf && PATH=${await writeFailingPrograms()}:$PATH exec "$0" "$@"`
  await writeFile(helper, `#!/bin/sh\nexec unshare --mount sh -c '${start}' ${opened.helper} "$@"\n`)
  await chmod(helper, 0o755)
  process.env.MSB_PATH = helper
  const options = await describeSandbox(opened.library, opened.home, 'network')
  sandbox = await opened.library.Sandbox.create(options)
})

after(async () => {
  await opened?.[Symbol.asyncDispose]()
  for (const end of cleanUp) end()
})

/**
 * `ip` and `nft`, each of which fails once for a file beside it; the guest's root runs them too. After the helper's
 * first look at the machine's addresses there is another one.
 */
async function writeFailingPrograms(): Promise<string> {
  const folder = join(opened.home, 'programs')
  await mkdir(folder)
  // The scripts delete and create marker files in this folder, whichever user runs them. The mode
  // is set by `chmod` because `mkdir` would subject it to the umask.
  await chmod(folder, 0o777)
  await chmod(opened.home, 0o755)
  for (const name of ['ip', 'nft']) {
    // The fixed search path leads past this folder; otherwise the script would find and call
    // itself without end.
    const real = `PATH=/usr/sbin:/usr/bin:/sbin:/bin ${name}`
    // `mkdir` succeeds for one caller only, so the address is added exactly once, after the first
    // `ip` call that worked. The closing `exit 0` hides the failure of `mkdir` in all later calls.
    const late = `mkdir "$0.looked" 2>/dev/null && ${real} address add ${LATE_ADDRESS}/32 dev lo\nexit 0`
    // `rm` without `-f` fails when the marker is missing, which is the normal case and lets the
    // real program run. With a marker it succeeds, uses the marker up and makes this one call
    // fail. A bare `exit` passes on the real program's status.
    const script = `#!/bin/sh\nrm "$0.fails" 2>/dev/null && exit 1\n${real} "$@" || exit\n`
    await writeFile(join(folder, name), name === 'ip' ? script + late : script, { mode: 0o755 })
  }
  return folder
}

async function startHosts(): Promise<void> {
  const outer = 'outer'
  ip(`netns add ${NETWORK}`)
  ip(`link add ${outer} type veth peer name eth0 netns ${NETWORK}`)
  ip(`address add 10.87.65.1/30 dev ${outer}`)
  ip(`link set ${outer} up`)
  ip(`route add ${PUBLIC_HOST} via ${PRIVATE_HOST}`)
  for (const words of [
    `address add ${PRIVATE_HOST}/30 dev eth0`,
    `address add ${PUBLIC_HOST}/32 dev eth0`,
    'link set lo up',
    'link set eth0 up',
  ]) {
    ip(`-n ${NETWORK} ${words}`)
  }
  await serveIn(NETWORK)
}

async function serveIn(namespace: string): Promise<void> {
  // Ports 53 and 853 answer as well, so a refusal in the guest can't be blamed on a closed port.
  // Errors of a socket are swallowed because an unhandled one would end the whole server.
  const serve = `for (const port of [80, 53, 853])
    require('node:net').createServer((s) => s.on('error', () => {}).end('hello')).listen(port, () => console.log())`
  const server = spawn('ip', ['netns', 'exec', namespace, process.execPath, '-e', serve])
  cleanUp.push(() => server.kill())
  await once(server.stdout, 'data')
}

async function startNameServer(): Promise<void> {
  const server = createSocket('udp4')
  server.on('message', (query, asker) => {
    const labels: string[] = []
    let at = 12
    // Walks the name label by label, from a length byte to the next, until a zero. For
    // `public.example` it goes from 12 to 19 and stops at 27; the question then reaches up to 32,
    // with the zero and two bytes each for type and class.
    for (; query[at]; at += 1 + query[at]!) labels.push(query.toString('latin1', at + 1, at + 1 + query[at]!))
    const question = query.subarray(12, at + 5)
    // Only questions of type 1, an IPv4 address, get a record. Other types and unknown names get a
    // success without any answer.
    const address = query.readUInt16BE(at + 1) === 1 ? NAMES[labels.join('.')] : undefined
    const header = Buffer.from([query[0]!, query[1]!, 0x81, 0x80, 0, 1, 0, address ? 1 : 0, 0, 0, 0, 0])
    // The record's name is a pointer to offset 12, where the question repeats it. Then come type,
    // class, a lifetime of 9 seconds, the length 4 and the four bytes of the address.
    const answer = address ? [0xc0, 12, 0, 1, 0, 1, 0, 0, 0, 9, 0, 4, ...address.split('.').map(Number)] : []
    server.send(Buffer.concat([header, question, Buffer.from(answer)]), asker.port, asker.address)
  })
  server.bind(53, NAME_SERVER)
  await once(server, 'listening')
  cleanUp.push(() => server.close())
}

/** The guest's C library would give up a look-up after eight seconds, which a busy machine may take. */
const PREAMBLE = `import os, socket, sys
os.environ['RES_OPTIONS'] = 'timeout:10 attempts:5'
`

/**
 * Only standard output comes back, so a script that crashes shows up as missing lines. The words
 * arrive as `sys.argv[1:]`.
 */
const python = async (script: string, ...words: string[]) =>
  (await sandbox.execWith('/usr/bin/python3', { args: ['-c', PREAMBLE + script, ...words] })).stdout

test('private and public hosts are reached, name servers are not', { skip }, async () => {
  const connect = `
for target in sys.argv[1:]:
    try: print(socket.create_connection((target.split(':')[0], int(target.split(':')[1])), 60).recv(9).decode())
    except OSError as error: print(error.strerror)`
  const targets = [PRIVATE_HOST, PUBLIC_HOST].flatMap((host) =>
    [80, 53, 853].map((port) => `${host}:${port}`),
  )
  const refused = 'Connection refused'
  // Three ports for each host, in the order of `targets`. The last, empty entry comes from the
  // newline at the end of the output.
  const expected = ['hello', refused, refused, 'hello', refused, refused, '']
  assert.deepEqual((await python(connect, ...targets)).split('\n'), expected)
})

test('names resolve, but none from outside leads into the local network', { skip }, async () => {
  const look = `
for name in sys.argv[1:]:
    try: print(name, socket.gethostbyname(name))
    except OSError: print(name, None)`
  const expected = {
    'public.example': PUBLIC_HOST,
    'rebinding.example': 'None',
    'loopback.example': 'None',
    'printer.lan': PRIVATE_HOST,
    'registry.company.example': PRIVATE_HOST,
    'unknown.example': 'None',
  }
  const lines = Object.entries(expected).map(([name, address]) => `${name} ${address}\n`)
  assert.equal(await python(look, ...Object.keys(expected)), lines.join(''))
})

test('what is no question harms nobody', { skip }, async () => {
  // Over TCP a message follows two bytes with its length. The cases are nothing at all, half a
  // length, a complete message of 5 bytes, which is shorter than a DNS header, and 900 bytes where
  // 65535 were announced. Only the look-up at the end is judged.
  const script = `
to = ('127.0.0.53', 53)
noise = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
for length in range(0, 400): noise.sendto(os.urandom(length % 40), to)
for data in (b'', b'\\0', b'\\0\\5abcde', b'\\xff\\xff' + bytes(900)):
    hang_up = socket.create_connection(to); hang_up.send(data); hang_up.close()
print(socket.gethostbyname('public.example'))`
  assert.equal(await python(script), `${PUBLIC_HOST}\n`)
})

test('the name server gets look-ups only', { skip }, async () => {
  // The first flags ask an ordinary question; 0x28 sets the operation to 5, an update. The low
  // four bits of the answer's fourth byte hold the result code.
  const script = `
asking = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
asking.settimeout(60)
for flags in (b'\\1\\0', b'\\x28\\0'):
    asking.sendto(b'id' + flags + b'\\0\\1' + bytes(6) + b'\\6public\\7example\\0' + b'\\0\\1\\0\\1', ('127.0.0.53', 53))
    print(asking.recv(512)[3] & 15)`
  const [noError, notImplemented] = [0, 4]
  assert.equal(await python(script), `${noError}\n${notImplemented}\n`)
})

test('a name server that is silent over TCP holds up no other look-up', { skip }, async () => {
  // Dropping instead of rejecting leaves whoever connects waiting, while UDP still gets through.
  // The rule stays in place for the tests that follow.
  const silence = `add table inet silence
    add chain inet silence incoming { type filter hook input priority 0; }
    add rule inet silence incoming ip daddr ${NAME_SERVER} tcp dport 53 drop`
  execFileSync('nft', ['-f', '-'], { input: silence })
  // The query has 12 bytes of header, 16 of name and 4 of type and class. That makes 32, so the
  // upper byte of the length can be a plain 0.
  const script = `
query = b'id' + b'\\1\\0\\0\\1' + bytes(6) + b'\\6public\\7example\\0' + b'\\0\\1\\0\\1'
waiting = [socket.create_connection(('127.0.0.53', 53)) for _ in range(100)]
for one in waiting: one.send(bytes([0, len(query)]) + query)
print(socket.gethostbyname('public.example'))`
  assert.equal(await python(script), `${PUBLIC_HOST}\n`)
})

/** Tries a service until it is as expected for the guest. */
function triesUntil(expected: 'refused' | 'open', address: string, port: number): Promise<string> {
  // 111 is Linux's code for a refused connection. Timeouts and other errors map to None and are
  // tried again. If the wanted outcome never comes, nothing is printed and the caller compares
  // with an empty string; the pauses alone add up to 60 seconds.
  const script = `
import time
for _ in range(1200):
    probe = socket.socket()
    probe.settimeout(1)
    outcome = {0: 'open', 111: 'refused'}.get(probe.connect_ex((sys.argv[1], int(sys.argv[2]))))
    if outcome == sys.argv[3]: print(outcome); break
    time.sleep(0.05)`
  return python(script, address, String(port), expected)
}

async function triesHostUntilRefused(address: string): Promise<string> {
  await using server = createServer((socket) => socket.end()).listen(0, address)
  await once(server, 'listening')
  // The `await` matters: without it the server would be closed while the guest still probes, and
  // the refusal would come from a port where nobody listens.
  return await triesUntil('refused', address, (server.address() as { port: number }).port)
}

test('an address that the host got while the guest started is closed', { skip }, async () => {
  assert.equal(await triesHostUntilRefused(LATE_ADDRESS), 'refused\n')
})

test('an address that the host gets later is closed as well, if not at once', { skip }, async () => {
  const failures = ['ip', 'nft'].map((name) => join(opened.home, 'programs', `${name}.fails`))
  // The markers must lie there before the address appears, so that the reaction to it meets the
  // failures. The last assertion checks that both were used up.
  for (const file of failures) await writeFile(file, '')
  const address = '10.87.66.2'
  ip(`address add ${address}/32 dev lo`)
  assert.equal(await triesHostUntilRefused(address), 'refused\n')
  assert.deepEqual(failures.filter(existsSync), [])
})

test('so are the containers of the host, until their bridge leads to other computers', { skip }, async () => {
  ip('link add containers type bridge')
  ip('netns add container')
  ip('link add port master containers type veth peer name eth0 netns container')
  ip('-n container address add 10.87.67.2/24 dev eth0')
  ip('-n container link set eth0 up')
  for (const link of ['containers', 'port']) ip(`link set ${link} up`)
  ip('address add 10.87.67.1/24 dev containers')
  await serveIn('container')
  assert.equal(await triesUntil('refused', '10.87.67.2', 80), 'refused\n')
  // Until now the bridge had only the container's veth as a port. The tunnel has nobody at its
  // other end; that it is a port of the bridge is enough for the container to open up.
  ip('link add cable master containers type vxlan id 1 dstport 4789')
  ip('address add 10.87.67.3/24 dev containers')
  assert.equal(await triesUntil('open', '10.87.67.2', 80), 'open\n')
})

test('no more connections at a time than allowed', { skip }, async () => {
  // The list keeps the sockets alive, since Python closes those that nothing refers to. The server
  // ends its side after `hello`, yet a connection counts until the guest closes it, so the ninth
  // attempt fails.
  const script = `
held = []
try:
    while len(held) < 50: held.append(socket.create_connection((sys.argv[1], 80), 60))
except OSError: pass
print(len(held))`
  assert.equal(await python(script, PRIVATE_HOST), '8\n')
})
