import { memo, type ReactNode, useEffect, useState } from 'react'
import ReactMarkdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { ScrollArea } from '../../controls/scroll-area.tsx'
import { cardTexts } from '../texts.ts'
import { markdownBlocks } from './markdown-blocks.ts'

/** The window opens a web address in the system's browser. Any other address leads nowhere, and stays text. */
function WebLink({ href = '', children }: { href?: string; children: ReactNode }) {
  if (!/^https?:\/\//i.test(href)) return children
  return (
    <a href={href} title={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  )
}

const components: Components = {
  a: ({ href, children }) => <WebLink href={href}>{children}</WebLink>,
  // Loading a picture would send its address, which the model chose, to a stranger.
  img: ({ src, alt }) => <WebLink href={src}>{alt || src}</WebLink>,
  input: ({ checked }) => (
    <input
      type="checkbox"
      checked={checked}
      disabled
      aria-label={checked ? cardTexts.taskDone : cardTexts.taskOpen}
    />
  ),
  pre: ({ children }) => (
    <ScrollArea className="rounded-xl border border-line bg-surface">
      <pre>{children}</pre>
    </ScrollArea>
  ),
  table: ({ children }) => (
    <ScrollArea className="rounded-xl border border-line">
      <table>{children}</table>
    </ScrollArea>
  ),
}

const plugins = [remarkGfm]

const Block = memo(({ text }: { text: string }) => (
  <ReactMarkdown remarkPlugins={plugins} components={components}>
    {text}
  </ReactMarkdown>
))

const BLOCKS_PER_FRAME = 16

/** Blocks that arrive in a burst are let in over several frames, so that parsing them never holds up the keys. */
function useGradually(blocks: string[]): string[] {
  const [limit, setLimit] = useState(blocks.length)
  const behind = limit < blocks.length
  useEffect(() => {
    if (!behind) return
    const frame = requestAnimationFrame(() => setLimit(limit + BLOCKS_PER_FRAME))
    return () => cancelAnimationFrame(frame)
  }, [behind, limit])
  return blocks.slice(0, limit)
}

/** GitHub-flavoured Markdown from a model. HTML in it is shown as the text that it is. */
export function Markdown({ text }: { text: string }) {
  const blocks = useGradually(markdownBlocks(text))
  return (
    <div className="markdown">
      {blocks.map((block, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a text grows at its end, so a block keeps its place
        <Block key={place} text={block} />
      ))}
    </div>
  )
}
