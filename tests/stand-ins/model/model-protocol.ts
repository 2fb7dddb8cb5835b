/** One text, or its pieces. A generator that waits between pieces holds the answer open. */
export type Pieces = string | Iterable<string> | AsyncIterable<string>

export type ReplyPart =
  | { text: Pieces }
  | { thinking: Pieces }
  /** One of Quorlin's tools, by its plain name. */
  | { tool: string; args: unknown }
  /** A tool by the engine's own name. To Codex, a text as `input` goes as a free-form call. */
  | { nativeTool: string; input: unknown }
  | { search: string }

export interface Picture {
  mimeType: string
  data: string
}

export interface Content {
  text: string
  images: Picture[]
}

/** What a request says, in the same form for both providers. */
export interface Transcript {
  model: string
  system: string
  /** Quorlin's tools by their plain names, the search as `web_search`, all others by the engine's names. */
  tools: string[]
  /** The user messages of the whole thread, with whatever the engine has added to them. */
  prompts: Content[]
  /** The tool results of the whole thread. */
  results: Content[]
}

export type StreamEvent = { type: string } & Record<string, unknown>

export interface ModelProtocol {
  provider: 'openai' | 'anthropic'
  /** Whether the engine runs a search as a tool of its own and asks again afterwards. */
  searchEndsReply: boolean
  read(body: unknown): Transcript
  /** The reply to a request that the engine makes for itself; null for a request of the conversation. */
  sideReply(body: unknown): ReplyPart[] | null
  events(parts: ReplyPart[], model: string): AsyncIterable<StreamEvent>
  failure(message: string, details?: object): unknown
}

export const piecesOf = (pieces: Pieces) => (typeof pieces === 'string' ? [pieces] : pieces)
