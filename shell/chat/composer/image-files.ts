import type { ImageAttachment } from '../chat-message.ts'

const MAX_BYTES = 400 * 1024
const MAX_SIDE = 2000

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

/**
 * The engines scale a picture down to about this size anyway. Six full-size ones make a prompt of 42 MB, which
 * holds the main process for seconds, and again whenever their chat is opened.
 */
async function scaledDown(file: File): Promise<Blob> {
  const bitmap = await createImageBitmap(file)
  let scale = Math.min(1, MAX_SIDE / Math.max(bitmap.width, bitmap.height))
  let scaled = await redrawn(bitmap, scale, file.type)
  while (scaled.size > MAX_BYTES) {
    // A picture's bytes grow with its area.
    scale *= 0.95 * Math.sqrt(MAX_BYTES / scaled.size)
    scaled = await redrawn(bitmap, scale, file.type)
  }
  bitmap.close()
  return scaled
}

function redrawn(bitmap: ImageBitmap, scale: number, type: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(Math.ceil(bitmap.width * scale), Math.ceil(bitmap.height * scale))
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'high'
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
  // WebP keeps transparency, but takes far longer to encode.
  return canvas.convertToBlob({ type: type === 'image/jpeg' ? type : 'image/webp', quality: 0.85 })
}

export async function readImageAttachment(file: File): Promise<ImageAttachment> {
  // What the browser can't decode is left for the engine to judge.
  const image = file.size > MAX_BYTES ? await scaledDown(file).catch(() => file) : file
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve({ dataUrl: reader.result as string, mimeType: image.type, name: file.name })
    reader.onerror = () => reject(reader.error ?? new Error('read failed'))
    reader.readAsDataURL(image)
  })
}
