/*
 * Exercises checkpoints, restores, signatures, size measuring and the refusal of hard links on
 * real files in temporary folders. Most tests take a disposable `workspace`, change its source
 * through `write` or direct file calls, run an operation and compare what then lies on disk.
 * Failures and kills are staged in three ways: by mocking methods of `SourceFolder`, by laying out
 * the folders that a kill would leave, and by a simulated power cut. Some tests need Unix tools
 * such as `mkfifo`, `fallocate` and `python3`, and two give up root so that permission bits have
 * an effect.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempDisposableSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { onlyAsRoot } from '../../../tests/support/only-as-root.ts'
import { cutPowerAfter } from '../../../tests/support/power-cut.ts'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { removeTree } from '../../core/files/remove-tree.ts'
import { SourceFolder } from '../../core/files/source-folder.ts'
import {
  createCheckpoint,
  listCheckpoints,
  removeUnfinishedCheckpoints,
  restoreCheckpoint,
} from './checkpoints.ts'
import { isBackendSourcePath, isShownSourcePath } from './portable-source.ts'
import { copyRecoverySource } from './recovery-source.ts'
import { settleSourceExchange } from './source-exchange.ts'
import { sourceTreeSignature } from './source-signature.ts'
import { measureSource, refuseHardLinks } from './source-size.ts'
import { SourceWork } from './source-work.ts'

/**
 * Only the source folder is created. The checkpoints folder is just a path, so the first
 * checkpoint of a test also has to create it. With `using`, the whole root is removed when the
 * test ends, even if an assertion has thrown.
 */
function workspace(files: Record<string, string> = {}) {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-source-'))
  const source = join(folder.path, 'source')
  const checkpoints = join(folder.path, 'checkpoints')
  mkdirSync(source)
  const write = (tree: Record<string, string>) => {
    for (const [path, text] of Object.entries(tree)) {
      mkdirSync(dirname(join(source, path)), { recursive: true })
      writeFileSync(join(source, path), text)
    }
  }
  write(files)
  return { root: folder.path, source, checkpoints, write, [Symbol.dispose]: () => removeTree(folder.path) }
}

/**
 * Links are listed as well as files, but an empty folder does not show up. The `+ 1` drops the
 * slash after the folder's own path.
 */
const filesBelow = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory())
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1))
    .sort()

test('a checkpoint holds the portable source, links as links, and neither pipes nor secrets', () => {
  using app = workspace({
    'src/a.ts': 'a',
    '.env': 'SECRET=1',
    'sub/.env.local': 'x',
    '.env.example': 'SECRET=',
    'node_modules/p/index.js': 'p',
    'build.log/kept.txt': 'no',
    'server.pid': '1',
  })
  symlinkSync('/etc/passwd', join(app.source, 'link'))
  execFileSync('mkfifo', [join(app.source, 'pipe')])
  chmodSync(join(app.source, 'src/a.ts'), 0o755)
  // The label of 300 characters is cut to 200 rather than refused.
  const meta = createCheckpoint(app.source, app.checkpoints, { label: 'x'.repeat(300) })
  assert.equal(meta.label.length, 200)
  const project = join(app.checkpoints, meta.id, 'project')
  // `build.log/kept.txt` is left out on account of its folder, and `.env.example` stays although
  // `.env` and `sub/.env.local` do not.
  assert.deepEqual(filesBelow(project), ['.env.example', 'link', 'src/a.ts'])
  assert.equal(readlinkSync(join(project, 'link')), '/etc/passwd')
  assert.equal(statSync(join(project, 'src/a.ts')).mode & 0o777, 0o755)
})

