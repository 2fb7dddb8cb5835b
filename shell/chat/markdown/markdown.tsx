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

/**
 * Where the drawn blocks begin and end. Many that come at once are let in over several frames, so that parsing
 * them never holds up the keys. A stored answer begins with its end, which is what an opened chat shows.
 */
function useGradually(count: number): [from: number, to: number] {
  const [[from, to], setDrawn] = useState([Math.max(0, count - BLOCKS_PER_FRAME), count])
  const behind = from > 0 || to < count
  useEffect(() => {
    if (!behind) return
    const frame = requestAnimationFrame(() =>
      setDrawn([Math.max(0, from - BLOCKS_PER_FRAME), to + BLOCKS_PER_FRAME]),
    )
    return () => cancelAnimationFrame(frame)
  }, [behind, from, to])
  return [from, to]
}

/** GitHub-flavoured Markdown from a model. HTML in it is shown as the text that it is. */
export function Markdown({ text }: { text: string }) {
  const blocks = markdownBlocks(text)
  const [from, to] = useGradually(blocks.length)
  return (
    <div className="markdown">
      {blocks.slice(from, to).map((block, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a text grows at its end, so a block keeps its place
        <Block key={from + place} text={block} />
      ))}
    </div>
  )
}
