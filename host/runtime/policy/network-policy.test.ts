/*
 * Tests the policy by sending sample packets through a small evaluator instead of comparing the
 * list of rules. That way the order of the rules is tested too, since an earlier match hides the
 * later ones.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NetworkGroup, NetworkProtocol } from '../../../platform/sandbox/sandbox.ts'
import { buildNetworkPolicy } from './network-policy.ts'

const policy = buildNetworkPolicy(3000)

/**
 * Finds the first rule that fits and returns its action, or the default of that direction when
 * none fits. An empty list of protocols or ports fits everything, and an address may belong to
 * several groups at once.
 */
function judge(
  direction: 'egress' | 'ingress',
  groups: NetworkGroup[],
  protocol: NetworkProtocol,
  port: number,
): string {
  const rule = policy.rules.find(
    (rule) =>
      rule.direction === direction &&
      (rule.destination.kind === 'any' || groups.includes(rule.destination.group)) &&
      (rule.protocols.length === 0 || rule.protocols.includes(protocol)) &&
      (rule.ports.length === 0 || rule.ports.some(({ start, end }) => start <= port && port <= end)),
  )
  return rule?.action ?? (direction === 'egress' ? policy.defaultEgress : policy.defaultIngress)
}

test('the guest reaches the world and names, never the computer that runs it', () => {
  // The pairs of groups matter: a host address that is also private passes on port 53, but port
  // 8080 meets the host's denial before the rule that allows private addresses.
  const cases: [string, ...Parameters<typeof judge>][] = [
    ['allow', 'egress', ['host', 'private'], 'udp', 53],
    ['deny', 'egress', ['public'], 'udp', 53],
    ['deny', 'egress', ['public'], 'tcp', 853],
    ['deny', 'egress', ['host', 'private'], 'tcp', 8080],
    ['deny', 'egress', ['host', 'loopback'], 'icmpv4', 0],
    ['deny', 'egress', ['metadata', 'link-local'], 'tcp', 80],
    ['allow', 'egress', ['public'], 'tcp', 443],
    ['allow', 'egress', ['private'], 'tcp', 5432],
    ['allow', 'ingress', [], 'tcp', 3000],
    ['deny', 'ingress', [], 'udp', 3000],
    ['deny', 'ingress', [], 'tcp', 3001],
  ]
  for (const [action, ...packet] of cases) assert.equal(judge(...packet), action, packet.join(' '))
})

test('a policy needs a real port', () => {
  for (const port of [0, 65_536, 1.5])
    assert.throws(() => buildNetworkPolicy(port), /guestPort must be a valid TCP port/)
})
