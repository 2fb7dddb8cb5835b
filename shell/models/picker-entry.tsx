import { Check } from 'lucide-react'
import type { ComponentProps, KeyboardEvent } from 'react'
import { classes } from '../controls/classes.ts'

export const entryClass =
  'flex w-full items-center gap-2 rounded-md px-2 py-1.5 text-left -outline-offset-2 hover:bg-hover focus-visible:bg-hover'

/** One choice in the picker, with a check mark when it is the current one. */
export function PickerEntry({ marked, children, ...props }: ComponentProps<'button'> & { marked: boolean }) {
  return (
    <button
      type="button"
      data-entry
      aria-current={marked}
      className={classes(entryClass, 'scroll-mt-8')}
      {...props}
    >
      <Check size={14} aria-hidden className={classes('shrink-0', !marked && 'invisible')} />
      <span className="min-w-0 flex-1">{children}</span>
    </button>
  )
}

/** The arrow keys go from entry to entry, and from the search field into the list. */
export function moveAmongEntries(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step || event.target instanceof HTMLSelectElement) return
  event.preventDefault()
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, [data-entry]')]
  stops[stops.indexOf(event.target as HTMLElement) + step]?.focus()
}
