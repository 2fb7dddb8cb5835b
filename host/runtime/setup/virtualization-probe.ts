/*
 * Finds out whether the machine can run microVMs by a different route for each platform: a
 * `sysctl` query on macOS, an access test of the KVM device on Linux, and no test at all on x64
 * Windows. A check that finds no support gives `available: false` with the reason in `detail`.
 */
import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import { errorCode, errorMessage } from '../../core/coded-error.ts'
import { runProgram } from '../../core/run-program.ts'

export interface VirtualizationProbe {
  available: boolean
  detail: string
}

const KVM_DEVICE = '/dev/kvm'

/** Whether the machine itself can run microVMs. */
export async function probeVirtualization({
  platform = process.platform,
  arch = process.arch,
  spawnImpl = runProgram,
}: {
  platform?: string
  arch?: string
  spawnImpl?: typeof runProgram
} = {}): Promise<VirtualizationProbe> {
  if (platform === 'darwin') {
    const { status, stdout, stderr, error } = await spawnImpl('/usr/sbin/sysctl', ['-n', 'kern.hv_support'], {
      timeoutMs: 5000,
    })
    const support = stdout.trim()
    // Exit status 0 only means that the query worked: an output of `0` still gives `available:
    // false`, with the detail `Hypervisor.framework support: 0`.
    return status === 0
      ? { available: support === '1', detail: `Hypervisor.framework support: ${support}` }
      : { available: false, detail: stderr || error?.message || 'sysctl failed' }
  }
  if (platform === 'linux') {
    try {
      // Both permissions are needed, so a device that this user may only read counts as
      // unavailable, with a code such as EACCES as the reason.
      await access(KVM_DEVICE, constants.R_OK | constants.W_OK)
      return { available: true, detail: `${KVM_DEVICE} is readable and writable` }
    } catch (error) {
      const reason = errorCode(error) ?? errorMessage(error)
      return { available: false, detail: `${KVM_DEVICE} is unavailable: ${reason}` }
    }
  }
  if (platform === 'win32' && arch === 'x64') {
    return {
      available: true,
      detail: 'Windows Hypervisor Platform will be checked by the packaged runtime',
    }
  }
  return { available: false, detail: `No virtualization probe for ${platform}-${arch}` }
}