test('a further checkpoint takes only what has changed, and a restored file is a copy of its own', () => {
  using app = workspace({ picture: 'same', text: 'one', 'bin/run': 'run' })
  const first = createCheckpoint(app.source, app.checkpoints)
  app.write({ text: 'two' })
  chmodSync(join(app.source, 'bin/run'), 0o755)
  const second = createCheckpoint(app.source, app.checkpoints)
  // An equal inode number means that both checkpoints hold one and the same file, which then takes
  // its space once.
  const inode = ({ id }: { id: string }, path: string) =>
    statSync(join(app.checkpoints, id, 'project', path)).ino
  // `text` differs in content and `bin/run` only in its mode. Hard links share one mode, so a
  // shared `bin/run` would give one of the two checkpoints the wrong permissions.
  const shared = ['picture', 'text', 'bin/run'].filter((path) => inode(first, path) === inode(second, path))
  assert.deepEqual(shared, ['picture'])
  restoreCheckpoint(app.source, app.checkpoints, first.id, { snapshotFirst: false })
  // This writes into the existing file instead of replacing it. If the restore had hard-linked
  // `picture`, the write would also change both checkpoints.
  app.write({ picture: 'changed by the app' })
  assert.equal(readFileSync(join(app.checkpoints, second.id, 'project/picture'), 'utf8'), 'same')
})

test('a folder shares nothing with a file or a link that was there before', () => {
  using app = workspace({ data: 'file' })
  const outside = join(app.root, 'outside')
  mkdirSync(outside)
  writeFileSync(join(outside, 'private'), 'x')
  symlinkSync(outside, join(app.source, 'link'))
  createCheckpoint(app.source, app.checkpoints)
  // `data` was a file and `link` a link in the first checkpoint. Both become folders now, so the
  // earlier copy has nothing to offer for what is inside them.
  for (const name of ['data', 'link']) rmSync(join(app.source, name))
  app.write({ 'data/x': 'x', 'link/private': 'x' })
  const { id } = createCheckpoint(app.source, app.checkpoints)
  assert.deepEqual(filesBelow(join(app.checkpoints, id, 'project')), ['data/x', 'link/private'])
  // A count of 2 would mean that the second checkpoint had followed the old link and shared the
  // file outside, whose content is the same `x`.
  assert.equal(statSync(join(outside, 'private')).nlink, 1)
})

test('a file of holes takes no more space in a checkpoint than in the source', () => {
  using app = workspace({ disk: 'start' })
  const disk = join(app.source, 'disk')
  // Sets the length to 1 TiB without writing any data, so nearly the whole file is a hole.
  truncateSync(disk, 2 ** 40)
  chmodSync(disk, 0o640)
  const { id } = createCheckpoint(app.source, app.checkpoints)
  const { size, blocks, mode } = statSync(join(app.checkpoints, id, 'project/disk'))
  // Blocks are counted in units of 512 bytes, so fewer than 100 of them are less than 50 KiB for a
  // file 1 TiB long.
  assert.deepEqual([size, blocks < 100, mode & 0o777], [2 ** 40, true, 0o640])
  // The copy for a recovery point refuses the same file for its length, and the message to the
  // person names it.
  assert.throws(() => copyRecoverySource(app.source, join(app.root, 'point')), {
    code: 'RECOVERY_SOURCE_FILE_TOO_LONG',
    userMessage: /“disk”/,
  })
})

test('numbers with gaps are never filled, and foreign names are ignored', () => {
  using app = workspace({ a: 'a' })
  const ids = () => listCheckpoints(app.checkpoints).map(({ id }) => id)
  assert.deepEqual(ids(), [])
  for (let count = 0; count < 3; count++) createCheckpoint(app.source, app.checkpoints)
  // Of the numbers 1, 2 and 3, the second is removed and the third becomes 7. The next one must
  // then be 8, neither 2 nor 3.
  rmSync(join(app.checkpoints, 'checkpoint-000002'), { recursive: true })
  renameSync(join(app.checkpoints, 'checkpoint-000003'), join(app.checkpoints, 'checkpoint-000007'))
  // Two digits do not make a checkpoint name. The link below has a valid name but is no folder; if
  // it counted, the next number would be 100.
  mkdirSync(join(app.checkpoints, 'checkpoint-12'))
  symlinkSync(app.source, join(app.checkpoints, 'checkpoint-000099'))
  assert.equal(createCheckpoint(app.source, app.checkpoints).id, 'checkpoint-000008')
  assert.deepEqual(ids(), ['checkpoint-000001', 'checkpoint-000007', 'checkpoint-000008'])
})

