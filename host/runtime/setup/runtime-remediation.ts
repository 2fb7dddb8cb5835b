/*
 * Maps each kind of runtime failure to advice for a person and joins it with the detail of the
 * single case. The table is the source of the allowed failure names, so a check can't report one
 * that has no advice. Several failures may share a `code`: a missing runtime and a missing image
 * both lead to 'reinstall-runtime', though title and steps differ.
 */
import type { RuntimeRemediation } from '../../core/records/runtime-records.ts'

/**
 * Added to both image failures, where the installer advice does not help someone who runs from the
 * sources.
 */
const SOURCE_SETUP = 'In a source checkout, run "node scripts/setup.mjs dev", then start "npm run dev" again.'

/** What a person can do about each failure; the window picks its screen by the `code`. */
export const runtimeRemediations = {
  unsupported: {
    code: 'unsupported-platform',
    title: 'This device is not supported',
    steps: ['Use a validated Apple Silicon macOS, KVM-enabled Linux x64/ARM64, or Windows 11 x64 device.'],
  },
  'runtime-missing': {
    code: 'reinstall-runtime',
    title: 'Secure runtime files are missing',
    steps: [
      'Reinstall Quorlin from a complete signed installer.',
      'Do not download or select an msb executable manually.',
    ],
  },
  'runtime-corrupt': {
    code: 'replace-runtime',
    title: 'Secure runtime files failed verification',
    steps: [
      'Replace Quorlin with a verified installer.',
      'If the problem persists, collect diagnostics before retrying.',
    ],
  },
  'virtualization-macos': {
    code: 'enable-apple-virtualization',
    title: 'Apple virtualization is unavailable',
    steps: [
      'Use an Apple Silicon Mac that supports Hypervisor.framework.',
      'Install pending macOS updates and restart the Mac, then retry.',
    ],
  },
  'virtualization-linux-kvm': {
    code: 'repair-kvm-access',
    title: 'The sandbox cannot start on this computer',
    steps: ['The detail says what is missing and which command helps. Run that command, then try again.'],
  },
  'virtualization-windows-whp': {
    code: 'enable-windows-hypervisor-platform',
    title: 'Windows Hypervisor Platform is unavailable',
    steps: [
      'Enable Windows Hypervisor Platform in Windows Features.',
      'Restart Windows even if the feature dialog does not request it, then retry setup.',
    ],
  },
  'virtualization-unavailable': {
    code: 'enable-virtualization',
    title: 'Hardware virtualization is unavailable',
    steps: ['Enable hardware virtualization and restart the device.'],
  },
  'runtime-path': {
    code: 'repair-runtime-storage',
    title: 'Secure runtime storage is unavailable',
    steps: ["Check free disk space and permissions for Quorlin's application data directory."],
  },
  'disk-space': {
    code: 'free-disk-space',
    title: 'Not enough free disk space',
    steps: ['Free up space on the drive where Quorlin stores its files, then try again.'],
  },
  'image-missing': {
    code: 'reinstall-runtime',
    title: 'The secure runtime guest image is missing',
    steps: ['Reinstall Quorlin from a complete signed installer.', SOURCE_SETUP],
  },
  'image-corrupt': {
    code: 'replace-runtime',
    title: 'The secure runtime guest image failed verification',
    steps: ['Replace Quorlin with a verified installer.', SOURCE_SETUP],
  },
} satisfies Record<string, Omit<RuntimeRemediation, 'detail'>>

/**
 * Taken from the keys of the table, which `satisfies` keeps as exact names. A new failure
 * therefore needs its entry above before any check can use it.
 */
export type RuntimeFailure = keyof typeof runtimeRemediations

/**
 * Accepts any string, also one from outside the typed checks, and answers null when there is no
 * advice for it.
 */
export function remediationFor(failure: string, detail: string | null): RuntimeRemediation | null {
  // Looks at own keys only; otherwise a name like 'toString' would find an inherited function.
  if (!Object.hasOwn(runtimeRemediations, failure)) return null
  const { code, title, steps } = runtimeRemediations[failure as RuntimeFailure]
  // The steps are copied, so a caller that changes its list does not change the shared table.
  return { code, title, steps: [...steps], detail }
}
