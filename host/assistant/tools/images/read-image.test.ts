/*
 * Checks how pictures are prepared for the model, from the header bytes to the finished tool
 * result. Some tests go through the worker as a tool call does, others call the header readers or
 * the resizing directly, where limits can be set small. The pictures are made on the spot, and a
 * handwritten EXIF block supplies the orientation.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { test } from 'node:test'
import photon from '@silvia-odwyer/photon-node'
import { toolResultText } from '../guest-tool.ts'
import { exifOrientation, imageDimensions, sniffImageType } from './image-header.ts'
import { readImageForModel } from './read-image.ts'
import { resizeImageForModel } from './resize-image.ts'

function grey(width: number, height: number) {
  return new photon.PhotonImage(new Uint8Array(width * height * 4).fill(200), width, height)
}

/**
 * A big-endian block whose only entry is tag 0112, the orientation, with the value 6: a picture to
 * be turned by a quarter.
 */
const TURNED_TIFF = Buffer.from('4d4d002a00000008' + '0001' + '011200030000000100060000', 'hex')

function turnedJpeg(width: number, height: number): Buffer {
  const jpeg = grey(width, height).get_bytes_jpeg(50)
  // The length is the block's 22 bytes plus 6 for the prefix and 2 for itself, 30 in all.
  const header = Buffer.from([0xff, 0xe1, 0, TURNED_TIFF.length + 8, ...Buffer.from('Exif\0\0')])
  // The segment goes right behind the two bytes that open a JPEG, ahead of the encoder's own.
  return Buffer.concat([jpeg.subarray(0, 2), header, TURNED_TIFF, jpeg.subarray(2)])
}

async function read(given: Uint8Array, signal = new AbortController().signal) {
  const bytes = Buffer.from(given)
  const result = await readImageForModel(bytes, sniffImageType(bytes)!, signal)
  const image = result.content.find((item) => item.type === 'image')!
  const sent = Buffer.from(image.data, 'base64')
  // The declared type must match the bytes that are really sent.
  assert.equal(sniffImageType(sent), image.mimeType)
  return { text: toolResultText(result), sent, size: imageDimensions(sent, sniffImageType(sent)!) }
}

test('a small picture goes out as it is, a large one upright and scaled down', async () => {
  const small = turnedJpeg(300, 200)
  const [unchanged, large, turned] = await Promise.all([
    read(small),
    read(grey(4000, 3000).get_bytes_jpeg(50)),
    read(turnedJpeg(2400, 60)),
  ])
  // The small one keeps its bytes and thus its orientation tag.
  assert.deepEqual([unchanged.text, unchanged.sent], ['Read image file [image/jpeg]', small])
  assert.equal(large.text, 'Read image file [image/jpeg], 4000x3000 shown at 2000x1500')
  assert.deepEqual(large.size, { width: 2000, height: 1500 })
  // Turned first, 2400x60 becomes 60x2400; scaled by 2000/2400 it is 50x2000.
  assert.equal(turned.text, 'Read image file [image/jpeg], 60x2400 shown at 50x2000')
})

test('too many pixels are refused by the header alone, a damaged body by the decoder, a stop at once', async () => {
  const png = Buffer.from(grey(2400, 10).get_bytes())
  // 24 bytes reach just to the end of width and height, so the size is readable and the body is
  // missing.
  const header = Buffer.from(png.subarray(0, 24))
  await assert.rejects(read(header), { message: 'The image/png file could not be decoded.' })
  // 9000 by 5000 is 45 million pixels, over the limit, so the message shows that the header was
  // judged before the decoder ran.
  header.writeUInt32BE(9000, 16)
  header.writeUInt32BE(5000, 20)
  await assert.rejects(read(header), {
    message: /too large to read \(9000x5000 pixels; the limit is 40 megapixels\)/,
  })
  await assert.rejects(read(png, AbortSignal.abort()), { code: 'ABORTED', message: 'Image reading stopped' })
})

