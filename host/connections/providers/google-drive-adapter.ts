/*
 * Offers apps four file operations on Google Drive and keeps each app slot to the files it
 * created. A call is matched to a table entry, its input is checked against that entry's member
 * names, and the handler runs with a caller that carries the token and the ownership tag. Creation
 * writes the tag into the file, listing searches by it, and reading or updating first fetches the
 * metadata to compare it.
 */
import { randomBytes } from 'node:crypto'
import { nonEmptyString, plainObject } from '../../core/loose-values.ts'
import { connectionError } from '../connection-error.ts'
import {
  DRIVE_CONTENT_MAX_BYTES,
  type DriveInput,
  parseContent,
  parseCount,
  parseFileId,
  parseFileName,
  parseInput,
  parseMimeType,
} from './drive-input.ts'
import { DRIVE_HOST, type DriveCaller, driveJson, driveRequest, type Wait } from './drive-request.ts'
import type { ProviderAdapter, ProviderCall } from './provider-adapter.ts'

const FILES = `https://${DRIVE_HOST}/drive/v3/files`
const UPLOADS = `https://${DRIVE_HOST}/upload/drive/v3/files`
const FILE_FIELDS = 'id,name,mimeType,size,modifiedTime'
const UPLOAD_QUERY = { uploadType: 'multipart', fields: FILE_FIELDS }
/**
 * Content of these types is returned as a string as well as in base64.
 */
const TEXT_TYPE = /^(?:text\/|application\/(?:json|xml))/
const DRIVE_MAX_PAGES = 10

interface SlotCaller extends DriveCaller {
  /**
   * The properties that mark a file as belonging to one workspace and slot.
   */
  tag: Record<string, string>
}

interface Operation {
  members: string[]
  run(caller: SlotCaller, input: DriveInput): Promise<unknown>
}

/**
 * The member names are the full list of accepted input; a handler that reads a new member needs it
 * added here, or parseInput refuses the call.
 */
const OPERATIONS = new Map<string, Operation>([
  ['files.list', { members: ['pageSize', 'maxPages'], run: listFiles }],
  ['files.create', { members: ['name', 'mimeType', 'content', 'contentBase64'], run: createFile }],
  ['files.get', { members: ['fileId', 'includeContent'], run: getFile }],
  ['files.update', { members: ['fileId', 'name', 'mimeType', 'content', 'contentBase64'], run: updateFile }],
])

/**
 * To Google, every app in Quorlin is the same client. So each file is tagged with the app and slot that created it,
 * and a slot is refused every other file.
 */
export class GoogleDriveAdapter implements ProviderAdapter {
  readonly #wait: Wait | undefined

  constructor({ wait }: { wait?: Wait } = {}) {
    this.#wait = wait
  }

