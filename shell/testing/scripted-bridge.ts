import type {
  ChannelResults,
  InvokeMethod,
  ShellApi,
  ShellEvents,
  SubscriptionMethod,
} from '../../host/core/ipc/channels.ts'

type Invokes = {
  [C in keyof ChannelResults as InvokeMethod<C>]: ChannelResults[C]
}
type Listens = {
  [E in keyof ShellEvents as SubscriptionMethod<E>]: ShellEvents[E]
}

/** How the host answers a call: plain data, so that a test can hand it into a browser. */
export type Answer<T> = { value: T } | { failure: { code: string; message: string } } | 'never' | 'rejects'

/** An answer, or what finds it; a promise makes it late. */
export type Answers = {
  [M in keyof Invokes]?:
    | Answer<Invokes[M]>
    | ((argument: Parameters<ShellApi[M]>[0]) => Answer<Invokes[M]> | Promise<Answer<Invokes[M]>>)
}

export interface Call {
  method: string
  argument: unknown
}

/**
 * Stands in for the host behind the page's object `quorlin`: logs every call, answers by script and sends
 * events. A method without an answer rejects, as a channel does that no service has registered.
 */
export function createScriptedBridge(answers: Answers) {
  const calls: Call[] = []
  const listeners = new Map<string, Set<(payload: unknown) => void>>()

  async function invoke(method: string, argument: unknown) {
    calls.push({ method, argument })
    const given = answers[method as keyof Answers] as
      | Answer<unknown>
      | ((argument: unknown) => Answer<unknown> | Promise<Answer<unknown>>)
      | undefined
    const answer = typeof given === 'function' ? await given(argument) : given
    if (answer === 'never') return new Promise(() => {})
    if (answer === undefined || answer === 'rejects') throw new Error(`No handler registered for '${method}'`)
    return 'value' in answer ? { ok: true, value: answer.value } : { ok: false, ...answer.failure }
  }

  function subscribe(method: string, listener: (payload: unknown) => void) {
    const heard = listeners.get(method) ?? new Set()
    listeners.set(method, heard.add(listener))
    return () => heard.delete(listener)
  }

  const api = new Proxy({} as ShellApi, {
    get: (_, method: string) =>
      /^on[A-Z]/.test(method)
        ? (listener: (payload: unknown) => void) => subscribe(method, listener)
        : (argument: unknown) => invoke(method, argument),
  })

  return {
    api,
    answers,
    calls,
    /** The arguments of one method's calls, in order. */
    callsOf: (method: keyof Invokes) =>
      calls.filter((call) => call.method === method).map((call) => call.argument),
    send<M extends keyof Listens>(method: M, payload: Listens[M]) {
      for (const listener of listeners.get(method) ?? []) listener(payload)
    },
    listenerCount: () => [...listeners.values()].reduce((sum, heard) => sum + heard.size, 0),
  }
}

export type ScriptedBridge = ReturnType<typeof createScriptedBridge>
