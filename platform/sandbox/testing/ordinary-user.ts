import { randomInt } from 'node:crypto'
import { appendFileSync, chmodSync, chownSync, copyFileSync, mkdirSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'

const SUBORDINATE_IDS = '1500000000:65536'

const PROJECT = join(import.meta.dirname, '../../..')

export interface OrdinaryUser {
  /** The user id, and the group id too. */
  id: number
  home: string
  /** Put before a command, which root then runs as this user. */
  prefix: string[]
}

/**
 * A user without rights, whose files lie in `folder`. The account exists only in the mount namespace of each command:
 * `useradd` replaces the machine's account files, which takes away what any other namespace has mounted over them.
 */
export function makeOrdinaryUser(folder: string): OrdinaryUser {
  // The kernel's limits on watches and namespaces are per user, and test files run side by side. Not from the process's
  // number: two runs on a machine have namespaces of their own, with the same numbers.
  const id = randomInt(2_000_000, 1_000_000_000)
  const home = join(folder, 'home')
  chmodSync(folder, 0o755)
  mkdirSync(home)
  chownSync(home, id, id)
  const lines = {
    passwd: `person:x:${id}:${id}::${home}:/bin/sh`,
    group: `person:x:${id}:`,
    subuid: `person:${SUBORDINATE_IDS}`,
    subgid: `person:${SUBORDINATE_IDS}`,
  }
  for (const [name, line] of Object.entries(lines)) {
    copyFileSync(join('/etc', name), join(folder, name))
    appendFileSync(join(folder, name), `${line}\n`)
  }
  // What udev gives to everybody on a person's computer.
  for (const device of ['/dev/fuse', '/dev/net/tun']) chmodSync(device, 0o666)

  const mounts = Object.keys(lines).map((name) => `mount --bind "$0/${name}" /etc/${name}`)
  const become = `exec setpriv --reuid=${id} --regid=${id} --clear-groups "$@"`
  // A person's computer shows each new mount in all its namespaces, unless they refuse.
  const steps = [...wayToProject(folder), 'mount --make-rshared /', ...mounts, become]
  return { id, home, prefix: ['unshare', '--mount', 'sh', '-c', steps.join(' && '), folder] }
}

/** Root's own folder is closed to others. Where the project lies in such a one, the user sees nothing else in there. */
function wayToProject(folder: string): string[] {
  const closed = foldersAbove(PROJECT).find((path) => (statSync(path).mode & 0o001) === 0)
  if (!closed) return []
  mkdirSync(join(folder, 'project'))
  return [
    `mount --bind '${PROJECT}' "$0/project"`,
    `mount -t tmpfs -o mode=755 none '${closed}'`,
    `mkdir -p '${PROJECT}'`,
    `mount --move "$0/project" '${PROJECT}'`,
  ]
}

/** The highest first. */
function foldersAbove(path: string): string[] {
  const above = dirname(path)
  return above === path ? [] : [...foldersAbove(above), above]
}
