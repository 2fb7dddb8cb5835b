/*
 * Lays out a history as a bordered list. HistoryList draws the frame around its rows or, when
 * there are none, the empty text; HistoryRow sets the words beside the buttons.
 */
import type { ReactNode } from 'react'

export function HistoryList({
  label,
  empty,
  children,
}: {
  label: string
  empty: string
  children: ReactNode[]
}) {
  if (children.length === 0) {
    return <p className="rounded-xl border border-dashed border-line p-6 text-center text-soft">{empty}</p>
  }
  return (
    <ul aria-label={label} className="divide-y divide-line rounded-xl border border-line">
      {children}
    </ul>
  )
}

export function HistoryRow(props: {
  /**
   * With a null or empty title the details stand alone and lose their small, soft style.
   */
  title: string | null
  details: string
  note?: ReactNode
  children: ReactNode
}) {
  const { title, details, note, children } = props
  return (
    <li className="flex flex-wrap items-center gap-x-4 gap-y-2 px-4 py-3">
      <div className="min-w-52 flex-1 wrap-anywhere">
        {title && <p className="font-medium">{title}</p>}
        <p className={title ? 'text-[13px] text-soft' : undefined}>{details}</p>
        {note}
      </div>
      <div className="flex flex-wrap gap-1.5">{children}</div>
    </li>
  )
}
