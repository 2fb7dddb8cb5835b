/*
 * Picks a card by the kind of a message and draws it. Requests and answers go through the shared
 * row and bubble, while errors, hints and activities have framed cards of their own. An error or a
 * hint that names a failed request offers to retry it through the chat store. Whether details are
 * unfolded is state of the card, not of the message, so it is lost when the card unmounts.
 */
import { CircleAlert, RotateCcw, Sparkles } from 'lucide-react'
import { memo, useState } from 'react'
import { ReportIssueButton } from '../../bug-report/report-issue-button.tsx'
import { Button } from '../../controls/button.tsx'
import { classes } from '../../controls/classes.ts'
import { DetailText, DisclosureToggle } from '../../controls/disclosure.tsx'
import { useShellUiStore } from '../../ui-state/shell-ui-store.ts'
import type { ChatMessage } from '../chat-message.ts'
import { useChatStore } from '../chat-store.ts'
import { Markdown } from '../markdown/markdown.tsx'
import { cardTexts, chatTexts, emptyTexts } from '../texts.ts'
import { ElementChip } from './element-chip.tsx'
import { cardClass, MessageBubble, MessageRow } from './message-layout.tsx'

type Props = { message: ChatMessage }

/**
 * Text and pictures are both optional: a request of pictures alone has empty text and gets no
 * empty paragraph, and one without images falls back to an empty list.
 */
function Request({ message: { pickedElement, text, images = [] } }: Props) {
  return (
    <MessageRow from="user">
      <MessageBubble from="user">
        {pickedElement && <ElementChip element={pickedElement} />}
        {text && <p className="wrap-anywhere whitespace-pre-wrap">{text}</p>}
        {images.length > 0 && (
          <div className="flex flex-wrap gap-1.5 py-1">
            {images.map(({ dataUrl, name }, place) => (
              <img
                // biome-ignore lint/suspicious/noArrayIndexKey: the pictures of a sent message never change
                key={place}
                src={dataUrl}
                alt={name || cardTexts.attachment}
                decoding="async"
                className="size-16 rounded-lg border border-line object-cover"
              />
            ))}
          </div>
        )}
      </MessageBubble>
    </MessageRow>
  )
}

function Answer({ message }: Props) {
  return (
    <MessageRow from="assistant">
      <MessageBubble from="assistant">
        <Markdown text={message.text} />
      </MessageBubble>
    </MessageRow>
  )
}

/**
 * Takes the id of the person's message, not its text. The store is read at the click, so the
 * button doesn't subscribe to it.
 */
function RetryButton({ request }: { request: string }) {
  return (
    <Button variant="outline" size="sm" onClick={() => useChatStore.getState().retry(request)}>
      <RotateCcw size={14} aria-hidden className="@max-xs:hidden" />
      {cardTexts.retry}
    </Button>
  )
}

function Hint({ message: { text, failedRequest } }: Props) {
  return (
    <div
      className={classes(cardClass, 'flex flex-wrap items-center gap-3 border-line text-[13px] text-soft')}
    >
      <p className="min-w-0 flex-1 whitespace-pre-wrap select-text">{text}</p>
      {failedRequest && <RetryButton request={failedRequest} />}
    </div>
  )
}

/**
 * The actions depend on the error: the provider settings come with the refusal NO_MODEL_PROVIDER,
 * the retry with a failedRequest, while the report is there for any error. The report joins text
 * and detail with a line break, so it carries the detail even while that is folded on the card.
 */
export function ErrorMessageCard({ message: { text, detail, failedRequest, refusal } }: Props) {
  const [open, setOpen] = useState(false)
  return (
    <div className={classes(cardClass, 'flex flex-col gap-3 border-danger/50 bg-surface')}>
      <p className="flex cursor-text gap-2.5 select-text">
        <CircleAlert size={16} aria-hidden className="mt-0.5 shrink-0 text-danger" />
        {text}
      </p>
      <div className="flex flex-wrap items-center gap-2">
        {refusal === 'NO_MODEL_PROVIDER' && (
          <Button size="sm" onClick={() => useShellUiStore.getState().openSettings('model-providers')}>
            {emptyTexts.openProviders}
          </Button>
        )}
        {failedRequest && <RetryButton request={failedRequest} />}
        <ReportIssueButton issue={detail ? `${text}\n${detail}` : text} />
        {detail && (
          <DisclosureToggle label={cardTexts.showDetails} open={open} onToggle={() => setOpen(!open)} />
        )}
      </div>
      {open && detail && <DetailText text={detail} className="max-h-40" />}
    </div>
  )
}

/**
 * An absent or empty activityTitle falls back to the general one. Without a detail there is
 * neither a toggle nor anything to unfold.
 */
export function ActivityMessageCard({ message: { activityTitle, text, detail } }: Props) {
  const [open, setOpen] = useState(false)
  return (
    <div className={classes(cardClass, 'flex gap-2.5 border-line bg-surface not-first:mt-4')}>
      <Sparkles size={16} aria-hidden className="mt-0.5 shrink-0 text-soft" />
      <div className="flex min-w-0 flex-1 flex-col items-start gap-0.5">
        <p className="font-medium">{activityTitle || chatTexts.activityTitle}</p>
        <p className="text-soft select-text">{text}</p>
        {detail && (
          <DisclosureToggle label={cardTexts.viewInstructions} open={open} onToggle={() => setOpen(!open)} />
        )}
        {open && detail && <DetailText text={detail} className="max-h-56 w-full" />}
      </div>
    </div>
  )
}

/**
 * A kind without an entry here is drawn as an answer. The type holds every card to the one prop
 * that Answer takes.
 */
const cards: Partial<Record<ChatMessage['kind'], typeof Answer>> = {
  user: Request,
  activity: ActivityMessageCard,
  error: ErrorMessageCard,
  hint: Hint,
}

/**
 * The memo compares the message by identity, so a change shows only if the message is replaced by
 * a new object, as withPatch does. One altered in place would go on looking as before.
 */
export const ChatMessageView = memo(({ message }: Props) => {
  // Card is mounted as a component, so a message whose kind changes to that of another card starts
  // there with its details folded.
  const Card = cards[message.kind] ?? Answer
  return <Card message={message} />
})
