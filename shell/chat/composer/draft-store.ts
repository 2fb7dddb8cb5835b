import { toast } from 'sonner'
import { create } from 'zustand'
import { useWorkspaceStore } from '../../apps/workspace-store.ts'
import { type ImageAttachment, makeClientId } from '../chat-message.ts'
import { useChatStore } from '../chat-store.ts'
import { composerTexts } from '../texts.ts'
import { isImageFile, readImageAttachment } from './image-files.ts'

const MAX_IMAGES = 6
const MAX_IMAGE_BYTES = 5 * 1024 * 1024

export type DraftImage = ImageAttachment & { id: string }

interface Draft {
  text: string
  images: DraftImage[]
  /** Calls of `attach` whose pictures are still being read. */
  attaching: number

  setText(text: string): void
  attach(files: File[]): Promise<void>
  removeImage(id: string): void
  /** False when there was nothing to send yet, or nobody to send it to. */
  submit(): boolean
}

export const canBeSent = ({ text, images, attaching }: Draft) =>
  attaching === 0 && (text.trim() !== '' || images.length > 0)

/** Null for a file that was refused, which has had its toast by then. */
async function readOrRefuse(file: File): Promise<DraftImage | null> {
  const name = file.name || composerTexts.image
  if (file.size > MAX_IMAGE_BYTES) {
    toast.error(composerTexts.tooLarge(name))
    return null
  }
  try {
    return { id: makeClientId('image'), ...(await readImageAttachment(file)) }
  } catch {
    toast.error(composerTexts.unreadable(name))
    return null
  }
}

/** What the person has written and not yet sent. It outlives the composer, which zen mode takes away. */
export const useDraftStore = create<Draft>()((set, get) => ({
  text: '',
  images: [],
  attaching: 0,

  setText: (text) => set({ text }),
  removeImage: (id) => set(({ images }) => ({ images: images.filter((image) => image.id !== id) })),

  async attach(files) {
    set({ attaching: get().attaching + 1 })
    const read = await Promise.all(files.filter(isImageFile).map(readOrRefuse))
    const images = [...get().images, ...read.filter((image) => image !== null)]
    if (images.length > MAX_IMAGES) toast.error(composerTexts.tooMany)
    set({ images: images.slice(0, MAX_IMAGES), attaching: get().attaching - 1 })
  },

  submit() {
    const draft = get()
    if (useWorkspaceStore.getState().switching || !canBeSent(draft)) return false
    set({ text: '', images: [] })
    const attachments = draft.images.map(({ id, ...image }) => image)
    void useChatStore.getState().send(draft.text, attachments)
    return true
  },
}))
