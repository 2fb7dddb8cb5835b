import { BlockList, isIP } from 'node:net'

function rangeList(ranges: string[]): BlockList {
  const list = new BlockList()
  for (const range of ranges) {
    const [address = '', prefix] = range.split('/')
    list.addSubnet(address, Number(prefix), address.includes(':') ? 'ipv6' : 'ipv4')
  }
  return list
}

const NOT_PUBLIC = rangeList([
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.168.0.0/16',
  '224.0.0.0/3',
  '::/96',
  'fc00::/7',
  'fe80::/10',
  'fec0::/10',
  'ff00::/8',
])

const LOOPBACK = rangeList(['127.0.0.0/8', '::1/128'])

/** Whether an IP literal lies in the list; null for any other text. */
function lookUp(list: BlockList, address: string): boolean | null {
  // A zone names an interface of this machine and is no part of the address.
  const bare = address.replace(/%.*$/, '')
  const family = isIP(bare)
  // An IPv4-mapped IPv6 address is judged by the IPv4 ranges too.
  return family === 0 ? null : list.check(bare, family === 6 ? 'ipv6' : 'ipv4')
}

export function isPublicIp(address: string): boolean {
  return lookUp(NOT_PUBLIC, address) === false
}

export function isLocalhostName(host: string): boolean {
  const name = host.toLowerCase().replace(/\.$/, '')
  return name === 'localhost' || name.endsWith('.localhost')
}

export function isLoopbackAddress(host: string): boolean {
  return lookUp(LOOPBACK, host.replace(/^\[(.*)\]$/, '$1')) === true
}

export function isLoopbackHost(host: string): boolean {
  return isLocalhostName(host) || isLoopbackAddress(host)
}
