import { execFileSync } from 'node:child_process'

interface Link {
  /** Of the interface on the world's side. */
  name: string
  /** The addresses at its two ends, from one /24. */
  near: string
  far: string
}

/** Joins the network namespace of a process to the world's by a veth pair, and makes the world its router. */
export function linkNamespace(pid: number, { name, near, far }: Link): void {
  execFileSync('ip', ['-batch', '-'], {
    input: `link add ${name} type veth peer name eth0 netns ${pid}\n${bringUp(name, near)}`,
  })
  execFileSync('nsenter', ['--net', `--target=${pid}`, 'ip', '-batch', '-'], {
    input: `link set lo up\n${bringUp('eth0', far)}route add default via ${near}\n`,
  })
}

function bringUp(name: string, address: string): string {
  return `address add ${address}/24 dev ${name}\nlink set ${name} up\n`
}
