/*
 * Joins a label and a text input. The label stays in the page for screen readers even when it is
 * shown as the placeholder instead.
 */
import { type ComponentProps, useId } from 'react'
import { classes } from './classes.ts'

export function TextField({
  label,
  labelAsPlaceholder = false,
  className,
  ...props
}: ComponentProps<'input'> & { label: string; labelAsPlaceholder?: boolean; className?: string }) {
  // Ties label and input together, and differs for each field on the page. `className` goes to the
  // wrapper; the other props reach the input and can replace its type or placeholder.
  const id = useId()
  return (
    <div className={classes('flex flex-col gap-1.5', className)}>
      <label htmlFor={id} className={labelAsPlaceholder ? 'sr-only' : 'text-[13px] font-medium'}>
        {label}
      </label>
      <input
        id={id}
        type="text"
        placeholder={labelAsPlaceholder ? label : undefined}
        className="h-10 w-full rounded-lg border border-line bg-surface px-3 select-text cursor-text aria-invalid:border-danger disabled:bg-canvas disabled:text-soft"
        {...props}
      />
    </div>
  )
}
