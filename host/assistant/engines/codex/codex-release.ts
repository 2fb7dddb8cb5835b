import type { EngineRelease } from '../engine.ts'

const VERSION = '0.163.0'

/** Each device's target, the triple that names its folder in the tarball, and the tarball's digest. */
const PACKAGES = [
  [
    'darwin-arm64',
    'aarch64-apple-darwin',
    'sha512-i7Dzk2a5aGmuGM9aNZgaUVTojZ/4bc5lRfosz++Y7X2BGhDkz+cySgbD+NYS1pOxfm0VEbLi9PZ3pAulI4kchw==',
  ],
  [
    'darwin-x64',
    'x86_64-apple-darwin',
    'sha512-Ioj7h+B1ME9ZU1PH1ATfvFV5DiototEpFFaSSbg3kfDifB9djhl5fcJ++g5mpcL/+uVbcnReei+RiSXEx8o+kw==',
  ],
  [
    'linux-arm64',
    'aarch64-unknown-linux-musl',
    'sha512-IH2/R+4OarjGvsAf1ll3fdyLwrPgYLl3uzp6u9CyD9sj2Lw+ViDSe3QBZVHdcHJs0eIiZFg6Wprcuy4CRZaUGw==',
  ],
  [
    'linux-x64',
    'x86_64-unknown-linux-musl',
    'sha512-uwRaOsrYogLQhcxAM/GoeWrw0QIWEMRo7c9gM8sKAviVkZQHlu9kRLJ5PkufbV+ABGjyZgIwiFdJ0LCJ0N6e8w==',
  ],
  [
    'win32-arm64',
    'aarch64-pc-windows-msvc',
    'sha512-QnLn3gR2dExcdTThE/HAo5BrUq0/C8zDGQ0UZL3hNzfqt9ZklT6jGTyt8JhDyNZX4uSB4HhcJtbcOWucZGC0VQ==',
  ],
  [
    'win32-x64',
    'x86_64-pc-windows-msvc',
    'sha512-QQGQ/q9dCJ5C5jqhgFrwycpWG3szIyFNThMiKl6hYtu6N/eM3Qd7StesgnCFAfzVED8IkE3N3oH71szzcludqw==',
  ],
] as const

/**
 * To move to another release: write its version, take each digest from
 * `npm view @openai/codex@<version>-<target> dist.integrity`, and run `npm test -- host/assistant tests/chat`, which
 * shows whether its model still reaches nothing but the guest tools. An installed engine follows at the next start.
 */
export const CODEX_RELEASE: EngineRelease = {
  version: VERSION,
  versionOutput: `codex-cli ${VERSION}`,
  file: 'codex',
  helpers: ['codex-code-mode-host'],
  // The Linux builds are static and serve every C library.
  separateMusl: false,
  packages: Object.fromEntries(
    PACKAGES.map(([target, triple, integrity]) => [
      target,
      { package: `@openai/codex@${VERSION}-${target}`, integrity, folder: `package/vendor/${triple}/bin` },
    ]),
  ),
}
