/*
 * Shows what will go along with the next request, above the text box. The pictures come in as
 * props from the draft, while the picked element is read from the UI store, where the chat store
 * also finds it when sending. Each has a button that takes it out again before it is sent.
 */
import { X } from 'lucide-react'
import { useShellUiStore } from '../../ui-state/shell-ui-store.ts'
import { ElementChip } from '../cards/element-chip.tsx'
import { composerTexts } from '../texts.ts'
import type { DraftImage } from './draft-store.ts'

export function AttachmentThumbnails({
  images,
  onRemove,
}: {
  images: DraftImage[]
  onRemove(id: string): void
}) {
  // With no pictures the list is left out altogether, so its top padding does not push the text
  // box down.
  if (images.length === 0) return null
  return (
    <ul className="flex flex-wrap gap-2 px-3 pt-3">
      {images.map(({ id, dataUrl, name }) => (
        <li key={id} className="relative animate-appear">
          <img
            src={dataUrl}
            alt={name || composerTexts.image}
            decoding="async"
            className="size-16 rounded-lg border border-line object-cover"
          />
          <button
            type="button"
            aria-label={composerTexts.removeAttachment}
            onClick={() => onRemove(id)}
            className="absolute -top-2 -right-2 grid size-6 place-items-center rounded-full border-2 border-surface bg-ink text-reverse"
          >
            <X size={12} aria-hidden />
          </button>
        </li>
      ))}
    </ul>
  )
}

export function PendingElement() {
  // Subscribes to this one field, so other changes in the UI store do not render the chip again.
  const element = useShellUiStore((ui) => ui.pendingPickedElement)
  if (!element) return null
  return (
    <div className="flex animate-appear px-3 pt-3">
      <ElementChip element={element}>
        <button
          type="button"
          aria-label={composerTexts.removeSelected}
          onClick={useShellUiStore.getState().clearPickedElement}
          className="-mr-2 grid size-6 shrink-0 place-items-center rounded-full text-soft hover:bg-surface hover:text-ink"
        >
          <X size={14} aria-hidden />
        </button>
      </ElementChip>
    </div>
  )
}
