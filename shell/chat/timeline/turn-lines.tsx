/*
 * Draws the line above a turn's work: a running clock while the turn goes on, and a label that
 * opens the fold once it is over.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { DisclosureToggle } from '../../controls/disclosure.tsx'
import { timelineTexts } from '../texts.ts'
import { formatDuration } from './duration.ts'

/** One height for the running and the finished turn, so that nothing moves when one becomes the other. */
function TurnLine({ children }: { children: ReactNode }) {
  return (
    <div className="flex border-b border-line pb-0.75 text-[13px] text-soft tabular-nums *:py-1">
      {children}
    </div>
  )
}

export function TurnFoldLabel(props: { label: string; open: boolean; empty: boolean; onToggle(): void }) {
  // An empty fold hides nothing, so its label is plain text and not a button.
  return <TurnLine>{props.empty ? <span>{props.label}</span> : <DisclosureToggle {...props} />}</TurnLine>
}

export function WorkingTimer({ since }: { since: string }) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    // Each tick measures from the start again, so late or skipped ticks add up to no error.
    const clock = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(clock)
  }, [])
  return (
    <TurnLine>
      <span role="timer">{timelineTexts.working(formatDuration(now - Date.parse(since)))}</span>
    </TurnLine>
  )
}