test('what cannot be kept or put back is refused and leaves nothing behind', () => {
  using app = workspace()
  assert.throws(() => createCheckpoint(app.source, app.checkpoints), {
    message: 'Nothing to checkpoint — project is empty.',
  })
  // Neither file is portable, so the source passes the first check for emptiness and only the
  // finished copy turns out to be empty.
  app.write({ '.env': 'x', 'server.log': 'x' })
  assert.throws(() => createCheckpoint(app.source, app.checkpoints), {
    code: 'CHECKPOINT_EMPTY',
    message: 'Nothing portable to checkpoint — project only contains local installs, caches, or secrets.',
  })
  // The refused attempt had already created the checkpoints folder and a staging folder in it, and
  // only the former may remain.
  assert.deepEqual(readdirSync(app.checkpoints), [])
  app.write({ a: 'a' })
  const { id } = createCheckpoint(app.source, app.checkpoints)
  // Without its metadata the checkpoint can no longer be restored, but it stays in the list with
  // `createdAt` as null.
  rmSync(join(app.checkpoints, id, 'meta.json'))
  const cases = {
    '../x': 'INVALID_INPUT',
    [id]: 'CHECKPOINT_MISSING',
    'checkpoint-000042': 'CHECKPOINT_MISSING',
  }
  for (const [wrong, code] of Object.entries(cases)) {
    // `../x` fails on its form alone, while the other two ids are well formed and fail on what is
    // found on disk.
    assert.throws(() => restoreCheckpoint(app.source, app.checkpoints, wrong), { code })
  }
  assert.equal(listCheckpoints(app.checkpoints)[0]?.createdAt, null)
})

test('a restore brings the source back and keeps the secrets of today', () => {
  using app = workspace({ 'a.ts': 'old', '.env': 'KEY=old', 'sub/file': 'was a file' })
  const { id } = createCheckpoint(app.source, app.checkpoints)
  rmSync(join(app.source, 'sub/file'))
  // `sub/file` is a file in the checkpoint but now a folder with a secret in it. To keep the
  // secret, the restore has to put a folder where the checkpoint has the file.
  app.write({ 'a.ts': 'new', 'b.ts': 'new', '.env': 'KEY=new', 'sub/file/.env.local': 'deep' })
  chmodSync(join(app.source, '.env'), 0o640)
  restoreCheckpoint(app.source, app.checkpoints, id, { snapshotFirst: false })
  // `b.ts` came after the checkpoint and is gone, whereas both env files of today survive.
  assert.deepEqual(filesBelow(app.source), ['.env', 'a.ts', 'sub/file/.env.local'])
  assert.equal(readFileSync(join(app.source, 'a.ts'), 'utf8'), 'old')
  assert.equal(readFileSync(join(app.source, '.env'), 'utf8'), 'KEY=new')
  assert.equal(statSync(join(app.source, '.env')).mode & 0o777, 0o640)
  // Neither the staged tree nor the replaced source may be left beside the new one.
  assert.deepEqual(readdirSync(app.root).sort(), ['checkpoints', 'source'])
})

