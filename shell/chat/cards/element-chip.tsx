/*
 * Draws a one-line pill with a pointer icon and the label of a picked element, which is cut off
 * with an ellipsis when room is short. Children follow the label and stand outside the truncated
 * text.
 */
import { MousePointerClick } from 'lucide-react'
import type { ReactNode } from 'react'
import { type PickedElement, pickedElementLabel } from '../../preview/picked-element.ts'
import { chatTexts } from '../texts.ts'

/** Names the part of the app that a request is about. */
export function ElementChip({ element, children }: { element: PickedElement; children?: ReactNode }) {
  return (
    <p className="flex h-7 max-w-full items-center gap-1.5 self-start rounded-full bg-hover px-2.5 text-[13px]">
      <MousePointerClick size={14} aria-hidden className="shrink-0 text-soft" />
      <span className="truncate">
        {chatTexts.selected}
        {pickedElementLabel(element)}
      </span>
      {children}
    </p>
  )
}
