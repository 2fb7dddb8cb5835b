import { ChevronRight } from 'lucide-react'
import { classes } from './classes.ts'
import { ScrollArea } from './scroll-area.tsx'

export function Chevron({ open, className }: { open: boolean; className?: string }) {
  return (
    <ChevronRight
      size={14}
      aria-hidden
      className={classes('shrink-0 transition-transform duration-150', open && 'rotate-90', className)}
    />
  )
}

/** The quiet line that shows or hides what stands beneath it. */
export function DisclosureToggle(props: { label: string; open: boolean; onToggle(): void }) {
  return (
    <button
      type="button"
      aria-expanded={props.open}
      onClick={props.onToggle}
      className="flex items-center gap-1 rounded-md py-1 text-left text-[13px] text-soft hover:text-ink"
    >
      {props.label}
      <Chevron open={props.open} />
    </button>
  )
}

/** Technical text, to be read and copied. The caller says how high it may grow. */
export function DetailText({ text, className }: { text: string; className: string }) {
  return (
    <ScrollArea className={classes('rounded-lg bg-hover/60', className)}>
      <pre className="cursor-text px-3 py-2 font-mono text-xs leading-4.5 wrap-anywhere whitespace-pre-wrap select-text">
        {text}
      </pre>
    </ScrollArea>
  )
}
