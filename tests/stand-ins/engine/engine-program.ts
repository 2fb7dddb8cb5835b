/*
 * Acts as an engine's command-line program, following the script.json in its folder. Each start
 * picks one command from the arguments, adds a line to runs.jsonl and then runs the command or
 * hangs. The account file connects the runs: login writes it, logout removes it, and the Claude
 * status and the Codex session look for it. A session reads JSON messages line by line from stdin
 * and answers on stdout.
 */
import { appendFileSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { EngineScript } from './scripted-engine.ts'

/**
 * The launcher that ScriptedEngine writes passes the folder and the provider; the rest are the
 * host's own arguments.
 */
const [folder = '', provider, ...args] = process.argv.slice(2)
const script: EngineScript = JSON.parse(readFileSync(join(folder, 'script.json'), 'utf8'))
const { CODEX_HOME, CLAUDE_CONFIG_DIR } = process.env
const accountFile = join(CODEX_HOME ?? CLAUDE_CONFIG_DIR ?? folder, 'scripted-account')

const send = (message: object) => console.log(JSON.stringify(message))
const input = () => createInterface(process.stdin)

async function login(): Promise<void> {
  process.stderr.write(script.loginOutput ?? '')
  if (script.loginCode !== undefined) {
    for await (const code of input()) {
      // With 'ab#1' as the expected code, 'ab' gets another try and 'xy#1' ends the sign-in with
      // exit code 1.
      if (code === script.loginCode) break
      if (code.includes('#')) process.exit(1)
      process.stderr.write('Invalid code. Please make sure the full code was copied.\n')
    }
  }
  if (!script.forgetsLogin) writeFileSync(accountFile, '')
  process.exit(0)
}

function claudeStatus(): void {
  // An API key in the environment wins over a stored account.
  const authMethod = process.env.ANTHROPIC_API_KEY
    ? 'api_key'
    : existsSync(accountFile)
      ? 'claude.ai'
      : 'none'
  send({ loggedIn: authMethod !== 'none', authMethod, apiProvider: 'firstParty' })
  process.exitCode = authMethod === 'none' ? 1 : 0
}

async function claudeSession(): Promise<void> {
  const models = [
    {
      value: 'scripted-1',
      displayName: 'Scripted 1',
      supportsEffort: true,
      supportedEffortLevels: ['low', 'high'],
    },
    { value: 'scripted-2', displayName: 'Scripted 2' },
  ]
  for await (const line of input()) {
    const { request_id } = JSON.parse(line)
    send({
      type: 'control_response',
      response: { subtype: 'success', request_id, response: { models, commands: [] } },
    })
  }
}

async function codexSession(): Promise<void> {
  const ids = { threadId: 'scripted-thread', turnId: 'scripted-turn' }
  const efforts = ['low', 'unheard-of', 'high'].map((reasoningEffort) => ({ reasoningEffort }))
  // The hidden model is on this page and scripted-2 only on the next, so a client has to follow
  // nextCursor to see it.
  const firstPage = [
    { model: 'scripted-1', displayName: 'Scripted 1', supportedReasoningEfforts: efforts },
    { model: 'scripted-hidden', hidden: true },
  ]
  let account = existsSync(accountFile) ? { type: 'chatgpt' } : null
  // Holds the resolver of the tool call that the turn is waiting for; before the first call it
  // does nothing.
  let toolAnswered = () => {}

  async function playTurn(): Promise<void> {
    send({ method: 'turn/started', params: { ...ids, turn: { id: ids.turnId } } })
    // The step's index doubles as the request id of a tool call, so the ids start at 0 in every
    // turn.
    for (const [id, step] of (script.turn ?? []).entries()) {
      if ('text' in step) {
        send({
          method: 'item/agentMessage/delta',
          params: { ...ids, itemId: `item-${id}`, delta: step.text },
        })
        continue
      }
      const params = { ...ids, callId: crypto.randomUUID(), tool: step.tool, arguments: step.args }
      send({ id, method: 'item/tool/call', params })
      await new Promise<void>((resolve) => {
        toolAnswered = resolve
      })
    }
    send({ method: 'turn/completed', params: { ...ids, turn: { id: ids.turnId, status: 'completed' } } })
  }

  for await (const line of input()) {
    const { id, method, params } = JSON.parse(line)
    if (method === 'account/login/start') account = { type: 'apiKey' }
    const results: Record<string, object> = {
      'account/read': { account },
      'model/list': params?.cursor
        ? { data: [{ model: 'scripted-2' }] }
        : { data: firstPage, nextCursor: 'more' },
      'thread/start': { thread: { id: ids.threadId } },
      'thread/resume': { thread: { id: ids.threadId } },
    }
    // A message without a method is the client's answer to a tool call, and lets the turn go on. A
    // request with an unlisted method gets an empty result.
    if (script.garbled) console.log('Segmentation fault')
    else if (method === undefined) toolAnswered()
    else if (id !== undefined) send({ id, result: results[method] ?? {} })
    // Not awaited, because the turn waits for tool answers that only this loop can read: awaiting
    // it would block both for good.
    if (method === 'turn/start') void playTurn()
  }
}

const commands = {
  version: () => console.log(script.version),
  login,
  logout: () => rmSync(accountFile, { force: true }),
  status: claudeStatus,
  session: provider === 'openai' ? codexSession : claudeSession,
}

/**
 * Takes a name with or without dashes, so both 'login' and '--version' are found. Arguments with
 * none of the names mean a session.
 */
const command =
  (['version', 'login', 'logout', 'status'] as const).find(
    (name) => args.includes(name) || args.includes(`--${name}`),
  ) ?? 'session'
// Set before the run is logged, so whoever finds the run in runs.jsonl can count on SIGTERM being
// ignored.
if (script.hangsIn === command) process.on('SIGTERM', () => {})
appendFileSync(join(folder, 'runs.jsonl'), `${JSON.stringify({ pid: process.pid, args })}\n`)
// The idle timer keeps the process alive without answering.
if (script.hangsIn === command) setInterval(() => {}, 60_000)
else await commands[command]()
