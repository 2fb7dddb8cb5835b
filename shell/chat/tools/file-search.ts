/** A call's summary is cut at this length, and what was cut off could do anything. */
const SUMMARY_LIMIT = 120

const SEARCHES = ['ls', 'find', 'fd', 'fdfind', 'rg', 'grep']
const COMPANIONS = ['cd', 'head', 'tail', 'wc']
const DISCARDED_OUTPUT = /\s*(?:\d?>\s*\/dev\/null|2>&1)/g
const WRITES_OR_RUNS = /[>`]|\$\(|\s(?:-(?:delete|exec|execdir|ok|okdir|fprint\w*|fls|x|X)|--exec|--pre)\b/

/** Whether a shell command only searches or lists files. This chooses words for a line, and permits nothing. */
export function isFileSearchCommand(command: string): boolean {
  if (command.length >= SUMMARY_LIMIT) return false
  const rest = command.replace(DISCARDED_OUTPUT, '')
  if (WRITES_OR_RUNS.test(rest)) return false
  const programs = rest.split(/&&|[;|\r\n]/).flatMap((piece) => piece.match(/\S+/) ?? [])
  return (
    programs.some((program) => SEARCHES.includes(program)) &&
    programs.every((program) => SEARCHES.includes(program) || COMPANIONS.includes(program))
  )
}
