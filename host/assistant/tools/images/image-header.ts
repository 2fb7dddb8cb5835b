/**
 * Reads the type, pixel size and EXIF orientation of a picture from its header bytes, without
 * decoding any pixels. The type is sniffed first and then chooses how the other two are read, so a
 * caller passes on the sniffed type with the same bytes. Size and orientation of a JPEG both come
 * from one walk over its segments. Damaged or cut-off input gives null, or an upright orientation,
 * instead of an exception.
 */
export type ImageType = 'image/png' | 'image/jpeg' | 'image/gif' | 'image/webp'

export interface ImageSize {
  width: number
  height: number
}

const EXIF_PREFIX = 'Exif\0\0'
const ORIENTATION_TAG = 274
/** Markers among those of a frame header (C0 to CF) that begin something else. */
const NOT_FRAME_MARKERS = [0xc4, 0xc8, 0xcc]

/**
 * Latin1 turns each byte into one character, so signatures with bytes above 7f compare correctly.
 * Past the end the text is shorter and the answer is false.
 */
function has(bytes: Buffer, offset: number, signature: string): boolean {
  return bytes.toString('latin1', offset, offset + signature.length) === signature
}

/** Null when the reading runs past the end of a file that was cut off. */
function unlessCutOff<T>(read: () => T): T | null {
  try {
    return read()
  } catch (error) {
    // Both Buffer and DataView throw a RangeError for a read out of bounds; other errors are
    // passed on.
    if (error instanceof RangeError) return null
    throw error
  }
}

export function sniffImageType(bytes: Buffer): ImageType | null {
  if (has(bytes, 0, '\x89PNG\r\n\x1a\n')) return 'image/png'
  if (has(bytes, 0, '\xff\xd8\xff')) return 'image/jpeg'
  if (has(bytes, 0, 'GIF87a') || has(bytes, 0, 'GIF89a')) return 'image/gif'
  return has(bytes, 0, 'RIFF') && has(bytes, 8, 'WEBP') ? 'image/webp' : null
}

/** The segments before the pixel data, each with the offsets of its payload and of its end. */
function* jpegSegments(bytes: Buffer): Generator<{ marker: number; payload: number; end: number }> {
  let offset = 2
  // Pixel data follows the da segment and has no lengths to walk by. Marker and length need 4
  // bytes.
  while (offset + 4 <= bytes.length && bytes[offset] === 0xff && bytes[offset + 1] !== 0xda) {
    // The length counts its own two bytes but not the marker: at offset 2 a length of 30 ends the
    // segment at 34.
    const end = offset + 2 + bytes.readUInt16BE(offset + 2)
    yield { marker: bytes[offset + 1]!, payload: offset + 4, end }
    offset = end
  }
}

function jpegSize(bytes: Buffer): ImageSize | null {
  const frame = jpegSegments(bytes).find(
    ({ marker }) => marker >= 0xc0 && marker <= 0xcf && !NOT_FRAME_MARKERS.includes(marker),
  )
  if (!frame) return null
  // One byte of precision comes first, then the height before the width.
  return { width: bytes.readUInt16BE(frame.payload + 3), height: bytes.readUInt16BE(frame.payload + 1) }
}

function webpSize(bytes: Buffer): ImageSize | null {
  // Both sides are stored less one, in 24 bits: 299 stands for 300.
  if (has(bytes, 12, 'VP8X'))
    return { width: 1 + bytes.readUIntLE(24, 3), height: 1 + bytes.readUIntLE(27, 3) }
  if (has(bytes, 12, 'VP8L')) {
    // Two sides of 14 bits each, again stored less one, share this number.
    const bits = bytes.readUInt32LE(21)
    return { width: 1 + (bits & 0x3fff), height: 1 + ((bits >>> 14) & 0x3fff) }
  }
  if (!has(bytes, 12, 'VP8 ')) return null
  // The upper two bits hold a scale, not size: 412c gives 012c, which is 300.
  return { width: bytes.readUInt16LE(26) & 0x3fff, height: bytes.readUInt16LE(28) & 0x3fff }
}

const SIZE_READERS: Record<ImageType, (bytes: Buffer) => ImageSize | null> = {
  'image/png': (bytes) => ({ width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) }),
  'image/gif': (bytes) => ({ width: bytes.readUInt16LE(6), height: bytes.readUInt16LE(8) }),
  'image/jpeg': jpegSize,
  'image/webp': webpSize,
}

/**
 * The size as stored, before any turning: a 300x7 picture with orientation 6 still gives 300x7.
 */
export function imageDimensions(bytes: Buffer, type: ImageType): ImageSize | null {
  return unlessCutOff(() => SIZE_READERS[type](bytes))
}

function jpegExif(bytes: Buffer): Buffer | null {
  // Other metadata uses marker e1 too, so the prefix decides.
  const exif = jpegSegments(bytes).find(
    ({ marker, payload }) => marker === 0xe1 && has(bytes, payload, EXIF_PREFIX),
  )
  return exif ? bytes.subarray(exif.payload + EXIF_PREFIX.length, exif.end) : null
}

function webpExif(bytes: Buffer): Buffer | null {
  let offset = 12
  while (offset + 8 <= bytes.length) {
    const size = bytes.readUInt32LE(offset + 4)
    if (has(bytes, offset, 'EXIF')) {
      const block = bytes.subarray(offset + 8, offset + 8 + size)
      // Some files repeat the JPEG prefix here. The offsets in the block count from after it.
      return has(block, 0, EXIF_PREFIX) ? block.subarray(EXIF_PREFIX.length) : block
    }
    // Chunks of odd size are padded by one byte: size 1 takes 8 + 1 + 1.
    offset += 8 + size + (size % 2)
  }
  return null
}

function orientationEntry(tiff: Buffer): number | null {
  // The block is a view into a larger buffer, so its own offset must be given.
  const view = new DataView(tiff.buffer, tiff.byteOffset, tiff.byteLength)
  const littleEndian = has(tiff, 0, 'II')
  const directory = view.getUint32(4, littleEndian)
  // A false count runs off the end, and the caller turns that into null.
  for (let index = 0; index < view.getUint16(directory, littleEndian); index++) {
    const entry = directory + 2 + index * 12
    if (view.getUint16(entry, littleEndian) === ORIENTATION_TAG)
      return view.getUint16(entry + 8, littleEndian)
  }
  return null
}

/** How the camera was held, 1 to 8; 1 is upright, and stands for an absent or unreadable tag too. */
export function exifOrientation(bytes: Buffer, type: ImageType): number {
  const tiff = type === 'image/jpeg' ? jpegExif(bytes) : type === 'image/webp' ? webpExif(bytes) : null
  const orientation = tiff && unlessCutOff(() => orientationEntry(tiff))
  return orientation && orientation <= 8 ? orientation : 1
}
