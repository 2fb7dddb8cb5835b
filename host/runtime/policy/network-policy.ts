/*
 * Builds the network rules of one guest from the port that its app listens on. The outgoing rules
 * are fixed and shared by all policies; only the single incoming rule depends on the port. Their
 * order carries meaning, so a new rule has to be placed with care.
 */
import type {
  NetworkAction,
  NetworkGroup,
  NetworkPolicy,
  NetworkProtocol,
  NetworkRule,
} from '../../../platform/sandbox/sandbox.ts'
import { ExecutionContractError } from '../contract/execution-contract.ts'

/**
 * The later allow rules name these protocols, so traffic of another kind falls through to the
 * default denial.
 */
const ORDINARY: NetworkProtocol[] = ['tcp', 'udp', 'icmpv4', 'icmpv6']

/** DNS, DNS over TLS, multicast DNS, LLMNR and the NetBIOS name service. */
const NAME_SERVICES = [53, 853, 5353, 5355, 137]

/**
 * Lists left out stay empty and so set no limit, as in the denials for metadata and host. Each
 * port becomes a range of one: 53 gives start 53 and end 53.
 */
function egress(
  action: NetworkAction,
  group: NetworkGroup | 'any',
  protocols: NetworkProtocol[] = [],
  ports: number[] = [],
): NetworkRule {
  return Object.freeze<NetworkRule>({
    direction: 'egress',
    destination: group === 'any' ? { kind: 'any' } : { kind: 'group', group },
    protocols,
    ports: ports.map((port) => ({ start: port, end: port })),
    action,
  })
}

/** The first rule that matches decides: names only through the host's resolver, and nothing else of the host. */
const EGRESS_RULES = [
  egress('allow', 'host', ['udp', 'tcp'], [53]),
  egress('deny', 'any', ['udp', 'tcp'], NAME_SERVICES),
  egress('deny', 'metadata'),
  egress('deny', 'host'),
  egress('allow', 'loopback', ORDINARY),
  egress('allow', 'private', ORDINARY),
  egress('allow', 'link-local', ORDINARY),
  egress('allow', 'multicast', ORDINARY),
  egress('allow', 'public', ORDINARY),
]

export function buildNetworkPolicy(guestPort: number): NetworkPolicy {
  if (!Number.isInteger(guestPort) || guestPort < 1 || guestPort > 65535) {
    throw new ExecutionContractError('Network policy guestPort must be a valid TCP port')
  }
  const ingress: NetworkRule = {
    direction: 'ingress',
    destination: { kind: 'any' },
    protocols: ['tcp'],
    ports: [{ start: guestPort, end: guestPort }],
    action: 'allow',
  }
  // Both defaults deny, so what no rule mentions is blocked in either direction.
  return Object.freeze({
    defaultEgress: 'deny',
    defaultIngress: 'deny',
    rules: Object.freeze([...EGRESS_RULES, ingress]),
  })
}