  async invoke({ operation, input, context, token, signal }: ProviderCall): Promise<unknown> {
    const known = OPERATIONS.get(operation)
    if (!known) throw new Error(`Unsupported Google Drive operation: ${operation}`)
    // The tag comes from the call's context and not from the input, so an app cannot name another
    // slot by its arguments.
    const caller = { token, signal, wait: this.#wait, tag: driveOwnershipTag(context) }
    return known.run(caller, parseInput(operation, input, known.members))
  }
}

/** The patterns also keep quotes out of the search query that the tag goes into. */
function driveOwnershipTag({ workspaceId, slot }: ProviderCall['context']): Record<string, string> {
  if (!/^[A-Za-z0-9._:-]{1,80}$/.test(workspaceId)) throw new Error('workspace ID is invalid')
  if (!/^[A-Za-z0-9._:-]{1,64}$/.test(slot)) throw new Error('connection slot is invalid')
  // These keys are stored on the files in Drive. Renaming one would shut every slot out of the
  // files it has already created.
  return { quorlinWorkspaceId: workspaceId, quorlinSlot: slot }
}

async function listFiles(caller: SlotCaller, input: DriveInput) {
  const pageSize = parseCount(input.pageSize, 50, 100)
  const maxPages = parseCount(input.maxPages, 1, DRIVE_MAX_PAGES)
  // A slot called "main" yields the clause appProperties has { key='quorlinSlot' and value='main'
  // }.
  const tagged = Object.entries(caller.tag).map(
    ([key, value]) => `appProperties has { key='${key}' and value='${value}' }`,
  )
  // Joined with "and", so a file must match the workspace and the slot and be outside the trash.
  const query = {
    q: ['trashed = false', ...tagged].join(' and '),
    pageSize: String(pageSize),
    fields: `nextPageToken,files(${FILE_FIELDS},createdTime)`,
    orderBy: 'modifiedTime desc',
  }
  const files: unknown[] = []
  let pageToken = ''
  for (let page = 0; page < maxPages; page += 1) {
    const answer = await driveJson(caller, { url: FILES, query: pageToken ? { ...query, pageToken } : query })
    if (!Array.isArray(answer.files)) throw new Error('Google Drive files response is invalid')
    // Holds the result to the page size even if an answer is longer, so at most 10 pages of 100,
    // or 1000 files, are collected.
    files.push(...answer.files.slice(0, pageSize))
    pageToken = nonEmptyString(answer.nextPageToken)
    if (!pageToken) break
  }
  // A token left over after the last permitted page means that Drive has more.
  return { files, nextPageAvailable: pageToken !== '' }
}

function createFile(caller: SlotCaller, input: DriveInput) {
  const name = parseFileName(input.name)
  const mimeType = parseMimeType(input.mimeType ?? 'text/plain')
  // A file may be created without content and is then empty.
  const content = parseContent(input) ?? Buffer.alloc(0)
  // The tag has to be set here, since later reads and updates refuse a file without it.
  const payload = multipartRelatedBody({ name, mimeType, appProperties: caller.tag }, content)
  return driveJson(caller, { method: 'POST', url: UPLOADS, query: UPLOAD_QUERY, payload })
}

async function getFile(caller: SlotCaller, input: DriveInput) {
  const fileId = parseFileId(input.fileId)
  // The ownership check comes first, so no content of a foreign file is ever downloaded.
  const { id, name, mimeType, size = null, modifiedTime = null } = await ownedFile(caller, fileId)
  const file = { id, name, mimeType, size, modifiedTime }
  // Only a literal false leaves the content out; a missing member includes it.
  if (input.includeContent === false) return file
  // Lowers the default limit of 6 MiB to the 5 MiB that uploads may have.
  const { bytes, contentType } = await driveRequest(caller, {
    url: `${FILES}/${fileId}`,
    query: { alt: 'media' },
    maxBytes: DRIVE_CONTENT_MAX_BYTES,
  })
  return {
    ...file,
    contentBase64: bytes.toString('base64'),
    contentType,
    ...(TEXT_TYPE.test(contentType) && { content: bytes.toString() }),
  }
}

async function updateFile(caller: SlotCaller, input: DriveInput) {
  const fileId = parseFileId(input.fileId)
  const name = input.name === undefined ? undefined : parseFileName(input.name)
  const content = parseContent(input)
  // All of this is checked before the first request. An empty string still counts as content,
  // because an empty Buffer is truthy, and it empties the file.
  if (name === undefined && !content) throw new Error('files.update requires name or content')
  const current = await ownedFile(caller, fileId)
  // A mere rename goes to the metadata endpoint and leaves the stored bytes alone.
  if (!content) {
    const payload = { contentType: 'application/json', body: JSON.stringify({ name }) }
    return driveJson(caller, {
      method: 'PATCH',
      url: `${FILES}/${fileId}`,
      query: { fields: FILE_FIELDS },
      payload,
    })
  }
  // Keeps the file's present type unless the input gives one. Drive's value is parsed too, as it
  // ends up in a part header.
  const mimeType = parseMimeType(input.mimeType ?? current.mimeType ?? 'application/octet-stream')
  // JSON.stringify drops an undefined name, so the file keeps its old one. The tag is not sent
  // either and stays as it was.
  const payload = multipartRelatedBody({ name, mimeType }, content)
  return driveJson(caller, { method: 'PATCH', url: `${UPLOADS}/${fileId}`, query: UPLOAD_QUERY, payload })
}

async function ownedFile(caller: SlotCaller, fileId: string) {
  // Drive returns only the fields asked for; without appProperties here every file would look
  // foreign.
  const query = { fields: `${FILE_FIELDS},appProperties` }
  const file = await driveJson(caller, { url: `${FILES}/${fileId}`, query })
  const properties = plainObject(file.appProperties)
  // Every tag entry must match exactly. A file from the same workspace but another slot is
  // refused, and so is one with no properties.
  if (Object.entries(caller.tag).some(([key, value]) => properties[key] !== value)) {
    throw connectionError('RESOURCE_NOT_GRANTED', 'This file is not owned by this app connection slot')
  }
  return file
}

function multipartRelatedBody(metadata: { mimeType: string } & Record<string, unknown>, content: Buffer) {
  // 16 random bytes, or 32 hex digits, make it practically impossible for the content to contain
  // the boundary.
  const boundary = `quorlin_${randomBytes(16).toString('hex')}`
  const head =
    `--${boundary}\r\nContent-Type: application/json; charset=UTF-8\r\n\r\n${JSON.stringify(metadata)}\r\n` +
    `--${boundary}\r\nContent-Type: ${metadata.mimeType}\r\n\r\n`
  // Joined as buffers because binary content would be damaged by a detour through a string. The
  // closing boundary carries two extra hyphens, which end the multipart body.
  return {
    contentType: `multipart/related; boundary=${boundary}`,
    body: Buffer.concat([Buffer.from(head), content, Buffer.from(`\r\n--${boundary}--`)]),
  }
}