test('size and orientation are read from each kind of header', () => {
  const webp = (chunks: string) =>
    Buffer.concat([Buffer.from('RIFF\0\0\0\0WEBP'), Buffer.from(chunks, 'latin1')])
  // The chunk in front has an odd size and a padding byte; without counting it the walk would miss
  // the EXIF chunk.
  const exif = `ICCP\x01\0\0\0x\0EXIF\x16\0\0\0${TURNED_TIFF.toString('latin1')}`
  // A cut after 24 bytes ends inside the EXIF segment, before the frame header and the orientation
  // value, so the size is null and the orientation 1.
  const cases: [Buffer, size: [number, number] | null, orientation: number][] = [
    [Buffer.from('GIF89a\x2c\x01\x07\0', 'latin1'), [300, 7], 1],
    [Buffer.from(grey(300, 7).get_bytes_webp()), [300, 7], 1],
    [webp('VP8 \x0a\0\0\0\0\0\0\0\0\0\x2c\x41\x07\0'), [300, 7], 1],
    [webp(`VP8X\x0a\0\0\0\0\0\0\0\x2b\x01\0\x06\0\0${exif}`), [300, 7], 6],
    [turnedJpeg(300, 7), [300, 7], 6],
    [turnedJpeg(300, 7).subarray(0, 24), null, 1],
    [webp('VP8X'), null, 1],
  ]
  for (const [bytes, size, orientation] of cases) {
    const type = sniffImageType(bytes)!
    assert.deepEqual(imageDimensions(bytes, type), size && { width: size[0], height: size[1] })
    assert.equal(exifOrientation(bytes, type), orientation)
  }
})

test('every orientation brings the first pixels to their corner', () => {
  // A white square of 20 by 20 in the top left corner, on black.
  const pixels = new Uint32Array(80 * 40).map((_, at) =>
    at % 80 < 20 && at < 80 * 20 ? 0xffffffff : 0xff000000,
  )
  const bytes = new photon.PhotonImage(new Uint8Array(pixels.buffer), 80, 40).get_bytes()
  const corners = [1, 2, 3, 4, 5, 6, 7, 8].map((orientation) => {
    // Half the width is allowed, so each orientation is really redrawn.
    const outcome = resizeImageForModel({ bytes, orientation, maxSide: 40, maxBase64Length: 1e6 })
    assert(outcome.kind === 'resized')
    const { width, height } = outcome.sent
    const shown = photon.PhotonImage.new_from_base64(outcome.data).get_raw_pixels()
    const places = {
      topLeft: 0,
      topRight: width - 1,
      bottomLeft: (height - 1) * width,
      bottomRight: height * width - 1,
    }
    // Each pixel has four bytes, and the first tells white from black.
    return Object.entries(places).find(([, at]) => shown[at * 4]! > 128)?.[0]
  })
  assert.deepEqual(corners.slice(0, 4), ['topLeft', 'topRight', 'bottomRight', 'bottomLeft'])
  assert.deepEqual(corners.slice(4), ['topLeft', 'topRight', 'bottomRight', 'bottomLeft'])
})

test('a picture that is too heavy becomes a smaller JPEG, until nothing is left to give', () => {
  // Noise hardly compresses, so the PNG is far above the limit at any setting.
  const job = {
    bytes: new photon.PhotonImage(randomBytes(200 * 200 * 4), 200, 200).get_bytes(),
    orientation: 1,
    maxSide: 2000,
  }
  const outcome = resizeImageForModel({ ...job, maxBase64Length: 8000 })
  assert(outcome.kind === 'resized')
  assert.equal(outcome.mimeType, 'image/jpeg')
  assert(outcome.data.length < 8000 && outcome.sent.width < 200)
  // No picture fits into 10 characters, so the attempts must come to an end.
  assert.deepEqual(resizeImageForModel({ ...job, maxBase64Length: 10 }), { kind: 'too-large' })
})
