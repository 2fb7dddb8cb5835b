import type { EngineRelease } from '../engine.ts'

const VERSION = '2.1.304'
const SDK_VERSION = '0.3.304'

/** Each device's target, its tarball's digest, and that of the executable. */
const PACKAGES = [
  [
    'darwin-arm64',
    'sha512-DMKedNHwWt1bFOINlYAebabk1ZH4DLvu59GIg6c/GFZjdpLQKn0IOVQzLGo28XJPMRQNVcZ3Hqbv5WeS63kF6w==',
    'b9ac5374839f14abf3f1f45610637c332b5daee5ce0d1634726cef87aab78e6a',
  ],
  [
    'darwin-x64',
    'sha512-n/OleF2p7HK4NgvJmmDXkbcOzooVJZfj4IGZKTR0Siljodvk9e0M69TTTJfJK5dph9cczOlqdXlgKeeV4TQ0lA==',
    'f2ae409b46b1bdc1dec7afa12c6a094ff64e7d4ca272ca09f69dd0080c846703',
  ],
  [
    'linux-arm64',
    'sha512-xZtsRLVql1xtiAHhAX4l5ssMYN4r9hVW407+uazPajiVCKCvobOuQ2NAB7/QmKcRgiF18uWf1wluHT9gKZ0FJA==',
    'c487117526509ab6d2ee6013e14f181faf68d6d6afe6bb0d4b2b4a9feca5ecb3',
  ],
  [
    'linux-x64',
    'sha512-72SZA+TYtrDCXM7j8GNaoUpZrtysxw8FiunRv6C59wJRkhpxzlYLGrjser7vX6ivK+LiBkVU/V3wzEyfJqB4sA==',
    'ea0f135784631619a7a409d07322ecec964f9cc4fd377508ed1ba3f141f27912',
  ],
  [
    'linux-arm64-musl',
    'sha512-cV6+7CzCL+m2DdjrQK771vHunGAOz/AKanPUHaEMqQF5riLL3UvK1/TD1VjaseDzQdzeD9F1qJm1aUP1TtyhzA==',
    'd15758462f08940f6d2736cd422e291258b9bcaf09c013b63dcfca6cc69a5316',
  ],
  [
    'linux-x64-musl',
    'sha512-cNZvVaVw5ly/sduYj+c2ekrqnpzqUBLsQapvpXhVFy6hjdwXhj8gCNmr5Wta5tlTrNEo0C2kxvfFm+GjD7Tcvg==',
    'e11074c51f730bd91d0cd9568471d828d6552796b5dbcde10e7aaca19f1650c8',
  ],
  [
    'win32-x64',
    'sha512-3vzbMxaG//37gbuViXx46B5OKpIaPGxESQgELAqtoxLRR/4iy+ANjSQ1HeuCpLkLSJzesoQ2Ss3U5XSeHeCLCA==',
    '019e5174d5d954585edb1a946fe280e44a973050b4897034adf0e16306f85fdd',
  ],
  [
    'win32-arm64',
    'sha512-qzV7j4KP3QAWY5b1oOINNVoZzEFZy+Dbr4MBGoQpY2gycmyqEswhIP7SE0Q2meq8/WoVusLVNQ8irNwT/GRz9A==',
    'ac37b04c19f09bea6638d1b3ca40131566266fc7b599a405efd76cd04df9e9a7',
  ],
] as const

/**
 * To move to another release: install its SDK (`npm install @anthropic-ai/claude-agent-sdk@<version>`), which names the
 * version of Claude Code and the executables' digests in `manifest.json`. Take each tarball's digest from
 * `npm view @anthropic-ai/claude-agent-sdk-<target>@<version> dist.integrity`, and run
 * `npm test -- host/assistant tests/chat`, which shows whether its model still reaches nothing but the guest tools.
 * An installed engine follows at the next start.
 */
export const CLAUDE_RELEASE: EngineRelease = {
  version: VERSION,
  versionOutput: `${VERSION} (Claude Code)`,
  file: 'claude',
  helpers: [],
  separateMusl: true,
  packages: Object.fromEntries(
    PACKAGES.map(([target, integrity, binarySha256]) => [
      target,
      {
        package: `@anthropic-ai/claude-agent-sdk-${target}@${SDK_VERSION}`,
        integrity,
        folder: 'package',
        binarySha256,
      },
    ]),
  ),
}
