/*
 * Stacks the header, the message list and the composer in one labelled column, and hands none of
 * them props.
 */
import { ChatHeader } from './chat-header.tsx'
import { Composer } from './composer/composer.tsx'
import { chatTexts } from './texts.ts'
import { ChatMessageList } from './timeline/message-list.tsx'

export function ChatPane() {
  return (
    <section aria-label={chatTexts.label} className="flex size-full flex-col">
      <ChatHeader />
      <ChatMessageList />
      <Composer />
    </section>
  )
}
