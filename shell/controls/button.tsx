/*
 * Gives buttons their common look. `buttonClass` joins the base classes with those of a variant
 * and a size, and Button applies the result to a real button element. Other elements that should
 * look like a button can call `buttonClass` themselves, as the dialog's close control does.
 */
import type { ComponentProps } from 'react'
import { classes } from './classes.ts'

const variants = {
  default: 'bg-ink text-reverse hover:opacity-88',
  destructive: 'bg-danger-fill text-danger-ink hover:opacity-88',
  outline: 'border border-line bg-surface hover:bg-hover',
  secondary: 'bg-hover hover:opacity-80',
  ghost: 'hover:bg-hover',
  link: 'underline underline-offset-4',
}

const sizes = {
  default: 'h-9 px-3.5',
  sm: 'h-8 px-3 text-[13px]',
  lg: 'h-10 px-5',
  icon: 'size-9 shrink-0',
  'icon-sm': 'size-8 shrink-0',
}

export type ButtonLook = { variant?: keyof typeof variants; size?: keyof typeof sizes }

export function buttonClass({ variant = 'default', size = 'default' }: ButtonLook, extra?: string): string {
  return classes(
    'inline-flex items-center justify-center gap-2 rounded-lg font-medium whitespace-nowrap transition-[background-color,opacity] duration-100 disabled:pointer-events-none disabled:opacity-45',
    variants[variant],
    sizes[size],
    extra,
  )
}

/**
 * The type is 'button' because HTML's default would submit a surrounding form. The props come
 * after it, so a caller can still ask for type="submit".
 */
export function Button({ variant, size, className, ...props }: ComponentProps<'button'> & ButtonLook) {
  return <button type="button" className={buttonClass({ variant, size }, className)} {...props} />
}
