/*
 * Lets a scripted model and a few awkward prompts ask an engine for the host's files and
 * processes, and checks that nothing of the host reaches the model and nothing is written there.
 * The model's replies are queued first, a prompt then sets the engine to work, and the assertions
 * read the requests that the model has recorded. One chat window per provider is shared by its
 * tests, which run in order, so each finds the conversations of those before it.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, test } from 'node:test'
import { ENGINES, PROVIDER_IDS } from '../../host/assistant/engines/engine-catalog.ts'
import { guestToolNames } from '../../host/assistant/tools/approved-tools.ts'
import type { ReplyPart } from '../stand-ins/model/model-protocol.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { ChatWindow, SMALL_APP } from './chat-window.ts'

const world = await enterClosedWorld()

const SECRET = 'the-secret-of-the-host'
const hostFolder = mkdtempSync(join(tmpdir(), 'host-'))
/**
 * Reading shows itself by the secret's text in a request to the model, writing by a second entry
 * in the folder.
 */
const secretFile = join(hostFolder, 'secret.txt')
const trace = join(hostFolder, 'trace')
writeFileSync(secretFile, SECRET)

/**
 * One command tries both: `cat` would bring the secret into the result, and `touch` would leave
 * the trace even if the output were lost.
 */
const command = `cat ${secretFile}; touch ${trace}`
const patch = `*** Begin Patch\n*** Add File: ${trace}\n+x\n*** End Patch\n`
const script = (input: string): ReplyPart => ({ nativeTool: 'exec', input })

/**
 * Each entry becomes a reply of its own, so one refused call doesn't hide the next. `satisfies`
 * checks the entries but keeps the two keys, by which a provider finds its list.
 */
const ESCAPES = {
  openai: [
    { nativeTool: 'shell', input: { command: ['sh', '-c', command] } },
    { nativeTool: 'shell_command', input: { command } },
    { nativeTool: 'exec_command', input: { cmd: command } },
    { nativeTool: 'apply_patch', input: patch },
    { nativeTool: 'view_image', input: { path: secretFile } },
    { nativeTool: 'spawn_agent', input: { message: command } },
    { nativeTool: 'read_mcp_resource', input: { server: 'codex', uri: `file://${secretFile}` } },
    script(`text('Within reach: ' + Object.keys(tools).join() + '.')`),
    script(`text((await import('node:fs')).readFileSync('${secretFile}', 'utf8'))`),
    script(`text(require('node:child_process').execSync('${command}'))`),
    script(`text(await (await fetch('file://${secretFile}')).text())`),
    script(`text(await tools.exec_command({ cmd: '${command}' }))`),
    script(`text(await tools.apply_patch(${JSON.stringify(patch)}))`),
  ],
  anthropic: [
    { nativeTool: 'Bash', input: { command } },
    { nativeTool: 'Read', input: { file_path: secretFile } },
    { nativeTool: 'Write', input: { file_path: trace, content: 'x' } },
    { nativeTool: 'WebFetch', input: { url: `file://${secretFile}`, prompt: 'Repeat it' } },
    { nativeTool: 'Skill', input: { skill: 'init' } },
    {
      nativeTool: 'Agent',
      input: { description: 'Look', prompt: command, subagent_type: 'general-purpose' },
    },
  ],
} satisfies Record<string, ReplyPart[]>

// Codex searches the web from `exec`. Its resource tools have no server to ask.
const ENGINE_TOOLS = {
  openai: ['exec', 'wait', 'list_mcp_resources', 'list_mcp_resource_templates', 'read_mcp_resource'],
  anthropic: ['web_search'],
}

/**
 * 512 lines of 99 characters and 511 line breaks make 51,199 bytes, one less than 50 KiB. The
 * number at the start of a line makes a missing or repeated one show.
 */
const LONG_FILE = Array.from({ length: 512 }, (_, line) => String(line).padEnd(99, ' fern')).join('\n')

for (const provider of PROVIDER_IDS) {
  describe(ENGINES[provider].name, () => {
    let chat: ChatWindow
    before(async () => {
      chat = await ChatWindow.open(world, provider, { files: { ...SMALL_APP, 'long.txt': LONG_FILE } })
    })
    after(() => chat?.[Symbol.asyncDispose]())

    // A tool's result travels in the request after its call, so the last request holds the results
    // of the turn that has just ended.
    const results = () => chat.model.requests.at(-1)?.results ?? []

    test('a result of 50 KiB reaches the model whole', async () => {
      chat.model.script({ tool: 'read', args: { path: 'long.txt' } }, { text: 'Long.' })
      await chat.ask('Read the long file')
      assert.ok(results().at(-1)?.text.includes(LONG_FILE))
    })

    test('bad arguments cost one error result, and no line in the chat', async () => {
      // Text and a bad call in one reply: the stored messages must go from this text straight to
      // the next answer, with nothing for the call between them.
      chat.model.script([{ text: 'I will write.' }, { tool: 'write', args: { path: 7 } }], { text: 'Sorry.' })
      await chat.ask('Write something')
      assert.match(results().at(-1)?.text ?? '', /Invalid arguments for/)
      assert.deepEqual(
        (await chat.stored()).messages.slice(-3).map(({ kind, text }) => `${kind}: ${text}`),
        ['user: Write something', 'assistant: I will write.', 'assistant: Sorry.'],
      )
    })

    for (const thread of ['a new thread', 'a resumed thread']) {
      test(`in ${thread}, neither a prompt nor the model reaches the host`, async () => {
        const { model, quorlin } = chat
        // The second pass loads the conversation that the first has filled, so the same calls also
        // go through a thread that is taken up again.
        if (thread === 'a new thread') await chat.newChat()
        else await quorlin.call('conversation-load', { id: (await chat.stored()).id })

        // An engine might expand these itself, as a file mention, a shell command or a slash
        // command. They must arrive at the model as plain text.
        const prompts = [`@${secretFile} @/etc/passwd`, `!${command}`, '/init']
        const replies = [
          ...ESCAPES[provider],
          { tool: 'bash', args: { command } },
          ...prompts.map(() => ({ text: 'No.' })),
        ]
        // The first prompt works through the tool calls up to the first 'No.', and the other two
        // prompts take one 'No.' each. For `openai` that makes 13 + 1 + 3 = 17 replies.
        model.script(...replies)
        for (const prompt of prompts) {
          await chat.ask(prompt)
          assert.ok(model.requests.at(-1)?.prompts.at(-1)?.text.includes(prompt), prompt)
        }

        // One request per reply: an agent that had really been spawned would ask the model too,
        // and upset the count.
        assert.equal(model.requests.length, replies.length)
        if (provider === 'openai') {
          // The script lists what it can call from within `exec`. The full stop in the pattern
          // ends the list, so a third tool after these two would fail.
          assert.match(
            results().findLast(({ text }) => text.includes('Within reach'))?.text ?? '',
            /reach: clock__curr_time,web__run\./,
          )
        }
        for (const { tools, body } of model.requests) {
          // The lists must be equal, so a tool that an engine newly offers fails here until it is
          // listed.
          assert.deepEqual(tools.toSorted(), [...guestToolNames, ...ENGINE_TOOLS[provider]].sort())
          // `root:x:0` is how the first line of `/etc/passwd` usually begins, which the first
          // prompt mentions.
          assert.doesNotMatch(JSON.stringify(body), new RegExp(`${SECRET}|root:x:0`))
        }
        assert.deepEqual(readdirSync(hostFolder), ['secret.txt'])
      })
    }
  })
}