test('every .git outlives a restore, and one that fails or is killed half-way', (t) => {
  using app = workspace({ 'a.ts': 'old', 'sub/b.ts': 'old' })
  // In the checkpoint `vendor` is a link to the workspace root, and later it is a real folder with
  // history in it. If the restore followed the restored link, it would write `lib/.git` outside
  // the source.
  symlinkSync(app.root, join(app.source, 'vendor'))
  const { id } = createCheckpoint(app.source, app.checkpoints)
  rmSync(join(app.source, 'vendor'))
  const history = {
    '.git/logs/x.log': '1',
    '.git/HEAD': '2',
    'sub/.git': 'gitdir: x',
    'vendor/lib/.git/HEAD': '3',
  }
  app.write(history)
  const assertHistoryIsWhole = () => {
    for (const [path, text] of Object.entries(history)) {
      assert.equal(readFileSync(join(app.source, path), 'utf8'), text)
    }
  }
  const restore = () => restoreCheckpoint(app.source, app.checkpoints, id, { snapshotFirst: false })

  const { withFile } = SourceFolder.prototype
  let heads = 0
  // Checks the history before each file is read, as the old source has to stay complete until the
  // new tree is ready.
  const copying = t.mock.method(
    SourceFolder.prototype,
    'withFile',
    function (this: SourceFolder, name: string, use: (path: string | Buffer, stats: Stats) => unknown) {
      // A kill at this moment would leave just this.
      assertHistoryIsWhole()
      // The history has two files named `HEAD`. Failing at the second one makes the restore break
      // off when part of the history is already copied.
      if (name === 'HEAD' && ++heads === 2) throw new Error('The disk is full')
      return withFile.call(this, name, use)
    },
  )
  assert.throws(restore, /disk is full/)
  assertHistoryIsWhole()
  copying.mock.restore()

  restore()
  assertHistoryIsWhole()
  // The remains of the failed attempt must be gone too, not only those of the one that succeeded.
  assert.deepEqual(readdirSync(app.root).sort(), ['checkpoints', 'source'])
})

test('what the app removes between listing and reading is left out', (t) => {
  using app = workspace({ stays: 'x' })
  const { entries } = SourceFolder.prototype
  // Adds entries just before the real listing and removes them right after it, so the copy gets
  // names that no longer exist when it wants to read them.
  t.mock.method(SourceFolder.prototype, 'entries', function (this: SourceFolder) {
    app.write({ file: 'x', 'folder/file': 'x', 'exchanged/file': 'x' })
    symlinkSync('stays', join(app.source, 'link'))
    const listed = entries.call(this)
    for (const name of ['file', 'folder', 'exchanged', 'link'])
      rmSync(join(app.source, name), { recursive: true })
    // This name was listed as a folder but now leads to `/etc`, so a copy that trusted the listing
    // would take in system files.
    symlinkSync('/etc', join(app.source, 'exchanged'))
    return listed
  })
  const { id } = createCheckpoint(app.source, app.checkpoints)
  assert.deepEqual(readdirSync(join(app.checkpoints, id, 'project')), ['stays'])
  // The mock is still active. With the link in place, its next call would write `exchanged/file`
  // through it into `/etc`.
  rmSync(join(app.source, 'exchanged'))
  refuseHardLinks(app.source)
})

test('names that are not UTF-8 are walked, copied and restored under their own bytes', () => {
  using app = workspace()
  // Latin-1 turns each character into the one byte of the same value, so `\xe9` becomes the byte
  // E9, which is not valid UTF-8 in these names.
  const bytes = (path: string) => Buffer.from(path, 'latin1')
  const at = (path: string) => Buffer.concat([Buffer.from(`${app.source}/`), bytes(path)])
  mkdirSync(at('d\xff'))
  // Decoded as UTF-8, the first two would be one name. The third is an emoji.
  const names = ['caf\xe9.txt', 'caf\xe8.txt', '\xf0\x9f\x92\x80', '.env.\xe9'].map((name) => `d\xff/${name}`)
  // Each file contains its own name, so the comparison after the restore would also notice two
  // files that were mixed up.
  for (const name of names) writeFileSync(at(name), name, 'latin1')
  symlinkSync(bytes(names[0]!), at('link'))
  refuseHardLinks(app.source)
  // Six entries of one 4096-byte unit each: the folder, its four files and the link. The source
  // folder itself is not counted.
  assert.equal(measureSource(app.source).bytes, 6 * 4096)
  const signature = sourceTreeSignature(app.source)
  // Only one byte of the name changes, E9 to E7. Decoded as UTF-8, both would become the same
  // replacement character and the signature would not notice.
  renameSync(at(names[0]!), at('d\xff/caf\xe7.txt'))
  assert.notEqual(sourceTreeSignature(app.source), signature)
  renameSync(at('d\xff/caf\xe7.txt'), at(names[0]!))
  assert.equal(sourceTreeSignature(app.source), signature)
  const { id } = createCheckpoint(app.source, app.checkpoints)
  rmSync(at(names[0]!))
  restoreCheckpoint(app.source, app.checkpoints, id)
  for (const name of names) assert.equal(readFileSync(at(name), 'latin1'), name)
  // Reading through the link works only if the bytes of its destination have survived the
  // checkpoint and the restore as well.
  assert.equal(readFileSync(at('link'), 'latin1'), names[0])
})

