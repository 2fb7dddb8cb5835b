/*
 * Compares what an app's slots ask for at two moments. A caller takes connectionSlotSnapshot
 * first, lets the declarations change, then passes that snapshot with the new requirements to
 * learn whether anything differs or which slots now need the person. Labels, reasons and states
 * stay out of the comparison.
 */
import { isDeepStrictEqual } from 'node:util'
import type {
  ConnectionActivationRequirement,
  ConnectionRequirement,
} from '../../core/records/connection-records.ts'
import { includesAll, sortedTexts } from '../text-sets.ts'

/** What a slot asks for, whatever its state. */
export type SlotView = Pick<
  ConnectionActivationRequirement,
  'slot' | 'provider' | 'operations' | 'reviewDigest'
>

const bySlot = (a: SlotView, b: SlotView) => a.slot.localeCompare(b.slot)

/**
 * Operations are sorted and a missing digest becomes null, so a mere reordering in the declaration
 * does not count as a change.
 */
function slotAuthorityView({ slot, provider, operations, reviewDigest }: ConnectionRequirement): SlotView {
  return { slot, provider, operations: sortedTexts(operations), reviewDigest: reviewDigest ?? null }
}

export function connectionSlotSnapshot(requirements: ConnectionRequirement[]): SlotView[] {
  return requirements.map(slotAuthorityView).sort(bySlot)
}

export function connectionBindingsChanged(before: SlotView[], after: ConnectionRequirement[]): boolean {
  return !isDeepStrictEqual(before, connectionSlotSnapshot(after))
}

/** The slots that ask for more than they did before, and that need the person for it. */
export function connectionActivationRequirements(
  before: SlotView[],
  after: ConnectionRequirement[],
): ConnectionActivationRequirement[] {
  return after
    .flatMap((requirement) => {
      const { label, reason, state } = requirement
      const view = slotAuthorityView(requirement)
      const askedBefore = before.some((earlier) => covers(earlier, view))
      return state === 'connected' || askedBefore ? [] : [{ ...view, label, reason, state }]
    })
    .sort(bySlot)
}

/**
 * Asking for less is covered: after list and get, a slot that wants get alone passes, while the
 * reverse does not.
 */
function covers(earlier: SlotView, current: SlotView): boolean {
  return (
    earlier.slot === current.slot &&
    earlier.provider === current.provider &&
    earlier.reviewDigest === current.reviewDigest &&
    includesAll(earlier.operations, current.operations)
  )
}
