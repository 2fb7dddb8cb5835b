/*
 * Turns a finished root layer into an OCI image in a single tar and writes the records that
 * describe it: a manifest, its checksum, a signed release record and the public key. The archive
 * is packed first, because its size, hash and inner digests go into the manifest and into the
 * signed text. The layer's file is moved into the image, not copied, so a layer can be packed
 * once. Paths and architecture names come from two small functions, which keeps the records and
 * the files in step.
 */
import { execFile } from 'node:child_process'
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { mkdir, rename, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import type { Layer } from './debian-root.ts'
import type { GuestArch } from './recipe.ts'

const run = promisify(execFile)

/**
 * Goes into both the manifest and the signed record, which therefore name the same image.
 */
const IMAGE_REFERENCE = 'quorlin/guest:node24-1'

export interface ImageFiles {
  archive: string
  manifest: string
  checksum: string
  release: string
  publicKey: string
}

/** Where the application looks for each file, below its guest image folder. */
export function imageFiles(arch: GuestArch): ImageFiles {
  // For `x64` the slug is `linux-amd64`, so the archive becomes
  // `.artifacts/guest-node24-1-linux-amd64.oci.tar`.
  const slug = `linux-${ociArchitecture(arch)}`
  return {
    archive: `.artifacts/guest-node24-1-${slug}.oci.tar`,
    manifest: `manifests/${slug}.json`,
    checksum: `manifests/${slug}.json.sha256`,
    release: `manifests/${slug}.release.json`,
    publicKey: 'signing/release-public-key.pem',
  }
}

/** Packs the layer as an OCI archive and writes the signed records that vouch for it. */
export async function packAndSign(
  layer: Layer,
  arch: GuestArch,
  folder: string,
  image: string,
): Promise<void> {
  const files = imageFiles(arch)
  // Neither tar nor `writeFile` creates missing parent folders, so these three must exist first.
  for (const name of ['.artifacts', 'manifests', 'signing'])
    await mkdir(join(image, name), { recursive: true })
  const platform = `linux/${ociArchitecture(arch)}`
  const archive = join(image, files.archive)
  // Hash and size below are taken from the file on disk, so packing has to be complete by then.
  const digests = await packArchive(layer, arch, folder, archive)
  const archiveSha256 = await fileSha256(archive)
  const { size: archiveBytes } = await stat(archive)

  // Kept as text, so that the checksum covers exactly the bytes that are written.
  const manifest = json({
    image: { platform, reference: IMAGE_REFERENCE },
    // Named from the folder of all resources.
    output: { archive: `runtime/guest-image/${files.archive}`, archiveBytes, archiveSha256, ...digests },
  })
  await writeFile(join(image, files.manifest), manifest)
  await writeFile(join(image, files.checksum), `${sha256(manifest)}\n`)

  // The order of these keys is part of the signature: their values are joined in this order below.
  // Moving, adding or removing a key changes the signed message.
  const signed = {
    platform,
    imageReference: IMAGE_REFERENCE,
    manifestDigest: digests.manifestDigest,
    archiveSha256,
    archiveBytes,
    // Made on this very computer, so there is no address to fetch it from again.
    artifactUrl: `https://guest-image.invalid/${archiveSha256}.oci.tar`,
  }
  // Seven lines, the header and six values, each ended by a newline; the empty last item supplies
  // the final one. For `x64` the second line is `linux/amd64`.
  const message = ['quorlin-runtime-guest-release-v1', ...Object.values(signed), ''].join('\n')
  // The private half signs this one release and is never stored: nobody can sign another with it.
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  // Ed25519 hashes the message itself, hence `null` for the algorithm. The `keyId` is the first 24
  // hex digits of the SHA-256 of the DER form, so it can be recomputed from the stored PEM.
  const signature = {
    algorithm: 'ed25519',
    value: sign(null, Buffer.from(message), privateKey).toString('base64'),
    keyId: sha256(publicKey.export({ type: 'spki', format: 'der' })).slice(0, 24),
  }
  await writeFile(join(image, files.release), json({ schemaVersion: 1, ...signed, signature }))
  await writeFile(join(image, files.publicKey), publicKey.export({ type: 'spki', format: 'pem' }))
}

/**
 * Builds the layout from the inside out, since each part names the one before by digest: the
 * manifest names config and layer, the index names the manifest.
 */
async function packArchive(layer: Layer, arch: GuestArch, folder: string, archive: string) {
  const layout = join(folder, 'oci')
  const blobs = join(layout, 'blobs/sha256')
  await mkdir(blobs, { recursive: true })
  // The file name is the bare hex digest, while the returned descriptor carries the `sha256:`
  // prefix. The size counts bytes, not characters.
  const storeBlob = async (value: unknown, mediaType: string) => {
    const text = json(value)
    const digest = sha256(text)
    await writeFile(join(blobs, digest), text)
    return { mediaType, digest: `sha256:${digest}`, size: Buffer.byteLength(text) }
  }

  // A rename works only within one file system, so the layer must lie on the same one as `folder`.
  // Afterwards `layer.path` no longer exists.
  await rename(layer.path, join(blobs, layer.digest))
  // The config names the layer by the digest of the uncompressed tar, the manifest below by that
  // of the compressed file. The creation time makes the config's digest, and so the manifest's,
  // differ from build to build.
  const config = await storeBlob(
    {
      created: new Date().toISOString(),
      architecture: ociArchitecture(arch),
      os: 'linux',
      config: {
        User: 'quorlin:quorlin',
        WorkingDir: '/workspace',
        Cmd: ['/bin/bash'],
        Env: [
          'PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin',
          'LANG=C.UTF-8',
          'NODE_EXTRA_CA_CERTS=/etc/ssl/certs/ca-certificates.crt',
          // By itself pnpm puts its store into /workspace, where it counts against the source's quota.
          'pnpm_config_store_dir=/cache/pnpm',
          // The install scripts of Carbon's packages would report to their maker.
          'IBM_TELEMETRY_DISABLED=true',
        ],
      },
      rootfs: { type: 'layers', diff_ids: [`sha256:${layer.diffId}`] },
    },
    'application/vnd.oci.image.config.v1+json',
  )
  const manifestType = 'application/vnd.oci.image.manifest.v1+json'
  const manifest = await storeBlob(
    {
      schemaVersion: 2,
      mediaType: manifestType,
      config,
      layers: [
        {
          mediaType: 'application/vnd.oci.image.layer.v1.tar+zstd',
          digest: `sha256:${layer.digest}`,
          size: layer.bytes,
        },
      ],
    },
    manifestType,
  )
  const index = json({
    schemaVersion: 2,
    mediaType: 'application/vnd.oci.image.index.v1+json',
    manifests: [{ ...manifest, platform: { os: 'linux', architecture: ociArchitecture(arch) } }],
  })
  await writeFile(join(layout, 'index.json'), index)
  await writeFile(join(layout, 'oci-layout'), json({ imageLayoutVersion: '1.0.0' }))

  // Small members first: who checks the archive finds them without passing the layer.
  const members = ['oci-layout', 'index.json', config.digest, manifest.digest, `sha256:${layer.digest}`]
  // `sha256:ab12` becomes `blobs/sha256/ab12`; the two plain file names stay as they are.
  const paths = members.map((member) => member.replace('sha256:', 'blobs/sha256/'))
  // The ustar format limits each member to less than 8 GiB, which therefore also bounds the
  // compressed layer.
  await run('tar', ['--format=ustar', '--owner=0', '--group=0', '-C', layout, '-cf', archive, ...paths])
  return {
    ociIndexDigest: `sha256:${sha256(index)}`,
    manifestDigest: manifest.digest,
    configDigest: config.digest,
  }
}

/**
 * OCI says `amd64` where the recipe says `x64`; `arm64` is the same in both.
 */
function ociArchitecture(arch: GuestArch): string {
  return arch === 'x64' ? 'amd64' : arch
}

/**
 * Indentation, key order and the final newline all enter the digests of the blobs and the index.
 */
function json(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`
}

function sha256(content: string | Buffer): string {
  return createHash('sha256').update(content).digest('hex')
}

/**
 * Reads in chunks, so the archive needn't fit into memory. A read error rejects before any digest
 * is returned.
 */
export async function fileSha256(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}
