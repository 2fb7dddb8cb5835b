import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempDisposableSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import {
  createCheckpoint,
  listCheckpoints,
  recoverInterruptedRestore,
  restoreCheckpoint,
} from './checkpoints.ts'
import { isBackendSourcePath } from './portable-source.ts'
import { sourceTreeSignature } from './source-signature.ts'
import { SourceWork } from './source-work.ts'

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
  return { root: folder.path, source, checkpoints, write, [Symbol.dispose]: () => folder.remove() }
}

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
  const meta = createCheckpoint(app.source, app.checkpoints, { label: 'x'.repeat(300) })
  assert.equal(meta.label.length, 200)
  const project = join(app.checkpoints, meta.id, 'project')
  assert.deepEqual(filesBelow(project), ['.env.example', 'link', 'src/a.ts'])
  assert.equal(readlinkSync(join(project, 'link')), '/etc/passwd')
  assert.equal(statSync(join(project, 'src/a.ts')).mode & 0o777, 0o755)
})

test('numbers with gaps are never filled, and foreign names are ignored', () => {
  using app = workspace({ a: 'a' })
  const ids = () => listCheckpoints(app.checkpoints).map(({ id }) => id)
  assert.deepEqual(ids(), [])
  for (let count = 0; count < 3; count++) createCheckpoint(app.source, app.checkpoints)
  rmSync(join(app.checkpoints, 'checkpoint-000002'), { recursive: true })
  renameSync(join(app.checkpoints, 'checkpoint-000003'), join(app.checkpoints, 'checkpoint-000007'))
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
  app.write({ '.env': 'x', 'server.log': 'x' })
  assert.throws(() => createCheckpoint(app.source, app.checkpoints), {
    code: 'CHECKPOINT_EMPTY',
    message: 'Nothing portable to checkpoint — project only contains local installs, caches, or secrets.',
  })
  assert.deepEqual(readdirSync(app.checkpoints), [])
  app.write({ a: 'a' })
  const { id } = createCheckpoint(app.source, app.checkpoints)
  rmSync(join(app.checkpoints, id, 'meta.json'))
  const cases = {
    '../x': 'INVALID_INPUT',
    [id]: 'CHECKPOINT_MISSING',
    'checkpoint-000042': 'CHECKPOINT_MISSING',
  }
  for (const [wrong, code] of Object.entries(cases)) {
    assert.throws(() => restoreCheckpoint(app.source, app.checkpoints, wrong), { code })
  }
  assert.equal(listCheckpoints(app.checkpoints)[0]?.createdAt, null)
})

test('a restore brings the source back and keeps the secrets of today', () => {
  using app = workspace({ 'a.ts': 'old', '.env': 'KEY=old', 'sub/file': 'was a file' })
  const { id } = createCheckpoint(app.source, app.checkpoints)
  rmSync(join(app.source, 'sub/file'))
  app.write({ 'a.ts': 'new', 'b.ts': 'new', '.env': 'KEY=new', 'sub/file/.env.local': 'deep' })
  chmodSync(join(app.source, '.env'), 0o640)
  restoreCheckpoint(app.source, app.checkpoints, id, { snapshotFirst: false })
  assert.deepEqual(filesBelow(app.source), ['.env', 'a.ts', 'sub/file/.env.local'])
  assert.equal(readFileSync(join(app.source, 'a.ts'), 'utf8'), 'old')
  assert.equal(readFileSync(join(app.source, '.env'), 'utf8'), 'KEY=new')
  assert.equal(statSync(join(app.source, '.env')).mode & 0o777, 0o640)
  assert.deepEqual(readdirSync(app.root).sort(), ['checkpoints', 'source'])
})

test('what a killed process left half done is finished or gone at the next opening', () => {
  using app = workspace({ a: 'the one that counts' })
  mkdirSync(join(app.checkpoints, '.checkpoint-000001-x.tmp'), { recursive: true })
  renameSync(app.source, join(app.root, '.workspace-previous-1-a'))
  mkdirSync(join(app.root, '.workspace-restore-1-a'))
  mkdirSync(join(app.root, '.workspace-previous-1-b'))
  recoverInterruptedRestore(app.source, app.checkpoints)
  assert.equal(readFileSync(join(app.source, 'a'), 'utf8'), 'the one that counts')
  assert.deepEqual([...readdirSync(app.root), ...readdirSync(app.checkpoints)], ['checkpoints', 'source'])
  recoverInterruptedRestore(app.source, app.checkpoints)
  assert.ok(existsSync(join(app.source, 'a')))
})

test('the signature follows what the server reads, and never a link', () => {
  using app = workspace({ 'server.mjs': 's', 'src/view.tsx': 'v', '.env': 'e', 'dist/x.js': 'd' })
  const target = join(app.root, 'outside')
  writeFileSync(target, '1')
  symlinkSync(target, join(app.source, 'link.js'))
  const backend = () => sourceTreeSignature(app.source, isBackendSourcePath)
  const before = backend()
  const touch = (path: string) => utimesSync(path, 1, Date.now() / 1000 + 100)
  touch(join(app.source, 'src/view.tsx'))
  touch(join(app.source, 'dist/x.js'))
  touch(target)
  assert.equal(backend(), before)
  touch(join(app.source, '.env'))
  assert.notEqual(backend(), before)
  assert.equal(sourceTreeSignature(join(app.root, 'none')), '')
  assert.ok(lstatSync(join(app.source, 'link.js')).isSymbolicLink())
})

test('the worker answers in order, with coded errors, and the main loop goes on', async () => {
  const files = Object.fromEntries(Array.from({ length: 3000 }, (_, index) => [`f/${index}`, 'x']))
  using app = workspace(files)
  const work = new SourceWork()
  let ticks = 0
  const timer = setInterval(() => ticks++, 1)
  const first = work.run('createCheckpoint', app.source, app.checkpoints, { label: 'one' })
  const second = work.run('restoreCheckpoint', app.source, app.checkpoints, 'checkpoint-000001', {
    snapshotFirst: false,
  })
  assert.equal((await first).id, 'checkpoint-000001')
  assert.deepEqual(await second, { restored: 'checkpoint-000001' })
  clearInterval(timer)
  assert.ok(ticks > 5, `${ticks}`)
  await assert.rejects(work.run('restoreCheckpoint', app.source, app.checkpoints, 'nope'), {
    code: 'INVALID_INPUT',
  })
  await work.dispose()
})
