/*
 * Turns what an app declares about itself into one checked configuration, or into one
 * INVALID_CONFIG error that lists the faults by place. The loader checks the file name, reads the
 * bytes, parses them and passes the value to normalizeAppRuntimeConfig, which counts the values
 * before the schema judges them. The judges for commands and guest folders also serve values from
 * elsewhere, through parseCommandArgv and guestCwdToProjectPath. Last in the path comes
 * appRuntimeUrls, which joins the checked URL paths to a loopback host and a port.
 */
import { basename, join, posix, resolve } from 'node:path'
import { z } from 'zod'
import { CodedError, errorMessage } from '../coded-error.ts'
import { readUntrustedFile } from '../files/untrusted-file.ts'
import { plainObject } from '../loose-values.ts'
import { isLoopbackAddress } from '../net/addresses.ts'
import { formatSchemaError } from '../schema-checks.ts'
import { connectionDeclaration } from './connection-declarations.ts'
import { judged, Refusal, reasonText, SECRET_VALUE_PATTERN } from './declared-values.ts'

const DEFAULT_FILE_NAME = 'quorlin.json'
const MAX_FILE_BYTES = 1024 * 1024
const GUEST_WORKSPACE = '/workspace'
const SYNC_PREFIX = '/.well-known/quorlin-sync/v1/'

const commandArgv = judged((value) => {
  if (!Array.isArray(value) || value.length === 0)
    return new Refusal('must be a non-empty argv array; shell command strings are not supported')
  // Only the program, at index 0, must not be empty. NUL is refused everywhere because the system
  // ends an argument at it.
  const wrong = value.findIndex(
    (element, index) =>
      typeof element !== 'string' || element.includes('\0') || (index === 0 && element === ''),
  )
  if (wrong === -1) return value as string[]
  // The index goes along as the place within the value: for ['a', 'b\0'] the fault is told at
  // "app.command.1".
  return new Refusal(`must be a ${wrong === 0 ? 'non-empty ' : ''}string without NUL bytes`, String(wrong))
})

const guestCwd = judged((value) => {
  if (typeof value !== 'string' || !value.startsWith('/') || /[\\\0]/.test(value))
    return new Refusal('must be an absolute Linux guest path')
  // Dots are folded before the comparison, so "/workspace/../etc" is judged as "/etc".
  const path = posix.normalize(value)
  // The slash added to both sides lets "/workspace" itself pass and keeps "/workspaces" out, which
  // a bare prefix test would accept.
  return `${path}/`.startsWith(`${GUEST_WORKSPACE}/`) ? path : new Refusal('must stay within /workspace')
})

