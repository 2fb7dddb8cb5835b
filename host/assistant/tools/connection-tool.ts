import { z } from 'zod'
import { redactText } from '../../core/redaction.ts'
import {
  defineTool,
  errorToolResult,
  jsonToolResult,
  type NamedTool,
  reportingFailure,
  textToolResult,
} from './guest-tool.ts'
import type { ConnectionAnswer, ConversationToolServices } from './tool-services.ts'

const TEXT_TYPE = /^$|json|text|xml|javascript|urlencoded/i

function shownBody({ headers, bodyBase64 }: ConnectionAnswer): string {
  const body = Buffer.from(bodyBase64, 'base64')
  const contentType = headers['content-type'] ?? ''
  return TEXT_TYPE.test(contentType)
    ? redactText(body.toString('utf8'), { maxLength: 50_000 })
    : `(${body.length} bytes of ${contentType})`
}

export function createConnectionRequestTool(
  services: Pick<ConversationToolServices, 'connections' | 'conversationId'>,
): NamedTool<'connection_request'> {
  return defineTool({
    name: 'connection_request',
    description:
      "Make an HTTPS request through one of this app's custom Connections (declared in quorlin.json and connected by the user in Settings → Connections). Quorlin adds the API key or sign-in token; you never see it. The first use in a conversation asks the user to allow it. Omit connection to list the app's connections. url is a path relative to the connection's first origin, or an absolute URL on one of its origins.",
    schema: z.object({
      connection: z.string().optional().describe('Connection name from quorlin.json; omit to list them.'),
      method: z.string().optional().describe('GET (default), HEAD, POST, PUT, PATCH or DELETE.'),
      url: z.string().optional().describe('Path or absolute URL; defaults to /.'),
      headers: z.record(z.string(), z.string()).optional(),
      body: z.string().optional().describe('Request body, for example JSON text.'),
    }),
    execute: (_id, { connection, ...request }, signal) =>
      reportingFailure('connection_request', async () => {
        if (!connection) return jsonToolResult(await services.connections.list())
        const conversationId = services.conversationId()
        if (!conversationId) return errorToolResult('connection_request needs an open conversation')
        const answer = await services.connections.request(conversationId, connection, request, signal)
        return textToolResult(`HTTP ${answer.status}\n${shownBody(answer)}`)
      }),
  })
}
