/*
 * Fetches a release's artifact into a private cache folder and hands back its path with the
 * expected hash and size. A file left by an earlier run is reused if it still matches; otherwise
 * the folder is emptied first. Data goes to a `.part` file that takes the final name only once the
 * stream has ended without error, and a failure empties the folder again.
 */
import { createWriteStream } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { type ArtifactHash, verifyDownloadedArtifact } from './artifact-hash.ts'
import type { Artifact } from './release-record.ts'
import { check, failUpdate } from './update-checks.ts'
import type { EnabledUpdates } from './update-config.ts'
import { requestUpdateFile } from './update-http.ts'
import { installationExtension } from './update-targets.ts'

/** A downloaded file, and what the signed release says it must be. Whoever uses it verifies it first. */
export interface UpdateCandidate {
  file: string
  expected: ArtifactHash
}

export interface DownloadOptions {
  signal: AbortSignal
  /** Told each whole percent once. */
  onProgress(percent: number): void
}

/** Holds at most one download, under a name of its own choosing. */
export class DownloadStore {
  readonly #config: EnabledUpdates
  readonly #folder: string

  constructor(config: EnabledUpdates, dataDirectory: string) {
    const { appId, channel, platform, arch } = config
    this.#config = config
    // One folder for each app, channel and target, so that `clear`, which removes the whole
    // folder, leaves the downloads of other builds alone.
    this.#folder = join(dataDirectory, 'desktop-update-cache', appId, channel, `${platform}-${arch}`)
  }

  async download(artifact: Artifact, options: DownloadOptions): Promise<UpdateCandidate> {
    const file = join(this.#folder, `update${installationExtension(this.#config)}`)
    const candidate = { file, expected: { sha512: artifact.sha512, size: artifact.size } }
    // A missing file, a damaged one and one from another release all count as false here, and each
    // leads to a new download.
    const isFromEarlierRun = await verifyDownloadedArtifact(file, artifact).then(
      () => true,
      () => false,
    )
    if (isFromEarlierRun) return candidate
    // Also removes a leftover `.part` file, on which the `wx` flag below would fail.
    await this.clear()
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
    try {
      await this.#fetch(artifact, `${file}.part`, options)
      await rename(`${file}.part`, file)
    } catch (error) {
      await this.clear()
      throw error
    }
    return candidate
  }

  clear(): Promise<void> {
    return rm(this.#folder, { recursive: true, force: true })
  }

  async #fetch(
    { url, size }: Artifact,
    path: string,
    { signal, onProgress }: DownloadOptions,
  ): Promise<void> {
    const response = await requestUpdateFile(url, this.#config, signal)
    const { statusCode = 0 } = response
    if (statusCode !== 200) {
      // The body won't be read, so the response is destroyed to free its connection.
      response.destroy()
      failUpdate(
        statusCode >= 300 && statusCode < 400
          ? 'Update redirects are not permitted'
          : `Update download failed with status ${statusCode}`,
      )
    }
    async function* counted(pieces: AsyncIterable<Buffer>) {
      let received = 0
      // With a size of 1000, a piece that takes `received` from 255 to 399 moves this from 25 to
      // 39: progress is told 39 once, and the percents between are skipped.
      const percent = () => Math.floor((100 * received) / size)
      for await (const piece of pieces) {
        const before = percent()
        received += piece.length
        // Checked before the piece is passed on, so bytes beyond the stated size don't reach the
        // disk.
        check(received <= size, 'Update download is larger than its release says')
        if (percent() > before) onProgress(percent())
        yield piece
      }
    }
    await pipeline(response, counted, createWriteStream(path, { flags: 'wx', mode: 0o600 }), { signal })
  }
}
