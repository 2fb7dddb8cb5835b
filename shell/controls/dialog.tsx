import { X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import type { ReactNode } from 'react'
import { closeText } from '../root/texts.ts'
import { buttonClass } from './button.tsx'
import { classes } from './classes.ts'
import { focusHomeAfterDialog } from './focus-home.ts'

/** Escape in the field of a name, marked `data-renaming`, ends the renaming and no more than that. */
export function stayWhileRenaming(event: Event) {
  if (document.activeElement?.hasAttribute('data-renaming')) event.preventDefault()
}

export interface DialogProps {
  open: boolean
  onOpenChange?(open: boolean): void
  /** A locked dialog has no way out but its own buttons. */
  locked?: boolean
  /** Without the close control in its corner; Escape still closes it. */
  closable?: boolean
  /** Whether the content holds a description: without one the dialog must not claim to have it. */
  described?: boolean
  className?: string
  children: ReactNode
}

export function Dialog({
  open,
  onOpenChange,
  locked = false,
  closable = !locked,
  described = false,
  className,
  children,
}: DialogProps) {
  const stayOnEscape = (event: Event) => (locked ? event.preventDefault() : stayWhileRenaming(event))
  const stayOpen = (event: Event) => {
    const onToast = event.target instanceof Element && event.target.closest('[data-sonner-toaster]')
    if (locked || onToast) event.preventDefault()
  }
  return (
    <Primitive.Root open={open} onOpenChange={(next) => !locked && onOpenChange?.(next)}>
      <Primitive.Portal>
        <Primitive.Overlay className="fixed inset-0 z-50 animate-appear bg-shade" />
        <div className="pointer-events-none fixed inset-0 z-50 grid place-items-center p-4">
          <Primitive.Content
            {...(described ? {} : { 'aria-describedby': undefined })}
            onEscapeKeyDown={stayOnEscape}
            onCloseAutoFocus={focusHomeAfterDialog}
            onInteractOutside={stayOpen}
            className={classes(
              'pointer-events-auto relative flex max-h-[calc(100dvh-2rem)] w-full flex-col rounded-2xl border border-line bg-surface shadow-lift outline-none animate-rise',
              className,
            )}
          >
            {children}
            {closable && (
              <Primitive.Close
                aria-label={closeText}
                className={buttonClass(
                  { variant: 'ghost', size: 'icon-sm' },
                  'absolute top-3 right-3 text-soft',
                )}
              >
                <X size={16} aria-hidden />
              </Primitive.Close>
            )}
          </Primitive.Content>
        </div>
      </Primitive.Portal>
    </Primitive.Root>
  )
}

export const DialogTitle = Primitive.Title
export const DialogDescription = Primitive.Description
