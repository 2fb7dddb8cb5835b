/*
 * Draws tool calls in the chat as lines with an icon and a sentence, alone or gathered in a group.
 * The activity texts supply the wording, which is in the present tense and shimmers while live,
 * and in the past tense afterwards. A line opens to show its children: the details of a single
 * call, or one row for each call of a group. The rows are memoized, so unchanged calls are not
 * drawn again.
 */
import {
  AppWindow,
  BookOpenText,
  Brain,
  Folder,
  Globe,
  History,
  type LucideIcon,
  PencilLine,
  Plug,
  Search,
  SquareTerminal,
  Wrench,
} from 'lucide-react'
import { memo, type ReactNode, useState } from 'react'
import { classes } from '../../controls/classes.ts'
import { Chevron, DetailText } from '../../controls/disclosure.tsx'
import type { ChatMessage } from '../chat-message.ts'
import { timelineTexts } from '../texts.ts'
import { ShimmerText } from './shimmer-text.tsx'
import { type ActivityIcon, activityOf, toolDetails, toolGroupSummary } from './tool-activity.ts'

const icons: Record<ActivityIcon, LucideIcon> = {
  read: BookOpenText,
  search: Search,
  edit: PencilLine,
  command: SquareTerminal,
  web: Globe,
  connection: Plug,
  app: AppWindow,
  checkpoint: History,
  folder: Folder,
  other: Wrench,
}

const lineClass = 'flex min-h-7 max-w-full items-start gap-2 py-1 text-left text-[13px] text-soft'

/**
 * Everything a line shows while closed. The caller has already chosen the tense of the text; live
 * only decides whether it shimmers.
 */
interface Wording {
  icon: LucideIcon
  text: string
  live: boolean
  failed?: boolean
}

function Words({ icon: Icon, text, live, failed }: Wording) {
  return (
    <>
      <Icon size={15} aria-hidden className={classes('mt-0.75 shrink-0', failed && 'text-danger')} />
      {live ? <ShimmerText text={text} duration={1.6} /> : <span className="wrap-anywhere">{text}</span>}
    </>
  )
}

/** A line that opens to show its children, if it has any. */
function Line({ children, ...wording }: Wording & { children: ReactNode }) {
  const [open, setOpen] = useState(false)
  return (
    <div className="animate-enter">
      <button
        type="button"
        disabled={!children}
        aria-expanded={children ? open : undefined}
        onClick={() => setOpen(!open)}
        className={classes(lineClass, 'rounded-md enabled:hover:text-ink')}
      >
        <Words {...wording} />
        {children && <Chevron open={open} className="mt-0.75 -ml-0.5" />}
      </button>
      {open && <div className="ml-1.75 border-l border-line pl-3.75">{children}</div>}
    </div>
  )
}

/**
 * A failed call keeps its ordinary sentence; only the icon turns to the danger colour, and the
 * reason appears in the opened details.
 */
function callWording(tool: ChatMessage, live: boolean): Wording {
  const { icon, running, done } = activityOf(tool)
  return { icon: icons[icon], text: live ? running : done, live, failed: tool.ok === false }
}

/**
 * Empty details pass through as falsy children, which leaves the line without a chevron and its
 * button disabled. It is called as a function, not rendered as a component, so callers return the
 * Line itself.
 */
function callLine(tool: ChatMessage, live: boolean) {
  const details = toolDetails(tool)
  return (
    <Line {...callWording(tool, live)}>
      {details && <DetailText text={details} className="my-1 max-h-64" />}
    </Line>
  )
}

/**
 * Inside a live group, calls that have ended already read in the past tense, because live holds
 * only for pending ones.
 */
export const ToolActivityRow = memo(({ tool, live }: { tool: ChatMessage; live: boolean }) =>
  callLine(tool, live && tool.pending === true),
)

function groupWording(tools: ChatMessage[], live: boolean): Wording {
  if (live) {
    // While working, the group shows the latest call still pending, or the last call when none is,
    // so the line keeps moving between calls.
    const current = activityOf(tools.findLast((tool) => tool.pending) ?? tools.at(-1)!)
    return { icon: icons[current.icon], text: current.running, live }
  }
  // One shared icon is kept; a second distinct one, as with a read and a web search, makes the
  // group use the general icon.
  const [icon = 'other', another] = new Set(tools.map((tool) => activityOf(tool).icon))
  return { icon: icons[another ? 'other' : icon], text: toolGroupSummary(tools), live }
}

export const ToolActivityGroup = memo(
  // Both branches give one `Line`, which therefore stays as it is when the work ends or another call joins.
  ({ tools, live }: { tools: ChatMessage[]; live: boolean }) =>
    tools.length === 1 ? (
      callLine(tools[0]!, live)
    ) : (
      <Line {...groupWording(tools, live)}>
        {tools.map((tool) => (
          <ToolActivityRow key={tool.id} tool={tool} live={live} />
        ))}
      </Line>
    ),
  // The timeline makes a new list each time; what counts is whether a call in it has changed.
  (old, next) =>
    old.live === next.live &&
    old.tools.length === next.tools.length &&
    old.tools.every((tool, index) => tool === next.tools[index]),
)

/**
 * Uses the same words and line style as a tool call, but is never a button, as there is nothing to
 * open.
 */
export function ThinkingRow() {
  return (
    <p className={classes(lineClass, 'animate-enter')}>
      <Words icon={Brain} text={timelineTexts.thinking} live />
    </p>
  )
}
