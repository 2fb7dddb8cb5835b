import { readFileSync } from 'node:fs'

const PAGE_SCRIPT = readFileSync(new URL('./page-script.js', import.meta.url), 'utf8')

type PageOperation =
  'visibleText' | 'scroll' | 'snapshot' | 'newElements' | 'pointForRef' | 'focusRef' | 'dispatchChange'

/** An expression that needs nothing from the page and evaluates to the result of one operation. */
export function pageOperation(method: PageOperation, args: unknown[] = []): string {
  return `(() => {\n${PAGE_SCRIPT}\nreturn QuorlinPreview[${JSON.stringify(method)}](...${JSON.stringify(args)})\n})()`
}

export const SNAPSHOT_SCRIPT = pageOperation('snapshot')
export const VISIBLE_TEXT_SCRIPT = pageOperation('visibleText')
