import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import { ConnectEnrollment } from './connect-enrollment.ts'
import type { ConnectRequest } from './connect-http.ts'

export const TRANSITION_PAGE = 32
const GENERATION_PAGE = 16

type InWorkspace<Members = unknown> = { workspaceId: string } & Members
type InEpoch<Members = unknown> = InWorkspace<{ keyEpoch: number; dataGeneration: number } & Members>
type JoinRequest = { requestId: string }
type TransitionAcknowledgement = InWorkspace<{ transitionId: string; digest: string }>

/** One method for each of Connect's endpoints. The answers are unchecked: whoever reads one parses it. */
export class ConnectClient extends ConnectEnrollment {
  createWorkspace({ workspaceId }: InWorkspace) {
    return this.#post('/v1/workspaces', { workspaceId })
  }

  createInvite({ workspaceId }: InWorkspace) {
    return this.#post('/v1/invites', { workspaceId })
  }

  redeemInvite({ token, capabilities = null }: { token: string; capabilities?: unknown }) {
    return this.#post('/v1/invites/redeem', { token, capabilities })
  }

  pendingJoins({ workspaceId }: InWorkspace) {
    return this.#get('/v1/joins/pending', { workspaceId })
  }

  joinStatus({ requestId }: JoinRequest) {
    return this.#get('/v1/joins/status', { requestId })
  }

  approveJoin(body: JoinRequest & { approvalDigest: string }) {
    return this.#post('/v1/joins/approve', body)
  }

  rejectJoin({ requestId }: JoinRequest) {
    return this.#post('/v1/joins/reject', { requestId })
  }

  fetchJoinPackage({ requestId }: JoinRequest) {
    return this.#get('/v1/joins/package', { requestId })
  }

  listMembers({ workspaceId }: InWorkspace) {
    return this.#get('/v1/members', { workspaceId })
  }

  membershipControl({ workspaceId, transitionId }: InWorkspace<{ transitionId?: string }>) {
    return this.#get('/v1/membership-control', { workspaceId, transitionId })
  }

  setDeliveryPolicy({ policy }: { policy: unknown }) {
    return this.#post('/v1/delivery-policy', { policy })
  }

  pendingMembershipTransitions({
    workspaceId,
    afterEpoch = 0,
    limit = TRANSITION_PAGE,
  }: InWorkspace<{ afterEpoch?: number; limit?: number }>) {
    return this.#get('/v1/membership-transitions', { workspaceId, afterEpoch, limit })
  }

  commitMembershipTransition({ transition }: { transition: unknown }) {
    return this.#post('/v1/membership-transitions', { transition })
  }

  acknowledgeMembershipTransition({ workspaceId, transitionId, digest }: TransitionAcknowledgement) {
    return this.#post('/v1/membership-transitions/ack', { workspaceId, transitionId, digest })
  }

  dataGenerationStatus({ workspaceId }: InWorkspace) {
    return this.#get('/v1/data-generation', { workspaceId })
  }

  pendingDataGenerations({
    workspaceId,
    afterGeneration = 1,
    limit = GENERATION_PAGE,
  }: InWorkspace<{ afterGeneration?: number; limit?: number }>) {
    return this.#get('/v1/data-generation/transitions', { workspaceId, afterGeneration, limit })
  }

  commitDataGeneration({ certificate, baseline }: { certificate: unknown; baseline: unknown }) {
    return this.#post('/v1/data-generation/transitions', { certificate, baseline })
  }

  acknowledgeDataGeneration(
    body: TransitionAcknowledgement & { deviceId: string; replicaIncarnationId: string },
  ) {
    return this.#post('/v1/data-generation/ack', body)
  }

  heartbeat(body: InEpoch<{ deviceId: string; endpoint: unknown }>) {
    return this.#post('/v1/endpoints', body)
  }

  discover({ workspaceId, keyEpoch, dataGeneration }: InEpoch) {
    return this.#get('/v1/endpoints', { workspaceId, keyEpoch, dataGeneration })
  }

  uploadMailbox(
    body: InEpoch<{
      senderDeviceId: string
      recipientDeviceId: string
      envelope: Buffer
      idempotencyKey: string
    }>,
  ) {
    return this.#post('/v1/mailbox', { ...body, envelope: body.envelope.toString('base64url') })
  }

  listMailboxPage({
    workspaceId,
    limit = SYNC_WIRE_LIMITS.mailboxPageItems,
    cursor,
  }: InWorkspace<{ limit?: number; cursor?: string | null }>) {
    return this.#get('/v1/mailbox', { workspaceId, limit, cursor })
  }

  acknowledgeMailbox({ ids }: { ids: readonly string[] }) {
    return this.#post('/v1/mailbox/ack', { ids })
  }

  #get(path: string, query: ConnectRequest['query']): Promise<unknown> {
    return this.call({ method: 'GET', path, query })
  }

  #post(path: string, body: unknown): Promise<unknown> {
    return this.call({ method: 'POST', path, body })
  }
}