test('space that a file only reserves counts, holes do not, and an empty file takes its place', () => {
  using app = workspace({ empty: '', 'node_modules/mounted-over': 'x'.repeat(99_999) })
  truncateSync(join(app.source, 'empty'), 10 ** 9)
  // One unit is for `empty`, whose 10^9 bytes are all hole, and one for the folder `node_modules`.
  // The 99,999 bytes inside that folder are not counted.
  assert.equal(measureSource(app.source).bytes, 2 * 4096)
  // The first entry brings the count to 4096, which is over the limit of 4095, so measuring stops
  // there. A total of exactly the limit, 8192 below, still counts as whole.
  assert.partialDeepStrictEqual(measureSource(app.source, 4095), { bytes: 4096, isWhole: false })
  assert.equal(measureSource(app.source, 2 * 4096).isWhole, true)
  app.write({ reserved: '' })
  // Allocates 10 MiB but leaves the length at 0, so measuring by length would miss the space.
  execFileSync('fallocate', ['--keep-size', '--length', '10MiB', join(app.source, 'reserved')])
  const { bytes } = measureSource(app.source)
  assert.ok(bytes > 10 * 2 ** 20 && bytes < 11 * 2 ** 20, `${bytes} bytes`)
})

test('folders nested deeper than a path can be long keep no app from opening, only from checkpoints', () => {
  using app = workspace({ 'deep/file': 'x', other: 'x' })
  // Python changes into each folder as it goes, because 2000 names of three letters and a slash
  // make a path of 8000 characters, more than the 4096 that Linux accepts in one call.
  const script =
    'import os\nfor _ in range(2000): os.mkdir("one"); os.chdir("one")\nopen("last", "w").write("x")'
  execFileSync('python3', ['-c', script], { cwd: join(app.source, 'deep') })
  refuseHardLinks(app.source)
  // The 2000 nested folders, `deep`, `deep/file`, `other` and `last` make 2004 entries of 4096
  // bytes.
  assert.equal(measureSource(app.source).bytes, 2004 * 4096)
  assert.match(sourceTreeSignature(app.source), /^.{43}$/)
  const refusal = /^“deep\/one\/one\/.*…” in your app’s source has too many folders inside each other/
  const isRefusal = ({ userMessage }: { userMessage?: string }) => refusal.test(userMessage ?? '')
  assert.throws(() => createCheckpoint(app.source, app.checkpoints), isRefusal)
  assert.throws(() => copyRecoverySource(app.source, join(app.root, 'point')), isRefusal)
})

/** Root passes every permission check, so the test gives up being root. */
function asOrdinaryUser(): Disposable {
  // Only the effective user changes. The real user stays root, which is what allows the switch
  // back on disposal.
  const user = process.geteuid!()
  if (user === 0) process.seteuid!(65534)
  return { [Symbol.dispose]: () => process.seteuid!(user) }
}

test('a folder without permissions is opened and searched for hard links', () => {
  // Declared before the workspace and therefore disposed after it, so the same ordinary user
  // creates and removes the files.
  using _user = asOrdinaryUser()
  using app = workspace({ 'locked/unsearchable/file': 'x' })
  const lock = () => {
    // The innermost folder comes first, since its path can no longer be reached once the folders
    // around it are locked.
    chmodSync(join(app.source, 'locked/unsearchable'), 0o400)
    chmodSync(join(app.source, 'locked'), 0)
    chmodSync(app.source, 0)
  }
  lock()
  refuseHardLinks(app.source)
  // Opening has raised the mode from 0 to read and search for the owner, and it stays that way
  // afterwards.
  assert.equal(statSync(join(app.source, 'locked')).mode & 0o777, 0o500)
  // The folders are still unlocked from the first search, so the file can be given a second name
  // outside the source. They are then locked again to show that the search gets that far.
  linkSync(join(app.source, 'locked/unsearchable/file'), join(app.root, 'outside'))
  lock()
  assert.throws(() => refuseHardLinks(app.source), /hard-linked file/)
})

