/*
 * Shrinks an encoded picture until it meets a limit on its side and a limit on its base64 length.
 * `resizeImageForModel` decodes the bytes, leaves a picture that already meets both limits alone,
 * and otherwise turns it upright and hands it to `scaleToFit`. That loop makes smaller and smaller
 * copies, asking `encodeWithin` for each whether some encoding is short enough. Decoded images
 * live in the library's own memory, so each has one owner that must free it.
 */
import photon, { type PhotonImage } from '@silvia-odwyer/photon-node'
import type { ImageSize } from './image-header.ts'

export interface ResizeJob {
  bytes: Uint8Array
  /** As EXIF counts it, 1 to 8. */
  orientation: number
  maxSide: number
  maxBase64Length: number
}

interface Encoded {
  data: string
  mimeType: 'image/png' | 'image/jpeg'
}

export type ResizeOutcome =
  | { kind: 'undecodable' | 'unchanged' | 'too-large' }
  | ({ kind: 'resized'; original: ImageSize; sent: ImageSize } & Encoded)

const SCALING_STEP = 0.75

function sizeOf(image: PhotonImage): ImageSize {
  return { width: image.get_width(), height: image.get_height() }
}

/** A quarter turn. The library's own rotation interpolates; this moves whole pixels. */
function rotated(image: PhotonImage, clockwise: boolean): PhotonImage {
  const { width, height } = sizeOf(image)
  // Seen as 32-bit elements, a whole RGBA pixel moves in one assignment. The result is `height`
  // wide: in a 3×2 picture turned clockwise, the pixel at (0, 0) lands at index 1, the top right
  // corner.
  const from = new Uint32Array(image.get_raw_pixels().buffer)
  const to = new Uint32Array(from.length)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      to[clockwise ? x * height + (height - 1 - y) : (width - 1 - x) * height + y] = from[y * width + x]!
    }
  }
  return new photon.PhotonImage(new Uint8Array(to.buffer), height, width)
}

/** Takes the image over: the one returned is the one to free. */
function upright(decoded: PhotonImage, orientation: number): PhotonImage {
  let image = decoded
  if (orientation >= 5) {
    // 5 and 6 turn clockwise, 7 and 8 the other way; the flip below then completes 5 and 7.
    image = rotated(decoded, orientation <= 6)
    decoded.free()
  }
  if ([2, 3, 5, 7].includes(orientation)) photon.fliph(image)
  if ([3, 4].includes(orientation)) photon.flipv(image)
  return image
}

/** The best encoding that is shorter than `maxLength`, if there is one. */
function encodeWithin(image: PhotonImage, maxLength: number): Encoded | null {
  const jpeg = (quality: number): Encoded => ({
    data: image.get_bytes_jpeg(quality).toBase64(),
    mimeType: 'image/jpeg',
  })
  const png: Encoded = { data: image.get_bytes().toBase64(), mimeType: 'image/png' }
  let best = jpeg(80)
  if (png.data.length <= best.data.length) best = png
  // A lower quality is tried only while the best so far is too long, so a PNG that fits is never
  // replaced here.
  for (const quality of [60, 40]) {
    if (best.data.length >= maxLength) best = jpeg(quality)
  }
  return best.data.length < maxLength ? best : null
}

function scaleToFit(image: PhotonImage, { maxSide, maxBase64Length }: ResizeJob): ResizeOutcome {
  // Measured after the turn, so orientations 5 to 8 report width and height swapped against the
  // file.
  const original = sizeOf(image)
  for (
    let factor = Math.min(1, maxSide / original.width, maxSide / original.height);
    ;
    factor *= SCALING_STEP
  ) {
    const width = Math.max(1, Math.round(original.width * factor))
    const height = Math.max(1, Math.round(original.height * factor))
    const scaled = photon.resize(image, width, height, photon.SamplingFilter.Lanczos3)
    const encoded = encodeWithin(scaled, maxBase64Length)
    scaled.free()
    if (encoded) return { kind: 'resized', original, sent: { width, height }, ...encoded }
    // Sides are held at 1 or more, so this is where the shrinking must end.
    if (width === 1 && height === 1) return { kind: 'too-large' }
  }
}

/** Takes seconds for a photograph: only for a worker thread. */
export function resizeImageForModel(job: ResizeJob): ResizeOutcome {
  let image: PhotonImage
  try {
    image = photon.PhotonImage.new_from_byteslice(job.bytes)
  } catch {
    // The decoder traps without a reason.
    return { kind: 'undecodable' }
  }
  try {
    const { width, height } = sizeOf(image)
    const base64Length = Math.ceil(job.bytes.length / 3) * 4
    if (Math.max(width, height) <= job.maxSide && base64Length < job.maxBase64Length)
      return { kind: 'unchanged' }
    // Reassigned because `upright` may have freed the decoded image; `finally` must free the one
    // that is left.
    image = upright(image, job.orientation)
    return scaleToFit(image, job)
  } finally {
    image.free()
  }
}
