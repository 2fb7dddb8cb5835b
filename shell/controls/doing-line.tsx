import { classes } from './classes.ts'
import { Spinner } from './spinner.tsx'

/** Says what takes a while. Without a text, nothing does. */
export function DoingLine({ text, className = 'text-[13px]' }: { text: string | null; className?: string }) {
  return (
    text && (
      <p role="status" className={classes('flex items-center gap-2 text-soft', className)}>
        <Spinner />
        {text}
      </p>
    )
  )
}