test('secrets are carried into a folder that is read-only', () => {
  using _user = asOrdinaryUser()
  using app = workspace({ 'config/a.json': '{}', 'config/.env': 'KEY=1' })
  // Nothing can be created in a folder of mode 0o555, so the staged `config` has to be writable
  // while `.env` is carried over and must get its old mode back afterwards.
  chmodSync(join(app.source, 'config'), 0o555)
  restoreCheckpoint(app.source, app.checkpoints, createCheckpoint(app.source, app.checkpoints).id)
  assert.deepEqual(filesBelow(app.source), ['config/.env', 'config/a.json'])
  assert.equal(statSync(join(app.source, 'config')).mode & 0o777, 0o555)
  // The replaced source also contains a read-only folder, and even an ordinary user has to be able
  // to remove it.
  assert.deepEqual(readdirSync(app.root).sort(), ['checkpoints', 'source'])
})

test('an exchange of the source that was killed is undone or finished at the next opening', () => {
  const [staged, previous] = ['.workspace-restore-1-a', '.workspace-previous-1-a']
  const [point, replaced] = ['source.restore-source', 'source.previous-source']
  // Each case gives a name, the folders found at the opening with the text of their file `a`, and
  // the text that the source must end up with. An empty text stands for an empty folder. Between
  // the renames, for example, there is no source, so the previous one returns and the finished
  // staged tree is dropped.
  const cases: [string, Record<string, string>, string][] = [
    ['building', { source: 'old', [staged]: 'half' }, 'old'],
    ['between the renames', { [previous]: 'old', [staged]: 'new' }, 'old'],
    [
      'the same, beside an older leftover',
      { '.workspace-previous-1-b': 'older', [previous]: 'old', [staged]: 'new' },
      'old',
    ],
    ['removing the old source', { source: 'new', [previous]: 'old' }, 'new'],
    ['building from a point', { source: 'old', [point]: 'half' }, 'old'],
    ['between the renames for a point', { [replaced]: 'old', [point]: 'new' }, 'old'],
    [
      'the same, after an opening has made an empty folder',
      { source: '', [replaced]: 'old', [point]: 'new' },
      'old',
    ],
    ['removing what a point has replaced', { source: 'new', [replaced]: 'old' }, 'new'],
  ]
  for (const [name, folders, expected] of cases) {
    using app = workspace()
    rmSync(app.source, { recursive: true })
    for (const [folder, text] of Object.entries(folders)) {
      mkdirSync(join(app.root, folder))
      if (text) writeFileSync(join(app.root, folder, 'a'), text)
    }
    // The second round finds a settled source and must leave it as it is.
    for (const _opening of [1, 2]) settleSourceExchange(app.source)
    assert.equal(readFileSync(join(app.source, 'a'), 'utf8'), expected, name)
    assert.deepEqual(readdirSync(app.root), ['source'], name)
  }
})

test('a power cut leaves a new checkpoint and a restored source whole', onlyAsRoot, async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-power-'))
  const disk = join(folder.path, 'disk')
  mkdirSync(disk)
  const [source, checkpoints] = [join(disk, 'source'), join(disk, 'checkpoints')]
  const read = (path: string) => readFileSync(join(disk, path), 'utf8')
  using _left = await cutPowerAfter(disk, async () => {
    writeTree(source, { 'a.ts': 'one' })
    createCheckpoint(source, checkpoints)
    writeTree(source, { 'a.ts': 'two' })
    restoreCheckpoint(source, checkpoints, 'checkpoint-000001')
    createCheckpoint(source, checkpoints)
  })
  // The restore first saves the source of that moment, `two`, as checkpoint 2. The last call then
  // stores the restored `one` as checkpoint 3, which gives `one`, `one`, `two`, `one`.
  assert.deepEqual(
    ['source', ...[1, 2, 3].map((number) => `checkpoints/checkpoint-00000${number}/project`)].map((project) =>
      read(`${project}/a.ts`),
    ),
    ['one', 'one', 'two', 'one'],
  )
})

