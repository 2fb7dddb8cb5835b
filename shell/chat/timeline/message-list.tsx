/*
 * Draws the conversation, or an invitation while there is nothing but hints. Store changes are
 * gathered per frame and handed to the timeline, which draws the messages from a turn start
 * onwards as items. A follower attached to the scroll area keeps the end in view and reports when
 * the reader has moved away. Scrolling up moves the start further back, one page at a time.
 */
import { ArrowDown } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useWorkspaceStore } from '../../apps/workspace-store.ts'
import { ConnectionApprovalCard } from '../../connections/approval-card.tsx'
import { IconButton } from '../../controls/icon-button.tsx'
import { ScrollArea } from '../../controls/scroll-area.tsx'
import { startUpSettled } from '../../ui-state/start-up-gate.ts'
import { EmptyChatState } from '../cards/empty-chat.tsx'
import { ChatMessageView } from '../cards/message-view.tsx'
import { type ChatMessage, opensTurn } from '../chat-message.ts'
import { useChatStore } from '../chat-store.ts'
import { timelineTexts } from '../texts.ts'
import { ThinkingRow, ToolActivityGroup } from '../tools/tool-lines.tsx'
import { buildChatTimeline, type TimelineItem, turnStartAt } from './chat-timeline.ts'
import { type EndFollower, followEnd } from './follow-end.ts'
import { TurnFoldLabel, WorkingTimer } from './turn-lines.tsx'

/** A long conversation is drawn from its end, about this many messages at a time, as the person goes up. */
const PAGE = 40
const READ_AHEAD_PIXELS = 1200

/** However fast events come, the list is drawn at most once for each frame of the screen. */
function useChatByFrame() {
  // The function is passed uncalled, so React reads the store only for the first render.
  const [chat, setChat] = useState(useChatStore.getState)
  useEffect(() => {
    let frame = 0
    const draw = () => {
      frame = 0
      setChat(useChatStore.getState())
    }
    const stop = useChatStore.subscribe(() => {
      // A frame that is already requested has a number other than zero, so further changes until
      // then request nothing.
      frame ||= requestAnimationFrame(draw)
    })
    // Catches a change that came between the first render and the subscription.
    draw()
    return () => {
      // Unsubscribing comes first, so that no new frame can be requested after the pending one is
      // cancelled.
      stop()
      cancelAnimationFrame(frame)
    }
  }, [])
  return chat
}

function Item({ item, onToggle }: { item: TimelineItem; onToggle(turn: string): void }) {
  switch (item.type) {
    case 'message':
      // The approval itself decides, whatever the kind of the message.
      return item.message.approval ? (
        <ConnectionApprovalCard approval={item.message.approval} />
      ) : (
        <ChatMessageView message={item.message} />
      )
    case 'tools':
      return <ToolActivityGroup tools={item.tools} live={item.live} />
    case 'fold':
      return (
        <TurnFoldLabel
          label={item.label}
          open={item.open}
          empty={item.empty}
          onToggle={() => onToggle(item.turn)}
        />
      )
    case 'working':
      return <WorkingTimer since={item.since} />
    case 'thinking':
      return <ThinkingRow />
  }
}

function Timeline({ messages, running }: { messages: ChatMessage[]; running: boolean }) {
  const list = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const follower = useRef<EndFollower>(null)
  const [away, setAway] = useState(false)
  const [openTurns, setOpenTurns] = useState<ReadonlySet<string>>(new Set())
  // Set once, so new messages lengthen what is drawn and nothing drops off at the top. For a chat
  // shorter than a page it is negative, which turnStartAt turns into 0.
  const [reach, setReach] = useState(messages.length - PAGE)
  // Going back to the start of a turn keeps its request and its work together. Of 100 messages the
  // reach is 60, and if a turn begins at 58, drawing starts there.
  const first = turnStartAt(messages, reach)

  // This effect has to stand before the next one, which already uses the follower. Both run before
  // the browser paints, so the list is first seen at its end.
  useLayoutEffect(() => {
    follower.current = followEnd(list.current!, content.current!, setAway)
    return follower.current.dispose
  }, [])

  const newestTurn = messages.findLast(opensTurn)?.id
  useLayoutEffect(() => {
    // A new turn brings the reader to the end even if they had scrolled up, because toEnd also
    // resumes the following.
    if (newestTurn) follower.current!.toEnd()
  }, [newestTurn])

  function drawEarlier() {
    const scroller = list.current!
    if (first === 0 || scroller.scrollTop > READ_AHEAD_PIXELS) return
    // The browser holds the view in place when content is added above it, except at the very top.
    scroller.scrollTop ||= 1
    // Counts from the turn start that is drawn now, so each step goes back at least a full page
    // until 0 is reached.
    setReach(first - PAGE)
  }
  // Runs after each render and not only on scrolling, because a page too short to scroll would
  // never send a scroll event. It ends once enough lies above the view or the first message is
  // drawn.
  useEffect(drawEarlier)

  // Adds the turn if it is missing and removes it if it is there. The result is a new set, which
  // React needs to notice the change.
  const toggle = (turn: string) => setOpenTurns((open) => open.symmetricDifference(new Set([turn])))
  return (
    <div className="@container relative min-h-0 flex-1">
      <ScrollArea
        ref={list}
        role="log"
        aria-label={timelineTexts.messages}
        aria-busy={running}
        onScroll={drawEarlier}
        className="relative size-full overflow-x-hidden [scrollbar-gutter:stable]"
      >
        <div ref={content} className="mx-auto flex max-w-3xl flex-col gap-3 pt-4 pr-1.5 pb-6 pl-4">
          {buildChatTimeline(messages.slice(first), running, openTurns).map((item) => (
            <Item key={item.key} item={item} onToggle={toggle} />
          ))}
        </div>
      </ScrollArea>
      <div className="pointer-events-none absolute inset-x-0 bottom-0 h-4 bg-linear-to-t from-canvas" />
      {away && (
        <IconButton
          variant="outline"
          label={timelineTexts.toEnd}
          onClick={() => follower.current!.toEnd()}
          className="absolute bottom-3 left-1/2 -translate-x-1/2 animate-appear rounded-full! shadow-lift"
        >
          <ArrowDown size={16} aria-hidden />
        </IconButton>
      )}
    </div>
  )
}

/** Until the start-up has settled, neither the models nor the conversation are known: any words would be a guess. */
function Invitation({ hints }: { hints: ChatMessage[] }) {
  const [known, setKnown] = useState(false)
  useEffect(() => void startUpSettled.then(() => setKnown(true)), [])
  // Undefined when no workspace has the active id.
  const sourceState = useWorkspaceStore(
    ({ workspaces, activeId }) => workspaces.find((app) => app.localWorkspaceId === activeId)?.sourceState,
  )
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
      <div role="status" className="mx-auto flex w-full max-w-3xl flex-col gap-3 pl-2 not-empty:py-4">
        {hints.map((hint) => (
          <ChatMessageView key={hint.id} message={hint} />
        ))}
      </div>
      {known && <EmptyChatState sourceState={sourceState} />}
    </div>
  )
}

export function ChatMessageList() {
  const { conversationId, messages, running } = useChatByFrame()
  // The hint that models are available must not push out the suggestions that it leads to.
  if (messages.every(({ kind }) => kind === 'hint')) return <Invitation hints={messages} />
  // The key gives another conversation a fresh timeline, so the open folds, the reach and the
  // scroll follower do not carry over.
  return <Timeline key={conversationId} messages={messages} running={running} />
}
