import { CodedError } from '../../../core/coded-error.ts'
import { invalidToolInput } from '../guest-tool.ts'

// These refusals tell the agent early what cannot work in the guest; the sandbox is what confines it.
// The patterns run on the main loop over long commands, so none may read far ahead from many starting points.

const MAX_COMMAND_LENGTH = 100_000

/** Finds one of the programs where a command begins, also behind `command` or a folder. */
function programPattern(names: string): RegExp {
  const position = String.raw`(?:^|[;&|()\n])[^\S\n]*`
  const prefixes = String.raw`(?:command\s+)?(?:(?:/[\w.-]+)+/)?`
  return new RegExp(String.raw`${position}${prefixes}(?:${names})(?=\s|$)`, 'i')
}

const ESCALATION = programPattern('sudo|doas|su')
const PACKAGE_MANAGER = programPattern('npm|pnpm')
const GLOBAL_FLAG = /--global(?:[=\s]|$)|\s-g(?:\s|$)/i
const YARN_GLOBAL = /\byarn\s+global\b/i
const GIT_CREDENTIALS = [
  /git@|ssh:\/\//i,
  /\b(?:GIT_ASKPASS|GIT_SSH|SSH_AUTH_SOCK)\b/i,
  /\bgh\s+auth\b/i,
  /https?:\/\/[^/@:\s]+:[^/@\s]+@/i,
  /authorization\s*:/i,
  /\bhttp\.extraheader\b/i,
]

function installsGlobally(simpleCommand: string): boolean {
  const start = simpleCommand.search(PACKAGE_MANAGER)
  return start !== -1 && GLOBAL_FLAG.test(simpleCommand.slice(start))
}

const REFUSALS: [applies: (command: string) => boolean, message: string][] = [
  [
    (command) => ESCALATION.test(command),
    'sudo and privilege-escalation commands are not available in the guest',
  ],
  [
    (command) => YARN_GLOBAL.test(command) || command.split(/[\n;&|]+/).some(installsGlobally),
    'global JavaScript package installs are not allowed; install project dependencies under /workspace',
  ],
  [
    (command) => GIT_CREDENTIALS.some((pattern) => pattern.test(command)),
    'private Git credentials and authenticated Git transports are not available to guest Bash',
  ],
]

export function checkBashCommand(command: string): void {
  if (command.trim() === '') throw invalidToolInput('Bash command is required')
  if (command.includes('\0') || command.length > MAX_COMMAND_LENGTH) {
    throw invalidToolInput('Bash command is invalid or too large')
  }
  for (const [applies, message] of REFUSALS) {
    if (applies(command)) throw new CodedError('COMMAND_REFUSED', message)
  }
}
