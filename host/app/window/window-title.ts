const UNTITLED = 'Untitled app'

export function windowTitle(name: string | null | undefined): string {
  const title = (name || UNTITLED)
    .replace(/[\u0000-\u001f\u007f]/g, ' ')
    .trim()
    .slice(0, 120)
  return title || UNTITLED
}
