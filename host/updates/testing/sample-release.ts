import { createHash } from 'node:crypto'
import { createSigningKey, publicKeyOf } from '../../../scripts/package/signed-feed.ts'
import type { ArtifactHash } from '../feed/artifact-hash.ts'
import type { EnabledUpdates } from '../feed/update-config.ts'

export const signingKey = createSigningKey()

/** An acceptance build for this computer that trusts `signingKey` under the name "release". */
export function acceptanceConfig(
  origin = 'https://updates.example',
  more: Partial<EnabledUpdates> = {},
): EnabledUpdates {
  return {
    schema: 1,
    enabled: true,
    platform: 'linux',
    arch: process.arch === 'arm64' ? 'arm64' : 'x64',
    channel: 'stable',
    distribution: 'appimage',
    profile: 'acceptance',
    appId: 'tech.vesk.quorlin.acceptance',
    productName: 'Quorlin Acceptance',
    feedUrl: `${origin}/feed/`,
    artifactOrigins: [origin],
    keys: { release: publicKeyOf(signingKey) },
    ...more,
  }
}

export function hashOf(content: Buffer): ArtifactHash {
  return { sha512: createHash('sha512').update(content).digest('base64'), size: content.length }
}

/** A file that root owns is never updated, so a test that root runs acts as "nobody" for the while. */
export function actAsOrdinaryUser(): Disposable {
  const before = process.geteuid!()
  if (before === 0) process.seteuid!('nobody')
  return { [Symbol.dispose]: () => process.seteuid!(before) }
}
