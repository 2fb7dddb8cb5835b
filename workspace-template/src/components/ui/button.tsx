/*
 * Draws a button, or gives its looks to another element, from a table of Tailwind classes. The
 * table turns a variant and a size into one class text, cn merges the caller's classes into it,
 * and the remaining props go to the element.
 */
import { Slot } from '@radix-ui/react-slot'
import { cva, type VariantProps } from 'class-variance-authority'
import type { ComponentProps } from 'react'
import { cn } from '../../lib/utils'

/**
 * The looks shared by all buttons come first, then one entry of each group. A variant or size left
 * undefined takes its default.
 */
const buttonVariants = cva(
  "inline-flex shrink-0 items-center justify-center gap-2 whitespace-nowrap rounded-md font-medium text-sm outline-none transition focus-visible:ring-2 focus-visible:ring-ring focus-visible:ring-offset-2 focus-visible:ring-offset-background disabled:pointer-events-none disabled:opacity-50 aria-invalid:border-destructive [&_svg:not([class*='size-'])]:size-4 [&_svg]:pointer-events-none [&_svg]:shrink-0",
  {
    variants: {
      variant: {
        default: 'bg-primary text-primary-foreground shadow-xs hover:bg-primary/90',
        destructive: 'bg-destructive text-destructive-foreground shadow-xs hover:bg-destructive/90',
        outline: 'border bg-background shadow-xs hover:bg-accent hover:text-accent-foreground',
        secondary: 'bg-secondary text-secondary-foreground shadow-xs hover:bg-secondary/80',
        ghost: 'hover:bg-accent hover:text-accent-foreground',
        link: 'text-primary underline-offset-4 hover:underline',
      },
      size: {
        default: 'h-9 px-4 py-2',
        sm: 'h-8 px-3',
        lg: 'h-10 px-6',
        icon: 'size-9',
      },
    },
    defaultVariants: { variant: 'default', size: 'default' },
  },
)

/**
 * The allowed variants and sizes are derived from the table above, so a new entry there is
 * accepted here at once.
 */
type ButtonProps = ComponentProps<'button'> & VariantProps<typeof buttonVariants> & { asChild?: boolean }

/** With `asChild` the child element, such as a link, gets the looks of a button. */
export function Button({ className, variant, size, asChild = false, ...props }: ButtonProps) {
  // Slot renders no element of its own but passes its props to its child, so it needs exactly one
  // child element.
  const Element = asChild ? Slot : 'button'
  // The caller's classes come last and win: size "lg" with className "px-2" drops px-6 and keeps
  // h-10.
  return (
    <Element data-slot="button" className={cn(buttonVariants({ variant, size }), className)} {...props} />
  )
}
