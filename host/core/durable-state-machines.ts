/** For each kind of job that outlives a restart: which state may follow which. Every machine only moves forward. */
export const DURABLE_STATE_MACHINES = {
  membershipEpoch: {
    prepared: ['connect-committed', 'abandoned'],
    'connect-committed': ['local-activated'],
    'local-activated': ['awaiting-acks', 'completed'],
    'awaiting-acks': ['completed'],
    completed: [],
    abandoned: [],
  },
  bootstrap: {
    'pending-control': ['control-active', 'cancelled', 'failed'],
    'control-active': ['shape-pending', 'cancelled', 'failed'],
    'shape-pending': ['shape-active', 'cancelled', 'failed'],
    'shape-active': ['snapshot-pending', 'cancelled', 'failed'],
    'snapshot-pending': ['completed', 'cancelled', 'failed'],
    completed: [],
    cancelled: [],
    failed: [],
  },
  approvalTransfer: {
    prepared: ['connect-approved', 'abandoned'],
    'connect-approved': ['membership-queued'],
    'membership-queued': ['shape-queued'],
    'shape-queued': ['shape-activated'],
    'shape-activated': ['snapshot-queued'],
    'snapshot-queued': ['completed'],
    completed: [],
    abandoned: [],
  },
  generationTransition: {
    prepared: ['local-activated', 'rolled-back'],
    'local-activated': ['baseline-pinned', 'rolled-back'],
    'baseline-pinned': ['published', 'rolled-back'],
    published: ['waiting-for-peers'],
    'waiting-for-peers': ['complete'],
    complete: [],
    'rolled-back': [],
  },
} as const

export type DurableMachine = keyof typeof DURABLE_STATE_MACHINES
/**
 * For a union of machines, `keyof` leaves only the states they all share, so callers should pass
 * one specific machine.
 */
export type DurableState<M extends DurableMachine> = keyof (typeof DURABLE_STATE_MACHINES)[M] & string

export function isDurableState<M extends DurableMachine>(
  machine: M,
  state: unknown,
): state is DurableState<M> {
  // The order matters: `Object.hasOwn` would turn a number into a key, and it throws when the
  // machine's table is undefined. Inherited names such as `constructor` don't count as states.
  return (
    typeof state === 'string' &&
    Object.hasOwn(DURABLE_STATE_MACHINES, machine) &&
    Object.hasOwn(DURABLE_STATE_MACHINES[machine], state)
  )
}

/** The state to store. Staying is always allowed, so that a step can be repeated after a crash. */
export function advanceDurableState<M extends DurableMachine, To extends DurableState<M>>(
  machine: M,
  from: string,
  to: To,
): To {
  // Tested apart from the state, since `isDurableState` returns false for an unknown machine too
  // and the error would then blame the state.
  if (!Object.hasOwn(DURABLE_STATE_MACHINES, machine)) {
    throw new Error(`Unknown durable state machine: ${machine}`)
  }
  // Comes before the comparison with `to`, so an unknown stored state is refused even when it
  // would only be repeated.
  if (!isDurableState(machine, from)) throw new Error(`Unknown ${machine} state: ${from}`)
  // Widened because the literal lists would accept only their own members as an argument of
  // `includes`.
  const successors: Record<string, readonly string[]> = DURABLE_STATE_MACHINES[machine]
  // An end state has an empty list, so `completed` can only stay `completed`. In
  // `membershipEpoch`, `prepared` to `completed` is refused, while `local-activated` may go there
  // directly.
  if (to === from || successors[from]?.includes(to)) return to
  throw new Error(`Invalid ${machine} transition: ${from} -> ${to}`)
}
