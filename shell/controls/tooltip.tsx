/*
 * Shows a short text beside a control on hover or keyboard focus, built on the Radix tooltip.
 */
import { Tooltip as Primitive } from 'radix-ui'
import type { FocusEvent, ReactElement } from 'react'

export const TooltipProvider = Primitive.Provider

/** Focus that comes back after a click elsewhere is no question about the button. */
function onlyForKeys(event: FocusEvent) {
  // Radix skips its own focus handling once the event is prevented, so the tooltip stays shut
  // unless the browser marks the focus as visible.
  if (!event.target.matches(':focus-visible')) event.preventDefault()
}

/**
 * `asChild` puts the trigger's handlers on the child itself, so it must be a single element that
 * passes its props and ref on.
 */
export function Tooltip({ text, children }: { text: string; children: ReactElement }) {
  return (
    <Primitive.Root>
      <Primitive.Trigger asChild onFocus={onlyForKeys}>
        {children}
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          sideOffset={6}
          collisionPadding={8}
          className="z-60 animate-appear rounded-md bg-ink px-2 py-1 text-xs text-reverse"
        >
          {text}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