function originRelativePath(value: unknown): string | Refusal {
  // A second slash at the start would make the next part a host, and the URL parser reads a
  // backslash as a slash, so both are refused before parsing.
  if (typeof value !== 'string' || !/^\/(?!\/)[^\\\0]*$/.test(value))
    return new Refusal('must be an origin-relative URL path')
  // This has to look at the raw text, since the parser below folds ".." away without a word. Query
  // and fragment are cut off first, because two dots there climb nowhere.
  if (
    value
      .replace(/[?#].*$/s, '')
      .split('/')
      .includes('..')
  )
    return new Refusal('cannot contain traversal')
  // Serves only as a base for parsing. If the result has another origin, the value was more than a
  // path.
  const origin = 'http://app.invalid'
  const url = URL.parse(value, origin)
  if (!url) return new Refusal('is not a valid URL path')
  if (url.origin !== origin) return new Refusal('must remain on the generated app origin')
  // The base is left out again; appRuntimeUrls puts the real host and port in its place.
  return url.pathname + url.search + url.hash
}

const urlPath = judged(originRelativePath)

const syncPath = judged((value) => {
  const path = originRelativePath(value)
  // The prefix is compared with the parsed path, in which encoded dots are already folded, and not
  // with the text as written.
  return path instanceof Refusal || path.startsWith(SYNC_PREFIX)
    ? path
    : new Refusal('must use the internal sync prefix')
})

/**
 * Both ends are allowed. Nothing is converted, so the text "3000" is refused like a fraction or
 * NaN.
 */
function wholeNumber(min: number, max: number) {
  return judged((value) =>
    typeof value === 'number' && Number.isInteger(value) && value >= min && value <= max
      ? value
      : new Refusal(`must be an integer from ${min} to ${max}`),
  )
}

/** What the guest and the runtime set themselves. */
const RESERVED_VARIABLE = /^(?:HOST|PORT|HOME|PATH|APP_ROOT|APP_DATA_DIR|QUORLIN_.*)$/s
/**
 * A word counts only as a whole part between underscores, in upper or lower case: GITHUB_TOKEN and
 * NEXT_AUTH_URL match, AUTHOR does not.
 */
const SECRET_VARIABLE =
  /(?:^|_)(?:SECRET|TOKEN|PASSWORD|PASSWD|PRIVATE_KEY|CREDENTIALS?|API_KEY|AUTH)(?:_|$)/i

/**
 * Gives the first fault only, or null if there is none. The name comes before the value, so PATH
 * with an empty text is told as reserved.
 */
function variableFault(name: string, value: unknown): string | null {
  if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) return 'is not a valid variable name'
  if (RESERVED_VARIABLE.test(name) || SECRET_VARIABLE.test(name))
    return 'is reserved or secret-bearing; declare a connection for credentials instead'
  if (typeof value !== 'string' || value.includes('\0')) return 'must be a string without NUL bytes'
  if (SECRET_VALUE_PATTERN.test(value)) return 'appears to contain a secret value'
  // In two steps: one pattern for a whole reference would read on from every "${" in a value without an end.
  const references = /\$\{[^}]/.test(value.slice(0, value.lastIndexOf('}') + 1))
  // Only the text up to the last "}" was searched. "x${B}" is therefore refused, while "${"
  // without a later "}" passes, and so does an empty "${}".
  return references ? 'cannot interpolate host or secret environment values' : null
}

const environment = z
  .record(z.string(), z.unknown(), 'must be an object of ordinary string values')
  .transform((variables, context) => {
    // Each faulty variable adds an issue under its own name, so one does not hide the next.
    for (const [name, value] of Object.entries(variables)) {
      const message = variableFault(name, value)
      if (message) context.addIssue({ code: 'custom', message, path: [name] })
    }
    // The cast holds for a successful parse only. Once an issue was added, the parse fails and
    // this result is not handed out.
    return variables as Record<string, string>
  })

/**
 * The order matters: the first mode of a list is the default, "install" for npm and "frozen" for
 * the other two.
 */
const INSTALL_MODES = { npm: ['install', 'ci'], pnpm: ['frozen', 'install'], yarn: ['frozen', 'install'] }

const packageManager = z
  .strictObject({
    manager: z.enum(['npm', 'pnpm', 'yarn'], 'manager must be npm, pnpm, or yarn').default('npm'),
    install: z.string().optional(),
  })
  .transform(({ manager, install }, context) => {
    const modes = INSTALL_MODES[manager]
    // An install mode is judged against the manager after its default is filled in, so "frozen"
    // without a manager is refused as a mode of npm.
    if (install !== undefined && !modes.includes(install))
      context.addIssue({ code: 'custom', message: `is invalid for ${manager}`, path: ['install'] })
    return { manager, install: install ?? modes[0]! }
  })

/**
 * Allows 1 to 80 characters before an optional architecture, as in "ffmpeg:amd64". Upper case is
 * refused.
 */
export const DEBIAN_PACKAGE_NAME = /^[a-z0-9][a-z0-9+.-]{0,79}(?::[a-z0-9]+)?$/

const packageRequest = z.strictObject({ name: z.string(), reason: z.string() })

/**
 * Both ways of writing a request get the same shape first, so name and reason are then checked in
 * one place. An object without a reason, or with an extra key, is refused as a whole.
 */
const systemPackage = judged((entry): { name: string; reason: unknown } | Refusal =>
  typeof entry === 'string'
    ? { name: entry, reason: 'Required by the generated app' }
    : (packageRequest.safeParse(entry).data ?? new Refusal('must be a package name or request object')),
).pipe(
  z.object({
    name: z.string().regex(DEBIAN_PACKAGE_NAME, 'is an invalid Debian package name'),
    reason: reasonText('must explain the requirement without secrets'),
  }),
)

const PACKAGE_LIST = 'must be an array of at most 50 Debian package requests'

/**
 * Only names are compared: the same package with two different reasons is a duplicate, while "git"
 * and "git:amd64" are not.
 */
const systemPackages = z
  .array(systemPackage, PACKAGE_LIST)
  .max(50, PACKAGE_LIST)
  .refine(
    (packages) => new Set(packages.map(({ name }) => name)).size === packages.length,
    'cannot contain duplicates',
  )

const declaredName = z.string().regex(/^[a-z][a-z0-9_-]{0,63}$/)
const CONNECTION_LIMIT = 'must be an object with at most 16 connection slots'

/**
 * Undefined means that the issue is not about a key, and leaves the wording to whoever comes next.
 */
function nameFault({ code }: { code?: string }): string | undefined {
  return code === 'invalid_key' ? 'must be a name of lower-case letters, digits, "-" and "_"' : undefined
}

/**
 * Unknown keys are refused at this level and in the nested strict objects. The prefault of app and
 * packageManager sends an empty object through the inner schema, which fills in the nested
 * defaults; with default, zod would return the empty object as it is.
 */
const appRuntimeConfig = z.strictObject({
  version: z
    .literal(2, {
      error: ({ input }) =>
        `version must be 2; ${Number(input) > 2 ? 'a higher one needs a newer Quorlin' : 'v1 is not supported'}`,
    })
    .default(2),
  app: z
    .strictObject({
      command: commandArgv.default(['npm', 'run', 'dev']),
      cwd: guestCwd.default(GUEST_WORKSPACE),
      guestPort: wholeNumber(1, 65_535).default(3000),
      previewPath: urlPath.default('/'),
      healthPath: urlPath.default('/'),
      readyTimeoutMs: wholeNumber(10, 300_000).default(30_000),
      healthIntervalMs: wholeNumber(10, 5000).default(250),
      healthRequestTimeoutMs: wholeNumber(10, 30_000).default(1000),
      stopTimeoutMs: wholeNumber(10, 60_000).default(5000),
      env: environment.default({}),
    })
    .prefault({}),
  packageManager: packageManager.prefault({}),
  systemPackages: systemPackages.default([]),
  maintenanceScripts: z
    .record(
      declaredName,
      z.strictObject({
        command: commandArgv,
        cwd: guestCwd.default(GUEST_WORKSPACE),
        timeoutMs: wholeNumber(100, 1_800_000).default(60_000),
      }),
      { error: nameFault },
    )
    .default({}),
  sync: z
    .strictObject({
      protocol: z.literal(1),
      eventsPath: syncPath,
      applyPath: syncPath,
      filesPath: syncPath.optional(),
    })
    .nullable()
    .default(null),
  connections: judged((slots) =>
    Object.keys(plainObject(slots)).length > 16 ? new Refusal(CONNECTION_LIMIT) : slots,
  )
    .pipe(
      z.record(declaredName, connectionDeclaration, {
        // An array or another wrong type ends up with the limit message, which also says that an
        // object is needed.
        error: (issue) => nameFault(issue) ?? CONNECTION_LIMIT,
      }),
    )
    .default({}),
})

/** Far more than an app needs. To judge a file of 1 MiB that is full of faults takes 20 seconds. */
const MAX_VALUES = 2000

function holdsTooMuch(config: unknown): boolean {
  const values = [config]
  // The list grows during the walk, and for...of on an array also visits what was pushed
  // meanwhile. Deep nesting thus needs no recursion.
  for (const value of values) {
    const members = typeof value === 'object' && value !== null ? Object.values(value) : []
    // The outermost value counts as well, and exactly 2000 pass. Checking before the push also
    // keeps the spread below from passing a huge list of arguments.
    if (values.length + members.length > MAX_VALUES) return true
    values.push(...members)
  }
  return false
}

/**
 * The schema behind the pipe runs only if the count was accepted, so a value that is too large
 * gives a single fault.
 */
const boundedConfig = judged((config) =>
  holdsTooMuch(config) ? new Refusal(`must hold at most ${MAX_VALUES} values`) : config,
).pipe(appRuntimeConfig)

/** How an app wants to be run, with every default filled in. */
export type AppRuntimeConfig = z.output<typeof appRuntimeConfig> & {
  /** Where the file is, or would have been. */
  configPath: string
  exists: boolean
}

export type SyncDeclaration = NonNullable<AppRuntimeConfig['sync']>

export function parseConfigValue<S extends z.ZodType>(schema: S, value: unknown, label: string): z.output<S> {
  const result = schema.safeParse(value)
  if (result.success) return result.data
  const issues = formatSchemaError(result.error)
  // The label may be a full path. The message keeps it, while the text for the person shows only
  // the last part.
  throw new CodedError('INVALID_CONFIG', `${label} is invalid:\n${issues}`, {
    userMessage: `${basename(label)} is invalid:\n${issues}`,
  })
}

/**
 * Reads no file: configPath only names the source in errors and in the result. An undefined value
 * counts as an empty object, null does not.
 */
export function normalizeAppRuntimeConfig(
  value: unknown = {},
  { configPath = DEFAULT_FILE_NAME, exists = true } = {},
): AppRuntimeConfig {
  return { ...parseConfigValue(boundedConfig, value, configPath), configPath, exists }
}

/**
 * Runs while the module loads, so the schemas have to stand above it. A function declaration such
 * as deepFreeze is hoisted and may follow.
 */
export const DEFAULT_APP_RUNTIME_CONFIG = deepFreeze(normalizeAppRuntimeConfig())

/**
 * Works from the inside out and expects a tree: a value that contained itself would recurse
 * without end.
 */
function deepFreeze<T extends object>(value: T): Readonly<T> {
  for (const member of Object.values(value)) {
    if (typeof member === 'object' && member !== null) deepFreeze(member)
  }
  return Object.freeze(value)
}

/** Reads the app's own configuration afresh: its agent may have changed it a moment ago. */
export async function loadAppRuntimeConfig(
  appRoot: string,
  { fileName = DEFAULT_FILE_NAME } = {},
): Promise<AppRuntimeConfig> {
  if (typeof appRoot !== 'string' || appRoot === '')
    throw new Error('loadAppRuntimeConfig requires an app root')
  // Refuses ".", ".." and names with either kind of slash, so that the join below stays directly
  // inside the root.
  if (!/^(?!\.{1,2}$)[^/\\]+$/.test(fileName))
    throw new Error('runtime config fileName must be a file name, not a path')
  const root = resolve(appRoot)
  const configPath = join(root, fileName)
  const bytes = readUntrustedFile(root, fileName, {
    maxBytes: MAX_FILE_BYTES,
    code: 'INVALID_CONFIG',
    refusal: `Could not read ${configPath}: it must be an ordinary file of at most 1 MiB`,
  })
  // No bytes means no file. An empty Buffer is still truthy, so it would go on to the parser and
  // fail there as invalid JSON.
  if (!bytes) return normalizeAppRuntimeConfig({}, { configPath, exists: false })
  return normalizeAppRuntimeConfig(parseJson(bytes.toString('utf8'), configPath), { configPath })
}

function parseJson(text: string, configPath: string): unknown {
  try {
    return JSON.parse(text)
  } catch (error) {
    // The parser's message can quote the text it failed on, so it goes into message and cause, but
    // not into userMessage.
    throw new CodedError('INVALID_CONFIG', `Could not parse ${configPath}: ${errorMessage(error)}`, {
      cause: error,
      userMessage: `${basename(configPath)} is not valid JSON`,
    })
  }
}

export function parseCommandArgv(argv: unknown, label = 'command'): string[] {
  return parseConfigValue(commandArgv, argv, label)
}

/** The working directory of a process, as the guest's project knows it. */
export function guestCwdToProjectPath(guestPath: unknown): string {
  // Cuts off the 10 characters of "/workspace" and the slash after them: "/workspace/a/b" gives
  // "a/b". For the workspace itself nothing is left, which becomes ".".
  return parseConfigValue(guestCwd, guestPath, 'guest cwd').slice(GUEST_WORKSPACE.length + 1) || '.'
}

export function appRuntimeUrls(
  config: Pick<AppRuntimeConfig, 'app'>,
  { host = '127.0.0.1', port }: { host?: string; port: number | string },
): { previewUrl: string; healthUrl: string } {
  if (!isLoopbackAddress(host))
    throw new Error(`App runtime host must be loopback, received ${host || '(empty)'}`)
  // A port may come as text. "4100" is converted, while an empty text becomes 0 and falls below
  // the range.
  const number = Number(port)
  if (!Number.isInteger(number) || number < 1 || number > 65_535)
    throw new Error('App runtime port must be an integer from 1 to 65535')
  // Brackets are taken off first and put back if the address holds a colon, so an IPv6 address
  // never gets two pairs.
  const bare = host.replace(/^\[|\]$/g, '')
  const base = `http://${bare.includes(':') ? `[${bare}]` : bare}:${number}`
  // The checked paths start with a single slash, so they replace the path of the base and cannot
  // change its host.
  const urlOf = (path: string) => new URL(path, base).href
  return { previewUrl: urlOf(config.app.previewPath), healthUrl: urlOf(config.app.healthPath) }
}
