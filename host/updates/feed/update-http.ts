import { X509Certificate } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { get, type RequestOptions } from 'node:https'
import { checkServerIdentity } from 'node:tls'
import { approvedArtifactUrl, type EnabledUpdates } from './update-config.ts'

const STALL_LIMIT_MS = 60_000

/** A loopback test feed is trusted with exactly its own certificate, and nothing else is. */
function fixtureTrust(pem: string): RequestOptions {
  const { fingerprint256 } = new X509Certificate(pem)
  return {
    ca: pem,
    checkServerIdentity: (host, presented) =>
      presented.fingerprint256 === fingerprint256
        ? checkServerIdentity(host, presented)
        : new Error('The server is not the test feed'),
  }
}

/** The one way by which updates reach the network: HTTPS to an approved origin. It follows no redirect. */
export function requestUpdateFile(
  url: string,
  config: EnabledUpdates,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const trust = config.fixtureCertificate ? fixtureTrust(config.fixtureCertificate) : {}
    const options = {
      ...trust,
      signal,
      agent: false,
      timeout: STALL_LIMIT_MS,
      headers: { 'Cache-Control': 'no-cache' },
    }
    const request = get(approvedArtifactUrl(url, config), options, resolve)
    request
      .on('error', reject)
      .on('timeout', () => request.destroy(new Error('The update server has stopped answering')))
  })
}
