/*
 * Turns the bytes of a picture into a tool result that a model can take. The header is judged
 * first, in this thread, so that a picture with too many pixels is refused before anything decodes
 * it. Decoding and scaling then run in a worker of their own, which keeps the event loop free and
 * can be ended midway. Its outcome becomes either an image with a caption or an input error.
 */
import { addAbortListener } from 'node:events'
import { Worker } from 'node:worker_threads'
import { workerEntry } from '../../../core/async/worker-pool.ts'
import { CodedError, errorMessage } from '../../../core/coded-error.ts'
import { imageToolResult, invalidToolInput, type ToolResult } from '../guest-tool.ts'
import { exifOrientation, type ImageSize, type ImageType, imageDimensions } from './image-header.ts'
import type { ResizeJob, ResizeOutcome } from './resize-image.ts'

const IMAGE_MAX_SIDE = 2000
/**
 * Measured on the base64 text, which is a third longer than the bytes: 4,718,592 characters hold
 * 3,538,944 bytes.
 */
const IMAGE_MAX_BASE64_BYTES = 4.5 * 1024 ** 2
const IMAGE_MAX_PIXELS = 40_000_000

const WORKER = workerEntry('image-worker', import.meta.url)

async function runImageWorker(bytes: Buffer, type: ImageType, signal: AbortSignal): Promise<ResizeOutcome> {
  const job: ResizeJob = {
    bytes,
    orientation: exifOrientation(bytes, type),
    maxSide: IMAGE_MAX_SIDE,
    maxBase64Length: IMAGE_MAX_BASE64_BYTES,
  }
  const { promise, resolve, reject } = Promise.withResolvers<ResizeOutcome>()
  // Worker data is cloned, so the caller's bytes remain usable for an unchanged picture.
  const worker = new Worker(WORKER, { workerData: job })
  worker.once('message', resolve)
  worker.once('error', (error) =>
    reject(new CodedError('TOOL_FAILED', `The image could not be processed: ${errorMessage(error)}`)),
  )
  // An exit also follows a message, but by then the promise is settled and this does nothing. It
  // matters when the worker ends without a word.
  worker.once('exit', () => reject(new CodedError('TOOL_FAILED', 'Image processing stopped')))
  // The listener also fires for a signal that was aborted before, and `using` removes it on the
  // way out.
  using _onAbort = addAbortListener(signal, () => reject(new CodedError('ABORTED', 'Image reading stopped')))
  try {
    return await promise
  } finally {
    // Runs after an abort too, which ends the decoding still under way.
    await worker.terminate()
  }
}

function dimensions({ width, height }: ImageSize): string {
  return `${width}x${height}`
}

/** A picture as a tool's result, scaled down to what engines accept. */
export async function readImageForModel(
  bytes: Buffer,
  type: ImageType,
  signal: AbortSignal,
): Promise<ToolResult> {
  const size = imageDimensions(bytes, type)
  // An unreadable size is let through, and the decoder decides.
  if (size && size.width * size.height > IMAGE_MAX_PIXELS) {
    throw invalidToolInput(
      `The image is too large to read (${dimensions(size)} pixels; the limit is ${IMAGE_MAX_PIXELS / 1e6} megapixels).`,
    )
  }
  const outcome = await runImageWorker(bytes, type, signal)
  const caption = `Read image file [${type}]`
  switch (outcome.kind) {
    case 'undecodable':
      throw invalidToolInput(`The ${type} file could not be decoded.`)
    case 'too-large':
      throw invalidToolInput('The image is too large to show.')
    case 'unchanged':
      return imageToolResult(caption, { data: bytes.toString('base64'), mimeType: type })
    case 'resized':
      // Both sizes are those of the upright picture, so they can differ from the header's.
      return imageToolResult(
        `${caption}, ${dimensions(outcome.original)} shown at ${dimensions(outcome.sent)}`,
        outcome,
      )
  }
}
