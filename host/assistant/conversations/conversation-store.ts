import { mkdirSync, type Stats } from 'node:fs'
import { lstat, readdir, readFile, unlink } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { WorkerPool, workerEntry } from '../../core/async/worker-pool.ts'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { prettyJsonChunks } from '../../core/files/pretty-json-chunks.ts'
import type { ConversationInfo, ConversationMessage } from '../../core/records/assistant-records.ts'
import {
  type Conversation,
  conversationInfo,
  conversationName,
  conversationSchema,
  newConversation,
  now,
  parseConversation,
} from './conversation.ts'
import type { ConversationOperations } from './conversation-worker.ts'

const FILE_NAME = /^([0-9a-f-]{36})\.json$/
const conversationId = z.uuid()

/** A chat of a few months can take a second to parse. */
const LARGE_FILE_BYTES = 2 * 1024 * 1024
const WORKER = workerEntry('conversation-worker', import.meta.url)
const largeFiles = new WorkerPool<ConversationOperations>(WORKER, { size: 1, idleMs: 60_000 })

async function isLarge(path: string): Promise<boolean> {
  const status = await lstat(path)
  if (!status.isFile() || status.nlink > 1) {
    throw new CodedError('INVALID_FILE', 'Conversation must be a regular file')
  }
  return status.size > LARGE_FILE_BYTES
}

const stampOf = ({ ino, size, ctimeMs }: Stats) => `${ino}:${size}:${ctimeMs}`

/** One JSON file for each conversation. Files are written in the background, one at a time. */
export class ConversationStore {
  readonly #directory: string
  readonly #onDamaged: (id: string, error: unknown) => void
  readonly #writes = new SerialQueue()
  /** Writes that have not begun. A further save of the same conversation joins them. */
  readonly #waiting = new WeakMap<Conversation, Promise<void>>()
  /** What the list shows for a file with this stamp; null for a damaged one. */
  readonly #listed = new Map<string, { stamp: string; info: ConversationInfo | null }>()

  constructor(directory: string, onDamaged: (id: string, error: unknown) => void) {
    mkdirSync(directory, { recursive: true, mode: 0o700 })
    this.#directory = directory
    this.#onDamaged = onDamaged
  }

  async create(name?: string): Promise<Conversation> {
    const conversation = newConversation(name)
    await this.save(conversation)
    return conversation
  }

  async read(id: string): Promise<Conversation> {
    const path = this.#path(id)
    return (await isLarge(path))
      ? largeFiles.run('readConversation', path)
      : parseConversation(await readFile(path, 'utf8'), path)
  }

  /** Resolves when the conversation is on disk as it is now, or newer. */
  save(conversation: Conversation): Promise<void> {
    conversation.updatedAt = now()
    return this.#waiting.getOrInsertComputed(conversation, () =>
      this.#writes.run(() => {
        this.#waiting.delete(conversation)
        // Parsing makes a copy, so the run may go on changing the conversation during the write.
        return this.#write(conversationSchema.parse(conversation))
      }),
    )
  }

  append(conversation: Conversation, message: ConversationMessage): Promise<void> {
    conversation.messages.push(message)
    return this.save(conversation)
  }

  /** Resolves when every save so far has ended. */
  settled(): Promise<void> {
    return this.#writes.settled()
  }

  /** Newest first. Reads only the files that changed, and leaves out the damaged ones. */
  async list(): Promise<ConversationInfo[]> {
    await this.settled()
    const ids = (await readdir(this.#directory)).flatMap((name) => FILE_NAME.exec(name)?.[1] ?? [])
    const stamps = await Promise.all(ids.map((id) => this.#stamp(id)))
    const infos: ConversationInfo[] = []
    // One by one: together the files may not fit in memory.
    for (const [index, id] of ids.entries()) {
      const stamp = stamps[index]
      const info = stamp && (await this.#info(id, stamp))
      if (info) infos.push(info)
    }
    return infos.sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
  }

  async rename(conversation: Conversation, name: string): Promise<ConversationInfo> {
    conversation.name = conversationName(name)
    await this.save(conversation)
    return conversationInfo(conversation)
  }

  remove(id: string): Promise<void> {
    return this.#writes.run(async () => {
      await this.read(id)
      await unlink(this.#path(id))
      this.#listed.delete(id)
    })
  }

  #path(id: string): string {
    return join(this.#directory, `${conversationId.parse(id)}.json`)
  }

  async #write(conversation: Conversation): Promise<void> {
    const path = this.#path(conversation.id)
    await writeFileAtomic(path, prettyJsonChunks(conversation))
    this.#remember(conversation.id, stampOf(await lstat(path)), conversationInfo(conversation))
  }

  async #stamp(id: string): Promise<string | null> {
    try {
      return stampOf(await lstat(join(this.#directory, `${id}.json`)))
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return null
      throw error
    }
  }

  async #info(id: string, stamp: string): Promise<ConversationInfo | null> {
    const known = this.#listed.get(id)
    if (known?.stamp === stamp) return known.info
    let info: ConversationInfo | null = null
    try {
      info = await this.#readInfo(id)
    } catch (error) {
      if (!hasErrorCode(error, 'ENOENT')) this.#onDamaged(id, error)
    }
    this.#remember(id, stamp, info)
    return info
  }

  async #readInfo(id: string): Promise<ConversationInfo> {
    const path = this.#path(id)
    return (await isLarge(path)) ? largeFiles.run('readInfo', path) : conversationInfo(await this.read(id))
  }

  #remember(id: string, stamp: string, info: ConversationInfo | null): void {
    // Cloned, because a slice of a text keeps the whole text in memory.
    this.#listed.set(id, { stamp, info: structuredClone(info) })
  }
}
