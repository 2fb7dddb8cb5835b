/*
 * Draws a turning circle that is hidden from screen readers, so the caller has to convey the
 * waiting itself.
 */
import { LoaderCircle } from 'lucide-react'

export function Spinner({ size = 18 }: { size?: number }) {
  return <LoaderCircle size={size} aria-hidden className="shrink-0 animate-spin" />
}
