const FENCE = /^(\s*(?:(?:[-+*]|\d+[.)])\s+)?)(`{3,}(?=[^`]*$)|~{3,})/
const LIST_ITEM = /^ {0,3}(?:[-+*]|\d{1,9}[.)])(?:\s|$)/
const DEFINITION = /^ {0,3}\[[^\]]+\]:/

interface Fence {
  marks: string
  column: number
}

function fenceOpenedBy(line: string): Fence | null {
  const [, before = '', marks] = FENCE.exec(line) ?? []
  return marks ? { marks, column: before.length } : null
}

function closes({ marks, column }: Fence, line: string): boolean {
  const [, indent = '', found] = /^(\s*)(`+|~+)\s*$/.exec(line) ?? []
  return found?.startsWith(marks) === true && indent.length < column + 4
}

/**
 * Cuts Markdown where the parts read the same apart as together: at an empty line outside code and lists.
 * While an answer streams, only its last part changes and has to be parsed again.
 */
export function markdownBlocks(text: string): string[] {
  const blocks: string[] = []
  let start = 0
  let position = 0
  let fence: Fence | null = null
  let afterEmptyLine = false
  let inList = false

  for (const line of text.split('\n')) {
    if (fence !== null) {
      if (closes(fence, line)) fence = null
    } else {
      // A link's or a footnote's definition holds for the whole text.
      if (DEFINITION.test(line)) return [text]
      const isItem = LIST_ITEM.test(line)
      if (afterEmptyLine && /^\S/.test(line) && !(inList && isItem)) {
        blocks.push(text.slice(start, position))
        start = position
        inList = false
      }
      inList ||= isItem
      fence = fenceOpenedBy(line)
    }
    afterEmptyLine = line.trim() === ''
    position += line.length + 1
  }
  return [...blocks, text.slice(start)]
}
