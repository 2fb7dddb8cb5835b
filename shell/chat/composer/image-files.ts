import type { ImageAttachment } from '../chat-message.ts'

const MAX_BYTES = 400 * 1024
const MAX_SIDE = 2000
/** What the providers take. An engine leaves any other picture out of the prompt, and says nothing. */
const SENT_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']
const VECTOR_TYPE = 'image/svg+xml'

export function isImageFile(file: { type: string }): boolean {
  return file.type.startsWith('image/')
}

/** The pictures of a drop or a paste. Some sources list them only as items. */
export function imageFilesFrom(transfer: DataTransfer | null): File[] {
  if (!transfer) return []
  const files = [...transfer.files].filter(isImageFile)
  if (files.length > 0) return files
  return [...transfer.items]
    .filter((item) => item.kind === 'file' && isImageFile(item))
    .flatMap((item) => item.getAsFile() ?? [])
}

function dataUrlOf(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error ?? new Error('read failed'))
    reader.readAsDataURL(file)
  })
}

async function decoded(file: File): Promise<ImageBitmap | HTMLImageElement> {
  if (file.type !== VECTOR_TYPE) return createImageBitmap(file)
  const image = new Image()
  image.src = await dataUrlOf(file)
  await image.decode()
  return image
}

/**
 * The engines scale a picture down to about this size anyway. Six full-size ones make a prompt of 42 MB, which
 * holds the main process for seconds, and again whenever their chat is opened.
 */
async function redrawnToFit(file: File): Promise<Blob> {
  const image = await decoded(file)
  const fitting = MAX_SIDE / Math.max(image.width, image.height)
  // A drawing has no size of its own, and that of an icon would show the model little.
  let scale = file.type === VECTOR_TYPE ? fitting : Math.min(1, fitting)
  let blob = await redrawn(image, scale, file.type)
  while (blob.size > MAX_BYTES) {
    // A picture's bytes grow with its area.
    scale *= 0.95 * Math.sqrt(MAX_BYTES / blob.size)
    blob = await redrawn(image, scale, file.type)
  }
  if ('close' in image) image.close()
  return blob
}

function redrawn(image: ImageBitmap | HTMLImageElement, scale: number, type: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(Math.ceil(image.width * scale), Math.ceil(image.height * scale))
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'high'
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  // WebP keeps transparency, but takes far longer to encode.
  return canvas.convertToBlob({ type: type === 'image/jpeg' ? type : 'image/webp', quality: 0.85 })
}

export async function readImageAttachment(file: File): Promise<ImageAttachment> {
  const isSent = SENT_TYPES.includes(file.type)
  const image =
    isSent && file.size <= MAX_BYTES
      ? file
      : await redrawnToFit(file).catch((error) => {
          // What the browser can't decode is left for the engine to judge.
          if (isSent) return file
          throw error
        })
  return { dataUrl: await dataUrlOf(image), mimeType: image.type, name: file.name }
}
