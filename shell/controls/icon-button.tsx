import type { ComponentProps } from 'react'
import { Button } from './button.tsx'
import { classes } from './classes.ts'
import { Tooltip } from './tooltip.tsx'

type Props = ComponentProps<typeof Button> & { label: string; tooltip?: string }

/** A button that shows only its icon, and its name in a tooltip. */
export function IconButton({ label, tooltip = label, variant = 'ghost', className, ...props }: Props) {
  return (
    <Tooltip text={tooltip}>
      <Button
        variant={variant}
        size="icon-sm"
        aria-label={label}
        className={classes(variant === 'ghost' && 'text-soft hover:text-ink', className)}
        {...props}
      />
    </Tooltip>
  )
}
