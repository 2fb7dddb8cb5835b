import { isUtf8 } from 'node:buffer'
import { posix } from 'node:path'
import { z } from 'zod'
import { KeyedQueue } from '../../../core/async/keyed-queue.ts'
import { hasErrorCode } from '../../../core/coded-error.ts'
import {
  defineTool,
  invalidToolInput,
  type NamedTool,
  plainTextResult,
  throwIfToolAborted,
} from '../guest-tool.ts'
import { sniffImageType } from '../images/image-header.ts'
import { readImageForModel } from '../images/read-image.ts'
import type { GuestFiles, ToolServices } from '../tool-services.ts'
import { createBashTool } from './bash-tool.ts'
import { applyTextEdits } from './text-edits.ts'
import { BYTE_LIMIT_LABEL, pagedTextRead, TOOL_OUTPUT_MAX_LINES } from './tool-output.ts'

function guestPathArgument(verb: string) {
  return z.string().describe(`File to ${verb}: relative to /workspace, or an absolute guest path`)
}

async function readBytes(files: GuestFiles, path: string): Promise<Buffer> {
  const { buffer, byteOffset, byteLength } = await files.readGuestFile(path)
  return Buffer.from(buffer, byteOffset, byteLength)
}

function createReadTool(files: GuestFiles): NamedTool<'read'> {
  return defineTool({
    name: 'read',
    description: `Read a file in the Linux guest. Text comes back as is, without line numbers, at most ${TOOL_OUTPUT_MAX_LINES} lines or ${BYTE_LIMIT_LABEL} per call: use offset and limit for large files, and continue with offset until complete. Images (PNG, JPEG, GIF, WebP) come back as images. List folders with bash (ls).`,
    schema: z.object({
      path: guestPathArgument('read'),
      offset: z.number().optional().describe('Line number to start reading from (1-indexed)'),
      limit: z.number().optional().describe('Maximum number of lines to read'),
    }),
    async execute(_id, args, signal) {
      const path = files.resolve(args.path)
      throwIfToolAborted(signal)
      if ((await files.statGuestPath(path)).kind === 'directory') {
        throw invalidToolInput(`${path} is a folder. List it with bash (ls ${path}).`)
      }
      const bytes = await readBytes(files, path)
      const imageType = sniffImageType(bytes)
      if (imageType) return readImageForModel(bytes, imageType, signal)
      return plainTextResult(pagedTextRead(path, bytes.toString('utf8'), args.offset, args.limit))
    },
  })
}

function createWriteTool(files: GuestFiles, queues: KeyedQueue): NamedTool<'write'> {
  async function write(path: string, content: string, signal: AbortSignal): Promise<void> {
    throwIfToolAborted(signal)
    try {
      await files.writeGuestFile(path, content)
    } catch (error) {
      if (!hasErrorCode(error, 'GUEST_PATH_MISSING')) throw error
      throwIfToolAborted(signal)
      await files.makeGuestDirectory(posix.dirname(path))
      throwIfToolAborted(signal)
      await files.writeGuestFile(path, content)
    }
  }
  return defineTool({
    name: 'write',
    description:
      'Create or overwrite a file in the Linux guest with the given content; missing folders are created. To change part of an existing file, use edit.',
    schema: z.object({
      path: guestPathArgument('write'),
      content: z.string().describe('The complete new content of the file'),
    }),
    async execute(_id, args, signal) {
      const path = files.resolve(args.path)
      await queues.run(path, () => write(path, args.content, signal))
      return plainTextResult(`Successfully wrote ${Buffer.byteLength(args.content)} bytes to ${path}`)
    },
  })
}

function createEditTool(files: GuestFiles, queues: KeyedQueue): NamedTool<'edit'> {
  const edit = z.object({
    oldText: z.string().describe('Exact text to replace; it must occur once and not overlap another edit'),
    newText: z.string().describe('The replacement text'),
  })
  return defineTool({
    name: 'edit',
    description:
      "Edit a file in the Linux guest by replacing exact text. Keep each oldText small but unique, and make several changes to one file in one call. The file's line-ending style (LF or CRLF) and byte-order mark are kept.",
    schema: z.object({
      path: guestPathArgument('edit'),
      edits: z
        .array(edit)
        .min(1)
        .describe('One or more replacements, each matched against the original file'),
    }),
    async execute(_id, args, signal) {
      const path = files.resolve(args.path)
      await queues.run(path, async () => {
        throwIfToolAborted(signal)
        const bytes = await readBytes(files, path)
        if (!isUtf8(bytes)) {
          throw invalidToolInput(`${path} is not UTF-8 text, and edit would damage it. Change it with bash.`)
        }
        const edited = applyTextEdits(path, bytes.toString('utf8'), args.edits)
        throwIfToolAborted(signal)
        await files.writeGuestFile(path, edited)
      })
      return plainTextResult(`Successfully replaced ${args.edits.length} block(s) in ${path}.`)
    },
  })
}

export function createGuestFileTools({
  guestFiles,
  guestCommands,
}: Pick<ToolServices, 'guestFiles' | 'guestCommands'>) {
  // Changes to one file run one after another: an engine may send several edits at once.
  const queues = new KeyedQueue()
  return {
    bash: createBashTool(guestCommands),
    read: createReadTool(guestFiles),
    write: createWriteTool(guestFiles, queues),
    edit: createEditTool(guestFiles, queues),
  }
}
