import { execFileSync } from 'node:child_process'
import { isIP } from 'node:net'
import { join } from 'node:path'
import { WORLD_FOLDER } from './places.ts'

export interface Certificate {
  key: string
  cert: string
}

const NEW_CERTIFICATE = 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -noenc -days 30'.split(' ')

function openssl(...words: string[]): string {
  // Without a configuration file: the system's would make every certificate an authority.
  const all = [...NEW_CERTIFICATE, '-config', '/dev/null', ...words]
  return execFileSync('openssl', all, { encoding: 'utf8', stdio: 'pipe' })
}

/** Writes `authority.pem` and its key. Each world has its own, so nothing outside ever trusts one. */
export function createAuthority(folder: string): void {
  openssl(
    ...['-subj', '/CN=Closed world authority'],
    ...['-addext', 'basicConstraints=critical,CA:TRUE', '-addext', 'keyUsage=critical,keyCertSign'],
    ...['-keyout', join(folder, 'authority.key'), '-out', join(folder, 'authority.pem')],
  )
}

export function issueCertificate(name: string): Certificate {
  const both = openssl(
    ...['-subj', '/CN=Stand-in', '-addext', `subjectAltName=${isIP(name) ? 'IP' : 'DNS'}:${name}`],
    ...['-addext', 'extendedKeyUsage=serverAuth', '-keyout', '-'],
    ...['-CA', join(WORLD_FOLDER, 'authority.pem'), '-CAkey', join(WORLD_FOLDER, 'authority.key')],
  )
  const start = both.indexOf('-----BEGIN CERTIFICATE')
  return { key: both.slice(0, start), cert: both.slice(start) }
}
