/*
 * Runs the helper program as a child process and checks its exit status, its text and the folders
 * it leaves behind. One test library, opened before the first test and disposed of after the last,
 * lends its home, image and archive to the tests. Tests that load an image do so in homes of their
 * own below that one, so that they can't disturb it. Most runs go through `msb`; tests that need
 * mounts, limits or simultaneous runs build their own command line.
 */
import assert from 'node:assert/strict'
import { execFile, spawnSync } from 'node:child_process'
import { mkdir, readdir, readFile, stat, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { after, before, test } from 'node:test'
import { promisify } from 'node:util'
import { testAsOrdinaryUser } from './testing/test-as-ordinary-user.ts'
import { ACCOUNTS, IMAGE, openTestLibrary, type TestLibrary } from './testing/test-guest.ts'

const run = promisify(execFile)

let opened: TestLibrary

before(async () => {
  opened = await openTestLibrary()
})

// If opening the library failed, `opened` is still undefined, and the failure of `before` should
// be what gets reported.
after(() => opened?.[Symbol.asyncDispose]())

testAsOrdinaryUser(import.meta.filename)

/**
 * The environment holds just these three variables, so nothing else from the developer's shell
 * reaches the helper. The defaults are evaluated at each call, after `before` has set `opened`. A
 * failing run doesn't throw: its status and stderr come back for the test to judge.
 */
function msb(words: string[], { home = opened.home, path = process.env.PATH } = {}) {
  const env = { PATH: path, MSB_HOME: home, MSB_CONFIG_PATH: join(home, 'config.json') }
  const { status, stdout, stderr } = spawnSync(opened.helper, words, { env, encoding: 'utf8' })
  return { status, stdout, stderr }
}

test('it tells its version and the digest of an image', async () => {
  assert.match(msb(['--version']).stdout, /\b0\.7\.8\b/)
  const index = JSON.parse(await readFile(join(opened.home, 'image/archive/index.json'), 'utf8'))
  const inspected = msb(['image', 'inspect', IMAGE, '--format', 'json'])
  assert.equal(JSON.parse(inspected.stdout).digest, index.manifests[0].digest)
  assert.match(msb(['image', 'inspect', 'nothing:1', '--format', 'json']).stderr, /image not cached/)
  assert.match(msb(['load']).stderr, /usage/)
})

test('several may load an image at once, and one that nothing starts from any more goes', async () => {
  const home = join(opened.home, 'loading')
  const images = join(home, 'cache/images')
  const env = { PATH: '/usr/bin:/bin', MSB_HOME: home }
  const words = ['load', '--input', join(opened.home, 'image/archive.tar'), '--tag', IMAGE]
  // Each key serves as a digest and a folder name, each value as the record that mentions the
  // image. `unused` has no record, so its folder is the one that a load should clear away.
  const earlier = {
    kept: 'snapshots/group/one/snapshot.json',
    used: 'sandboxes/app/sandbox.json',
    unused: '',
  }
  for (const [digest, record] of Object.entries(earlier)) {
    await mkdir(join(images, digest, 'system'), { recursive: true })
    if (!record) continue
    await mkdir(dirname(join(home, record)), { recursive: true })
    await writeFile(join(home, record), JSON.stringify({ image: { digest: `sha256:${digest}` } }))
  }
  // An empty record names no image, and the loads must succeed in spite of it.
  await mkdir(join(home, 'sandboxes/emptied'))
  await writeFile(join(home, 'sandboxes/emptied/sandbox.json'), '')
  // `msb` would block until each load ended, so these use the asynchronous `run`, which also
  // rejects when a load exits with an error.
  await Promise.all([1, 2, 3].map(() => run(opened.helper, words, { env })))
  const left = await readdir(images)
  // The three are `kept`, `used` and the image just loaded: three loads leave one folder between
  // them, and `unused` is gone.
  assert.equal(left.length, 3)
  assert.ok(left.includes('kept') && left.includes('used'))
})

test('a repair unpacks an image again only when its files are not as they were', async () => {
  const home = join(opened.home, 'repair')
  const load = ['load', '--input', join(opened.home, 'image/archive.tar'), '--tag', IMAGE]
  const repair = [...load, '--repair']
  assert.equal(msb(load, { home }).status, 0)
  const images = join(home, 'cache/images')
  const image = join(images, (await readdir(images))[0]!)
  // A folder that was unpacked again would be a new one with another inode number, so an unchanged
  // number shows that the repair left it alone.
  const { ino } = await stat(image)
  assert.equal(msb(repair, { home }).status, 0)
  assert.equal((await stat(image)).ino, ino)
  // From a single file up to the whole `system` folder. Each round starts from what the previous
  // repair restored.
  for (const lost of ['system/000/etc/passwd', 'system/001', 'system/000', 'system']) {
    msb(['layer', 'remove', join(image, lost)], { home })
    assert.equal(msb(repair, { home }).status, 0)
    assert.equal(await readFile(join(image, 'system/000/etc/passwd'), 'utf8'), ACCOUNTS['etc/passwd'])
    assert.deepEqual(await readdir(join(image, 'system')), ['000', '001', '002'])
    assert.equal((await readdir(images)).length, 1)
  }
})

test('a damaged archive leaves no image', async () => {
  // The first 7 characters are the prefix `sha256:`; blobs are stored under the bare hash.
  const blob = (digest: string) => readFile(join(opened.home, 'image/archive/blobs/sha256', digest.slice(7)))
  const index = JSON.parse(await readFile(join(opened.home, 'image/archive/index.json'), 'utf8'))
  const manifest = JSON.parse((await blob(index.manifests[0].digest)).toString())
  const archive = await readFile(join(opened.home, 'image/archive.tar'))
  // Finds the first layer's bytes inside the tar and goes 100 bytes into them. Flipping one bit
  // there leaves the sizes and the tar's own headers as they were, so only the layer's content is
  // wrong.
  const middle = archive.indexOf(await blob(manifest.layers[0].digest)) + 100
  archive[middle] = archive[middle]! ^ 1
  await writeFile(join(opened.home, 'damaged.tar'), archive)

  // Where the sound image is, it would be taken as it is.
  const home = join(opened.home, 'other')
  const loaded = msb(['load', '--input', join(opened.home, 'damaged.tar'), '--tag', 'damaged:1', '--quiet'], {
    home,
  })
  assert.equal(loaded.status, 1)
  assert.match(loaded.stderr, /damaged/)
  assert.equal(msb(['image', 'inspect', 'damaged:1'], { home }).status, 1)
})

test('a guest starts where core files are forbidden and no protocol has a name', () => {
  const home = join(opened.home, 'small-system')
  // In `sh -c`, the words after the script become `$0` and `$@`: here `$0` is `prlimit`, and the
  // rest are its arguments. The private mount namespace keeps the system's own `/etc/protocols` as
  // it is. Mounting needs root, so other users test the core limit alone.
  const nameless = 'mount --bind /dev/null /etc/protocols && exec "$0" "$@"'
  const system = process.getuid!() === 0 ? ['unshare', '--mount', 'sh', '-c', nameless] : []
  const [command, ...words] = [...system, 'prlimit', '--core=0:0', opened.helper, 'doctor']
  const { status, stderr } = spawnSync(command!, words, {
    env: { PATH: process.env.PATH, MSB_HOME: home },
    encoding: 'utf8',
  })
  assert.deepEqual([status, stderr], [0, ''])
})

test('the doctor starts a guest, or names what is missing and how to get it', async () => {
  const healthy = msb(['doctor'])
  assert.deepEqual([healthy.status, healthy.stderr], [0, ''])
  assert.match(healthy.stdout, /share the kernel/)
  // A second run must tell the same as the first.
  assert.equal(msb(['doctor']).stdout, healthy.stdout)

  const programs = join(opened.home, 'programs')
  await mkdir(programs)
  // Links to these programs alone, so that bubblewrap is the one thing missing. The search adds
  // the `sbin` folders, which an ordinary user's PATH may lack.
  for (const name of ['pasta', 'nft', 'ip', 'newuidmap', 'newgidmap', 'mkfs.ext4', 'e2fsck', 'fuse2fs']) {
    const { stdout } = spawnSync('/bin/sh', ['-c', `PATH=$PATH:/usr/sbin:/sbin command -v ${name}`], {
      encoding: 'utf8',
    })
    await symlink(stdout.trim(), join(programs, name))
  }
  const ill = msb(['doctor'], { path: programs })
  assert.equal(ill.status, 1)
  assert.match(ill.stderr, /Missing: bubblewrap\..*\n {2}sudo apt-get install bubblewrap/)

  // The trial that passed says nothing about another program.
  const broken = join(opened.home, 'broken-programs')
  await mkdir(broken)
  // Comes first in the search path and so hides the real `mkfs.ext4`; it must be executable to be
  // found.
  await writeFile(join(broken, 'mkfs.ext4'), '#!/bin/sh\nexit 1\n', { mode: 0o755 })
  assert.match(msb(['doctor'], { path: `${broken}:${process.env.PATH}` }).stderr, /could not be formatted/)
})

test('where the system forbids user namespaces, the doctor names what allows them for good', async () => {
  // Each key is a file name and its content. In the patterns, `\1` demands that `sysctl -p` reads
  // the very file that `tee` wrote.
  const remedies = {
    'apparmor_restrict_unprivileged_userns 1':
      /userns,\n\}' \| sudo tee \/etc\/apparmor\.d\/quorlin-msb && sudo /,
    'unprivileged_userns_clone 0':
      /echo kernel\.unprivileged_userns_clone=1 \| sudo tee -a (\S+) && sudo sysctl -p \1\n$/,
    'no_rule 0': /echo user\.max_user_namespaces=15000 \| sudo tee -a (\S+) && sudo sysctl -p \1\n$/,
  }
  for (const [rule, remedy] of Object.entries(remedies)) {
    const [name, value] = rule.split(' ') as [string, string]
    // This folder is mounted over `/proc/sys/kernel`, so the doctor sees one rule there at a time.
    // With `no_rule` it finds neither of the other two, and only the limit on namespaces is left
    // to blame.
    const rules = join(opened.home, name)
    await mkdir(rules)
    await writeFile(join(rules, name), value)
    // A user namespace has its own limit on those in it.
    const limit = 'echo 0 >/proc/sys/user/max_user_namespaces'
    const script = `${limit} && mount --bind "$1" /proc/sys/kernel && exec "$0" doctor`
    const words = ['--user', '--map-root-user', '--mount', 'sh', '-c', script, opened.helper, rules]
    const { stderr } = spawnSync('unshare', words, {
      env: { PATH: process.env.PATH, MSB_HOME: join(opened.home, 'forbidden') },
      encoding: 'utf8',
    })
    assert.match(stderr, /^This system forbids user namespaces .*\n {2}/)
    assert.match(stderr, remedy)
  }
})

test('where a home can hold no guest, as in a container, the doctor says where one can', async () => {
  const home = join(opened.home, 'container')
  await mkdir(home)
  // Without an upper folder, an overlay is read-only and needs at least two lower ones, hence
  // `image:packages`, both relative to the folder that `cd` enters. The home must exist beforehand
  // as the mount point.
  const script = `cd ${opened.home} && mount -t overlay none -o lowerdir=image:packages ${home} && exec "$0" doctor`
  const words = ['--user', '--map-root-user', '--mount', 'sh', '-c', script, opened.helper]
  const { stderr } = spawnSync('unshare', words, {
    env: { PATH: process.env.PATH, MSB_HOME: home },
    encoding: 'utf8',
  })
  assert.match(stderr, /^Apps can't run on the file system of \S+ \(overlayfs\)\. Set QUORLIN_DATA_DIR .*\n$/)
})
