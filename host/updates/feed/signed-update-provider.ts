/*
 * Turns the signed feed into at most one offer. The envelope for this target is fetched and
 * verified first, and only then do the version and the rollout decide. Null means that there is
 * nothing to install now, while an error from fetching or verifying is not caught here and reaches
 * the caller.
 */
import gt from 'semver/functions/gt.js'
import type { Artifact } from './release-record.ts'
import { fetchUpdateEnvelope, verifyUpdateEnvelope } from './signed-envelope.ts'
import { isInRollout } from './staged-rollout.ts'
import { approvedArtifactUrl, type EnabledUpdates } from './update-config.ts'
import { installationExtension, updateFeedFile } from './update-targets.ts'

/** A release that the maker has signed for this very build. */
export interface UpdateOffer {
  version: string
  releaseNotes: string | null
  artifact: Artifact
}

export interface SignedUpdateProviderOptions {
  config: EnabledUpdates
  currentVersion: string
  osVersion: string
  rolloutDrawPath: string
}

/** The only source of offers. */
export class SignedUpdateProvider {
  readonly #options: SignedUpdateProviderOptions

  constructor(options: SignedUpdateProviderOptions) {
    this.#options = options
  }

  /** Null when the feed has nothing newer for this installation. */
  async getLatestVersion(): Promise<UpdateOffer | null> {
    const { config, currentVersion, osVersion, rolloutDrawPath } = this.#options
    const envelope = await fetchUpdateEnvelope(updateFeedFile(config), config)
    const { version, updateInfo } = verifyUpdateEnvelope(envelope, config, { currentVersion, osVersion })
    // Verification lets an equal version pass, so this strict comparison is what stops an
    // up-to-date installation: 1.2.0 against 1.2.0 gives null.
    if (!gt(version, currentVersion)) return null
    // A release without a percentage counts as 100, which is answered without reading or drawing
    // the installation's number.
    if (!(await isInRollout(updateInfo.stagingPercentage ?? 100, rolloutDrawPath))) return null
    const isInstallable = ({ url }: Artifact) =>
      approvedArtifactUrl(url, config).pathname.endsWith(installationExtension(config))
    return {
      version,
      releaseNotes: updateInfo.releaseNotes ?? null,
      artifact: updateInfo.files.find(isInstallable)!,
    }
  }
}
