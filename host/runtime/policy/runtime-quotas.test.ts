/*
 * Checks the quotas derived from a computer's size, the limits on overrides, and the volume names
 * and sizes of a guest layout. Made-up host figures are passed in, so the results do not depend on
 * the computer that runs the tests.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createGuestLayout } from './guest-layout.ts'
import { type QuotaOverrides, resolveRuntimeQuotas } from './runtime-quotas.ts'

const GIB = 1024 ** 3

const host = (cpus: number, memoryGib: number, diskGib: number) => ({
  cpus,
  memoryBytes: memoryGib * GIB,
  fileSystemBytes: diskGib * GIB,
})

test('an app gets what fits the computer', () => {
  // The volume sizes follow the key order of the defaults: workspace, dependencies, state, home,
  // cache, tmp.
  const summary = (figures: ReturnType<typeof host>) => {
    const { cpus, memoryMiB, maxProcesses, volumesMib } = resolveRuntimeQuotas(figures)
    return [cpus, memoryMiB, maxProcesses, ...Object.values(volumesMib)]
  }
  assert.deepEqual(summary(host(8, 16, 500)), [2, 2048, 256, 1024, 4096, 2048, 1024, 2048, 512])
  // 64 GiB is half of the 128 GiB that earns full volumes, so each one is halved.
  assert.deepEqual(summary(host(4, 8, 64)), [1, 1024, 128, 512, 2048, 1024, 512, 1024, 256])
  // 20 GiB would give a scale of about 0.16, which is raised to 0.25. An eighth of 4 GiB is 512
  // MiB, raised to 768.
  assert.deepEqual(summary(host(1, 4, 20)), [1, 768, 128, 256, 1024, 512, 256, 512, 128])
})

test('overrides stay within their bounds and what the computer has', () => {
  // The third case is within the general bounds but over the host's ceiling. The fourth fails
  // without any override: on 1 GiB the default of 768 MiB is already more than half of the memory.
  const cases: [ReturnType<typeof host>, QuotaOverrides, string][] = [
    [host(8, 64, 500), { memoryMiB: 8193 }, 'memoryMiB must be an integer from 512 to 8192'],
    [host(8, 64, 500), { volumesMib: { tmp: 63 } }, 'volumesMib.tmp must be an integer from 64 to 2048'],
    [host(1, 8, 500), { cpus: 2 }, "cpus exceeds this host's per-instance ceiling of 1"],
    [host(4, 1, 500), {}, "memoryMiB exceeds this host's per-instance ceiling of 512"],
    [host(4, 8, 500), [] as QuotaOverrides, 'Runtime quota overrides must be an object'],
  ]
  for (const [figures, overrides, message] of cases) {
    assert.throws(() => resolveRuntimeQuotas({ ...figures, overrides }), {
      code: 'RUNTIME_QUOTA_INVALID',
      message,
    })
  }
  // 65,536 is the lowest output size accepted, and the log limit follows it.
  const { commandOutputBytes, maxLogBytes, volumesMib } = resolveRuntimeQuotas({
    ...host(8, 16, 500),
    overrides: { commandOutputBytes: 65_536, volumesMib: { state: 4096 } },
  })
  assert.deepEqual([commandOutputBytes, maxLogBytes, volumesMib.state], [65_536, 65_536, 4096])
})

test('volumes are named after the app and their kind', () => {
  const id = '0B1C2D3E-4F50-4A61-8B72-9C83AD94BEA5'
  // The layout accepts 64 MiB for state, although the quota bounds start at 512: the two checks
  // are independent.
  const { names, volumes, environment } = createGuestLayout(id, {
    dependencyKind: 'disk',
    volumesMib: { state: 64 },
  })
  assert.deepEqual(names, {
    dependencies: `quorlin-${id.toLowerCase()}-deps-disk-v1`,
    state: `quorlin-${id.toLowerCase()}-state`,
    home: `quorlin-${id.toLowerCase()}-home`,
    cache: `quorlin-${id.toLowerCase()}-cache`,
  })
  assert.deepEqual(
    volumes.map((volume) => [volume.guestPath, volume.kind === 'disk' ? volume.sizeMib : volume.quotaMib]),
    [
      ['/workspace/node_modules', 4096],
      ['/state', 64],
      ['/home/quorlin', 1024],
      ['/cache', 2048],
    ],
  )
  assert.equal(environment.npm_config_cache, '/cache/npm')
  // The second and third ids have the shape of a UUID but a wrong version digit and a wrong
  // variant digit.
  for (const bad of ['x', id.replace('4A61', '0A61'), id.replace('8B72', 'CB72')]) {
    assert.throws(() => createGuestLayout(bad), /requires an opaque instance UUID/)
  }
  assert.throws(() => createGuestLayout(id, { volumesMib: { home: 63 } }), /home must be 64-65536 MiB/)
})
