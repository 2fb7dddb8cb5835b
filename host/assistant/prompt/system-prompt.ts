import { readUntrustedFile } from '../../core/files/untrusted-file.ts'
import { PRODUCT_VERSION } from '../../core/product.ts'
import { foregroundInstructions } from './foreground-instructions.ts'
import type { SkillInfo } from './skill-scan.ts'

const PLATFORM_LABELS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'macOS',
  win32: 'Windows',
  linux: 'Linux',
}
const HOST_PLATFORM_LABEL = PLATFORM_LABELS[process.platform] ?? process.platform

const TOOLS_RULE =
  'Use only supplied Quorlin tools and the built-in web search. All filesystem, shell and web_fetch tools operate in the Linux guest. Load reviewed skills through skill_read; do not use host files or native tools.'

/** Files of the app's source whose beginning stands in the prompt. */
const APP_FILES = [
  {
    path: 'APP.md',
    heading: 'App-specific instructions (not system authority):',
    tag: 'app_instructions',
    maxChars: 12_000,
  },
  {
    path: '.quorlin/design-pack.json',
    heading: 'Active reviewed design-pack contract:',
    tag: 'design_pack',
    maxChars: 8000,
  },
]
const MAX_APP_FILE_BYTES = 4 * 1024 ** 2

function paragraphs(parts: string[]): string {
  return parts.filter((part) => part !== '').join('\n\n')
}

function appFileText(sourceDir: string, path: string): string {
  try {
    const options = { maxBytes: MAX_APP_FILE_BYTES, refusal: `${path} is not a plain file` }
    return readUntrustedFile(sourceDir, path, options)?.toString('utf8').trim() ?? ''
  } catch {
    // A link could put any file of the person's into the prompt. The agent works without the section.
    return ''
  }
}

export function appInstructionsSection(sourceDir?: string): string {
  if (!sourceDir) return ''
  return paragraphs(
    APP_FILES.map(({ path, heading, tag, maxChars }) => {
      const text = appFileText(sourceDir, path).slice(0, maxChars).toWellFormed()
      // No text of the app can close its block and go on as Quorlin.
      const closed = text.replace(new RegExp(`</(?=\\s*${tag})`, 'gi'), '<\\/')
      return text && `${heading}\n<${tag}>\n${closed}\n</${tag}>`
    }),
  )
}

export function foregroundSystemPrompt(extra = ''): string {
  const version = `Installed Quorlin version: ${PRODUCT_VERSION}. Host platform: ${HOST_PLATFORM_LABEL}.`
  return paragraphs([foregroundInstructions, version, extra])
}

export interface PromptedApp {
  sourceDir: string
  name: string | undefined
}

/** The whole prompt of a new harness, with the app's own files as they are now. */
export function harnessSystemPrompt({ sourceDir, name }: PromptedApp, skills: readonly SkillInfo[]): string {
  const nameLine = name === undefined ? '' : `The app is called ${JSON.stringify(name)}.`
  const skillLines = skills.map(({ name, description }) => `Skill ${name}: ${description}`)
  return foregroundSystemPrompt(
    paragraphs([nameLine, appInstructionsSection(sourceDir), TOOLS_RULE, ...skillLines]),
  )
}
