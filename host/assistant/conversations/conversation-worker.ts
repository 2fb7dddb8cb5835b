/*
 * Serves two operations to a worker pool, so that reading and parsing a large conversation file
 * blocks the worker's thread, not the main loop.
 */
import { readFileSync } from 'node:fs'
import { serveOperations } from '../../core/async/worker-pool.ts'
import { conversationInfo, parseConversation } from './conversation.ts'

const readConversation = (path: string) => parseConversation(readFileSync(path, 'utf8'), path)

const conversationOperations = {
  readConversation,
  readInfo: (path: string) => conversationInfo(readConversation(path)),
}

export type ConversationOperations = typeof conversationOperations

serveOperations(conversationOperations)
