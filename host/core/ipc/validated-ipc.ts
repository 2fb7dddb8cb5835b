import { CodedError, errorMessage, userMessageOf } from '../coded-error.ts'
import { isRecord } from '../loose-values.ts'
import { firstLineRedacted } from '../redaction.ts'
import { formatIssue } from '../schema-checks.ts'
import { type Channel, type ChannelArgument, type ChannelResults, ipcArgumentSchemas } from './channels.ts'
import { type IpcResult, toIpcFailure } from './ipc-result.ts'

/** The frame that a call came from. Only the main frame of the shell page gets as far as a handler. */
export interface IpcEvent {
  readonly frameUrl: string
  /** Aborts when the page that called is gone, for what nobody else could end. The next page's calls have their own. */
  readonly pageGone: AbortSignal
}

/** The unchecked road from the page: one handler for each channel. */
export interface MainIpc {
  handle(channel: string, handler: (event: IpcEvent, argument: unknown) => Promise<IpcResult>): void
}

export type Answer<C extends Channel> =
  // biome-ignore lint/suspicious/noConfusingVoidType: a handler of a channel without a result may return nothing
  ChannelResults[C] | (undefined extends ChannelResults[C] ? void : never)

export type IpcHandler<C extends Channel> = (
  event: IpcEvent,
  argument: ChannelArgument<C>,
) => Answer<C> | Promise<Answer<C>>

export interface ValidatedIpc {
  handle<C extends Channel>(channel: C, handler: IpcHandler<C>): void
}

export interface IpcFailureRecord {
  channel: string
  code: string
  message: string
}

export interface ValidatedIpcOptions {
  /** True while the channels must pause. */
  blocked?: () => boolean
  /** Told of every failure that has no message of its own for the person. */
  record?: (failure: IpcFailureRecord) => void
}

function readArgument<C extends Channel>(channel: C, argument: unknown): ChannelArgument<C> {
  const present = isRecord(argument)
    ? Object.fromEntries(Object.entries(argument).filter(([, member]) => member !== undefined))
    : argument
  const result = ipcArgumentSchemas[channel].safeParse(present)
  if (result.success) return result.data as ChannelArgument<C>
  throw new CodedError('INVALID_REQUEST', formatIssue(result.error.issues[0]!, 'request'))
}

export function createValidatedIpc(
  ipc: MainIpc,
  { blocked = () => false, record = () => {} }: ValidatedIpcOptions = {},
): ValidatedIpc {
  return {
    handle(channel, handler) {
      ipc.handle(channel, async (event, argument) => {
        if (blocked()) {
          return toIpcFailure(
            new CodedError('PAUSED', 'Workspace channels are paused for a restart', {
              userMessage: 'Quorlin is restarting. Try again in a moment.',
            }),
          )
        }
        try {
          return { ok: true, value: await handler(event, readArgument(channel, argument)) }
        } catch (error) {
          const failure = toIpcFailure(error)
          if (userMessageOf(error) === null) {
            record({ channel, code: failure.code, message: firstLineRedacted(errorMessage(error)) })
          }
          return failure
        }
      })
    },
  }
}