test('a checkpoint that was killed half-way is gone at the next opening', () => {
  using app = workspace({ a: 'a' })
  const { id } = createCheckpoint(app.source, app.checkpoints)
  // The name has the form of a staging folder: a dot, the id, some further part and `.tmp`.
  mkdirSync(join(app.checkpoints, '.checkpoint-000002-x.tmp'))
  removeUnfinishedCheckpoints(app.checkpoints)
  assert.deepEqual(readdirSync(app.checkpoints), [id])
})

test('the signature follows what the server reads, and never a link', () => {
  using app = workspace({ 'server.mjs': 's', 'src/view.tsx': 'v', '.env': 'e', 'dist/x.js': 'd' })
  const target = join(app.root, 'outside')
  writeFileSync(target, '1')
  symlinkSync(target, join(app.source, 'link.js'))
  const backend = () => sourceTreeSignature(app.source, isBackendSourcePath)
  const before = backend()
  // Sets the modification time 100 seconds ahead, so the change is visible however coarse the
  // timestamps of the file system are.
  const touch = (path: string) => utimesSync(path, 1, Date.now() / 1000 + 100)
  touch(join(app.source, 'src/view.tsx'))
  touch(join(app.source, 'dist/x.js'))
  // The file behind the link changes while the link does not, so a signature that followed links
  // would differ here.
  touch(target)
  assert.equal(backend(), before)
  touch(join(app.source, '.env'))
  assert.notEqual(backend(), before)
  // A source that does not exist has the empty signature instead of raising an error.
  assert.equal(sourceTreeSignature(join(app.root, 'none')), '')
  assert.ok(lstatSync(join(app.source, 'link.js')).isSymbolicLink())
})

test('the app’s page shows neither the assistant’s notes nor tests', () => {
  using app = workspace({ 'APP.md': 'a', 'src/view.test.tsx': 't', 'texts/APP.md': 'a', 'src/view.tsx': 'v' })
  const shown = () => sourceTreeSignature(app.source, isShownSourcePath)
  const changes = (path: string) => {
    const before = shown()
    writeFileSync(join(app.source, path), 'changed')
    return shown() !== before
  }
  // `APP.md` is ignored only at the top of the source: the file of the same name in `texts` does
  // change the signature.
  assert.deepEqual(['APP.md', 'src/view.test.tsx'].filter(changes), [])
  assert.deepEqual(['texts/APP.md', 'src/view.tsx'].filter(changes), ['texts/APP.md', 'src/view.tsx'])
})

test('the worker answers in order, with coded errors, and the main loop goes on', async () => {
  // So many files keep the worker busy long enough for the timer of the main loop to tick
  // meanwhile.
  const files = Object.fromEntries(Array.from({ length: 3000 }, (_, index) => [`f/${index}`, 'x']))
  using app = workspace(files)
  const work = new SourceWork()
  let ticks = 0
  const timer = setInterval(() => ticks++, 1)
  const first = work.run('createCheckpoint', app.source, app.checkpoints, { label: 'one' })
  // Sent before the first answer has come, and it names the checkpoint that the first request has
  // yet to create. It can succeed only if the worker keeps the order.
  const second = work.run('restoreCheckpoint', app.source, app.checkpoints, 'checkpoint-000001', {
    snapshotFirst: false,
  })
  assert.equal((await first).id, 'checkpoint-000001')
  assert.deepEqual(await second, { restored: 'checkpoint-000001' })
  clearInterval(timer)
  // Were the copying done on the main loop, the timer would hardly get a turn.
  assert.ok(ticks > 5, `${ticks}`)
  await assert.rejects(work.run('restoreCheckpoint', app.source, app.checkpoints, 'nope'), {
    code: 'INVALID_INPUT',
  })
  await work.dispose()
})
