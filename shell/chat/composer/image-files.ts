import type { ImageAttachment } from '../chat-message.ts'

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

export function readImageAttachment(file: File): Promise<ImageAttachment> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve({ dataUrl: reader.result as string, mimeType: file.type, name: file.name })
    reader.onerror = () => reject(reader.error ?? new Error('read failed'))
    reader.readAsDataURL(file)
  })
}
