/*
 * Builds an async function for each Connect endpoint from a path, a Zod shape and an answer
 * parser. Arguments go through the shape first, so a bad one rejects before anything is enrolled
 * or sent. The inherited call() then adds the credential and sends the request, and the parser
 * judges what comes back. The functions are instance fields with no state of their own:
 * credential, clock and back-off lie behind the base class and are shared by all of them.
 */
import { z } from 'zod'
import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import { ConnectEnrollment } from './connect-enrollment.ts'
import {
  parseConnectMembers,
  parseConnectObject,
  parseConnectPeers,
  parseInviteResult,
  parseJoinPackage,
  parseJoinResult,
  parseMailboxPage,
  parseMembershipControl,
  parseMembershipTransitionList,
  parsePendingJoins,
} from './connect-records.ts'

export const TRANSITION_PAGE = 32
const GENERATION_PAGE = 16

/**
 * Of these three, signed lets a value through unchanged, whereas an object schema would drop the
 * keys that it doesn't list. The integers of count may be zero or negative.
 */
const [text, count, signed] = [z.string(), z.int(), z.unknown()]
const workspace = { workspaceId: text }
const epoch = { ...workspace, keyEpoch: count, dataGeneration: count }
const transition = { ...workspace, transitionId: text, digest: text }
/**
 * JSON.stringify would write a Buffer as an object that lists its bytes. As base64url the two
 * bytes fb ff travel as "-_8".
 */
const bytes = z.instanceof(Buffer).transform((value) => value.toString('base64url'))

/** For an answer that nobody reads, or that is judged together with what it is compared with. */
const asItIs = (answer: unknown): unknown => answer

/** Connect's endpoints: what each is sent, of all that a caller passes, and who judges its answer. */
export class ConnectClient extends ConnectEnrollment {
  readonly createWorkspace = this.#post('/v1/workspaces', workspace, asItIs)
  readonly listMembers = this.#get('/v1/members', workspace, parseConnectMembers)

  readonly createInvite = this.#post('/v1/invites', workspace, parseInviteResult)
  /**
   * JSON omits undefined but keeps null, so capabilities that the caller leaves out are still
   * sent, as null.
   */
  readonly redeemInvite = this.#post(
    '/v1/invites/redeem',
    { token: text, capabilities: z.unknown().default(null) },
    parseJoinResult,
  )

  readonly pendingJoins = this.#get('/v1/joins/pending', workspace, parsePendingJoins)
  readonly joinStatus = this.#get('/v1/joins/status', { requestId: text }, parseJoinResult)
  readonly fetchJoinPackage = this.#get('/v1/joins/package', { requestId: text }, parseJoinPackage)
  readonly rejectJoin = this.#post('/v1/joins/reject', { requestId: text }, asItIs)
  readonly approveJoin = this.#post(
    '/v1/joins/approve',
    {
      requestId: text,
      membershipCertificate: signed,
      ownerMembershipCertificate: signed,
      sealedWorkspaceKey: text,
      approvalDigest: text,
    },
    parseConnectObject,
  )

  readonly setDeliveryPolicy = this.#post('/v1/delivery-policy', { policy: signed }, asItIs)
  readonly membershipControl = this.#get(
    '/v1/membership-control',
    { ...workspace, transitionId: text.optional() },
    parseMembershipControl,
  )
  /**
   * Given only a workspaceId, the query gets afterEpoch=0 and limit=32. The page size is a default
   * that a caller can override.
   */
  readonly pendingMembershipTransitions = this.#get(
    '/v1/membership-transitions',
    { ...workspace, afterEpoch: count.default(0), limit: count.default(TRANSITION_PAGE) },
    parseMembershipTransitionList,
  )
  readonly commitMembershipTransition = this.#post(
    '/v1/membership-transitions',
    { transition: signed },
    asItIs,
  )
  readonly acknowledgeMembershipTransition = this.#post('/v1/membership-transitions/ack', transition, asItIs)

  readonly dataGenerationStatus = this.#get('/v1/data-generation', workspace, asItIs)
  readonly pendingDataGenerations = this.#get(
    '/v1/data-generation/transitions',
    { ...workspace, afterGeneration: count.default(1), limit: count.default(GENERATION_PAGE) },
    asItIs,
  )
  readonly commitDataGeneration = this.#post(
    '/v1/data-generation/transitions',
    { certificate: signed, baseline: signed },
    asItIs,
  )
  readonly acknowledgeDataGeneration = this.#post(
    '/v1/data-generation/ack',
    { ...transition, deviceId: text, replicaIncarnationId: text },
    asItIs,
  )

  readonly heartbeat = this.#post(
    '/v1/endpoints',
    { ...epoch, deviceId: text, endpoint: z.unknown() },
    parseConnectObject,
  )
  readonly discover = this.#get('/v1/endpoints', epoch, parseConnectPeers)

  /**
   * The values are parsed once, before call(), so a repeat after a 401 carries the same envelope
   * and the same idempotencyKey. The request size limit is measured on the encoded text, not on
   * the raw bytes.
   */
  readonly uploadMailbox = this.#post(
    '/v1/mailbox',
    { ...epoch, senderDeviceId: text, recipientDeviceId: text, envelope: bytes, idempotencyKey: text },
    asItIs,
  )
  /**
   * A null or missing cursor is left out of the URL, since ConnectHttp skips such values.
   */
  readonly listMailboxPage = this.#get(
    '/v1/mailbox',
    { ...workspace, limit: count.default(SYNC_WIRE_LIMITS.mailboxPageItems), cursor: text.nullish() },
    parseMailboxPage,
  )
  /**
   * Paths under /v1/mailbox back off separately for each operation, so failing uploads don't hold
   * up reading or acknowledging.
   */
  readonly acknowledgeMailbox = this.#post('/v1/mailbox/ack', { ids: z.array(text).readonly() }, asItIs)

  #get<Shape extends z.ZodRawShape, Answer>(path: string, shape: Shape, parse: (answer: unknown) => Answer) {
    const query = z.object(shape)
    return async (values: z.input<typeof query>): Promise<Answer> =>
      parse(await this.call({ method: 'GET', path, query: query.parse(values) }))
  }

  /**
   * The parser runs once the service has answered, so when it throws, the service may already have
   * carried out the request.
   */
  #post<Shape extends z.ZodRawShape, Answer>(path: string, shape: Shape, parse: (answer: unknown) => Answer) {
    const body = z.object(shape)
    return async (values: z.input<typeof body>): Promise<Answer> =>
      parse(await this.call({ method: 'POST', path, body: body.parse(values) }))
  }
}
