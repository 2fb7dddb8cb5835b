/*
 * Checks that cutting Markdown into blocks doesn't change how it is drawn, by rendering each text
 * whole and in parts for every prefix that a stream could stop at.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import ReactMarkdown from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { richAnswer } from '../testing/sample-messages.ts'
import { markdownBlocks } from './markdown-blocks.ts'

/**
 * The whole text has line breaks between its top-level elements, which separately rendered blocks
 * lack when joined, so they are taken out on both sides.
 */
const html = (text: string) =>
  renderToStaticMarkup(createElement(ReactMarkdown, { remarkPlugins: [remarkGfm] }, text)).replaceAll(
    '>\n<',
    '><',
  )

test('the blocks of an answer read as the whole does, wherever the stream has got to', () => {
  const texts = [
    richAnswer,
    '````md\n```\n\ninner\n```\n\nstill code\n````\n\nafter',
    '~~~\na\n\n```\n\nb\n~~~\n\nafter',
    '```\na\n    ```\n\nb\n- ```\n\nc\n```\n\nafter',
    'Steps:\n1. one\n\n2. two\n\n   more\n\n3. ```\n   a\n\n   b\n   ```\n\nafter\n\n- new',
    '```inline``` code\n\n```\na\n\nb\n```',
    'See [this][1] and that[^n].\n\n[1]: https://a.example\n\n[^n]: A note',
    'One\r\n\r\n```\r\na\r\n\r\nb\r\n```\r\n\r\nTwo',
  ]
  for (const text of texts) {
    // Half a list marker may still become a paragraph, so the stream is looked at word by word.
    for (const { index } of text.matchAll(/\s|$/g)) {
      const soFar = text.slice(0, index)
      assert.equal(markdownBlocks(soFar).map(html).join(''), html(soFar), soFar)
    }
  }
  // Returning the text as a single block would pass every comparison above, so this makes sure
  // that it really is cut.
  assert.equal(markdownBlocks(richAnswer).length, 6)
})
