/*
 * Installs pinned packages through the lease in three dependent steps: refresh apt's lists,
 * install, then ask dpkg what is there and compare. The first step that doesn't succeed throws,
 * and nothing is undone here, so rolling back is left to the caller.
 */
import type { MaintenanceLease } from '../disks/maintenance-lease.ts'
import { pinned, type ResolvedPackage } from './package-plan.ts'

const APT_GET = '/usr/bin/apt-get'
// biome-ignore lint/suspicious/noTemplateCurlyInString: these are dpkg-query's own placeholders
const VERSION_FORMAT = '-f=${Package}=${Version}\\n'

/** Installs exactly these versions as the guest's root, and sees that they are there. */
export async function installPackages(
  lease: Pick<MaintenanceLease, 'rootExec'>,
  packages: readonly ResolvedPackage[],
): Promise<void> {
  // Without names, `dpkg-query -W` would list every package in the guest, so an empty request ends
  // here.
  if (packages.length === 0) return
  async function asRoot(argv: string[], silentFailure: string): Promise<string> {
    const { status, stdout, stderr } = await lease.rootExec(argv)
    if (status !== 'succeeded') throw new Error(stderr.trim() || silentFailure)
    return stdout
  }
  await asRoot([APT_GET, 'update', '-o', 'Acquire::Check-Valid-Until=false'], 'apt-get update failed')
  // `--no-remove` makes apt fail if the installation would take another package away.
  await asRoot(
    [APT_GET, 'install', '-y', '--no-install-recommends', '--no-remove', ...packages.map(pinned)],
    'apt-get install failed',
  )
  const query = ['/usr/bin/dpkg-query', '-W', VERSION_FORMAT, ...packages.map(({ name }) => name)]
  // Whole lines are compared, so `jq=1.0.1` doesn't pass for `jq=1.0`.
  const installed = (await asRoot(query, 'dpkg verification failed')).split('\n')
  for (const { name, version } of packages) {
    // dpkg-query prints `libc6:amd64` as `libc6`.
    if (!installed.includes(pinned({ name: name.replace(/:.*/, ''), version }))) {
      throw new Error(`Installed version verification failed for ${name}`)
    }
  }
}
