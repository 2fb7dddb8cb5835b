/*
 * Lays out messages by side: the person's stand on the right in a bordered bubble of at most 88%
 * of the width, the assistant's begin on the left and fill the row without a frame. The row
 * aligns, the bubble styles the text, and cardClass is the frame for cards.
 */
import type { ReactNode } from 'react'
import { classes } from '../../controls/classes.ts'

type Props = { from: 'user' | 'assistant'; children: ReactNode }

export const cardClass = 'animate-enter rounded-xl border px-3.5 py-3 wrap-anywhere'

export function MessageRow({ from, children }: Props) {
  return (
    <div
      className={classes(
        'flex animate-enter flex-col gap-1.5',
        from === 'user' ? 'items-end not-first:mt-4' : 'items-start',
      )}
    >
      {children}
    </div>
  )
}

export function MessageBubble({ from, children }: Props) {
  return (
    <div
      className={classes(
        'flex cursor-text flex-col gap-2 text-[15px] leading-6 select-text',
        from === 'user' ? 'max-w-[88%] rounded-2xl border border-line bg-surface px-3.5 py-2.5' : 'w-full',
      )}
    >
      {children}
    </div>
  )
}
