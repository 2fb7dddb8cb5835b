/*
 * Makes a window title from an app's name.
 */
import { UNTITLED_APP_NAME } from '../../core/product.ts'

export function windowTitle(name: string | null | undefined): string {
  const title = (name || UNTITLED_APP_NAME)
    .replace(/[\u0000-\u001f\u007f]/g, ' ')
    .trim()
    .slice(0, 120)
  // A name of blanks passes the first fallback and is empty after trimming.
  return title || UNTITLED_APP_NAME
}
