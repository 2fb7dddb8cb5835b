import type { ComponentProps } from 'react'
import { classes } from './classes.ts'

export function ScrollArea({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div
      // biome-ignore lint/a11y/noNoninteractiveTabindex: only what can have the focus can be scrolled by keys
      tabIndex={0}
      className={classes('overflow-auto -outline-offset-2', className)}
      {...props}
    />
  )
}
