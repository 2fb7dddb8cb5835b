"""What a guest may reach: its policy as packet filter rules, and its way out through pasta."""

import fcntl
import ipaddress
import json
import os
import socket
import struct
import subprocess
import time

import kernel
from problem import Problem

GUEST_IPV4 = '10.254.77.2'
GATEWAY_IPV4 = '10.254.77.1'
GUEST_IPV6 = 'fd77:7175:6f72::2'
GATEWAY_IPV6 = 'fd77:7175:6f72::1'
# The guest's resolver: an address of the guest's own loopback, behind which the host answers.
RESOLVER = '127.0.0.53'

# The first group that holds an address is its group; what none holds is reserved, and no rule allows it.
GROUPS = {
    'host': ([RESOLVER, GATEWAY_IPV4], [GATEWAY_IPV6]),
    'metadata': (
        ['169.254.169.254', '169.254.170.2', '169.254.170.23', '100.100.100.200', '168.63.129.16', '192.0.0.192'],
        ['fd00:ec2::254', 'fd00:ec2::23', 'fd20:ce::254'],
    ),
    'loopback': (['127.0.0.0/8'], ['::1']),
    'private': (['10.0.0.0/8', '100.64.0.0/10', '172.16.0.0/12', '192.168.0.0/16'], ['fc00::/7', 'fec0::/10']),
    'link-local': (['169.254.0.0/16'], ['fe80::/10']),
    'multicast': (['224.0.0.0/4'], ['ff00::/8']),
    'reserved': (['0.0.0.0/8', '240.0.0.0/4'], ['::/96']),
}
NOT_PUBLIC = ('loopback', 'private', 'link-local', 'multicast', 'reserved')
# After listing or closing this machine's new addresses failed, as when no process can start for a while.
SECONDS_TO_RETRY = 0.5
# By number: nft looks up names in /etc/protocols, which a small system lacks.
PROTOCOLS = {'tcp': '6', 'udp': '17', 'icmpv4': '1', 'icmpv6': '58'}
IS_TCP = f'meta l4proto {PROTOCOLS["tcp"]}'


def _sets():
    for group, families in GROUPS.items():
        for family, ranges in zip((4, 6), families):
            name = group.replace('-', '_') + str(family)
            kind = f'type ipv{family}_addr; flags interval; auto-merge;'
            yield f'set {name} {{ {kind} elements = {{ {", ".join(ranges)} }} }}'


def _destinations(destination):
    if destination['kind'] == 'any':
        return ['']
    group = destination['group']
    if group == 'public':
        return [
            ' '.join(f'{protocol} daddr != @{name.replace("-", "_")}{family}' for name in NOT_PUBLIC)
            for protocol, family in (('ip', 4), ('ip6', 6))
        ]
    name = group.replace('-', '_')
    return [f'ip daddr @{name}4', f'ip6 daddr @{name}6']


def _verdicts(action):
    # A refusal says so: a program that waits for a time-out looks broken.
    if action == 'allow':
        return ['jump admit']
    return [f'{IS_TCP} reject with tcp reset', 'reject with icmpx type admin-prohibited']


def _rules(policy, direction):
    for rule in policy['rules']:
        if rule['direction'] != direction:
            continue
        match = ''
        protocols = [PROTOCOLS[protocol] for protocol in rule['protocols']]
        if protocols:
            match += f'meta l4proto {{ {", ".join(protocols)} }} '
        if rule['ports']:
            ranges = ', '.join(f'{ports["start"]}-{ports["end"]}' for ports in rule['ports'])
            match += f'th dport {{ {ranges} }} '
        for destination in _destinations(rule['destination']):
            for verdict in _verdicts(rule['action']):
                yield f'{match}{destination} {verdict}'
    yield from _verdicts('allow' if policy[f'default{direction.capitalize()}'] == 'allow' else 'deny')


# Only a connection's first packet is judged. For TCP the flags tell which that is, since conntrack marks pasta's
# segments as invalid.
KNOWN = f"""tcp flags & (syn | ack) != syn accept
  meta l4proto != {PROTOCOLS["tcp"]} ct state established,related accept"""


def ruleset(policy, max_connections):
    """The policy for nft; the host's own addresses are added to its sets as they come."""
    outgoing = '\n'.join(_rules(policy, 'egress'))
    incoming = '\n'.join(_rules(policy, 'ingress'))
    return f'''
table inet guest {{
{chr(10).join(_sets())}
chain admit {{
  {IS_TCP} iifname != "lo" oifname != "lo" ct count over {max_connections} reject with tcp reset
  accept
}}
chain outgoing {{
  type filter hook output priority filter; policy drop;
  {KNOWN}
  # Neighbours are looked up before anything else can be sent.
  icmpv6 type {{ nd-neighbor-solicit, nd-neighbor-advert, nd-router-solicit }} accept
  # pasta's multicasts are heard by this machine's own services too.
  oifname != "lo" ip daddr @multicast4 reject with icmpx type admin-prohibited
  oifname != "lo" ip6 daddr @multicast6 reject with icmpx type admin-prohibited
  {outgoing}
}}
chain incoming {{
  type filter hook input priority filter; policy drop;
  {KNOWN}
  iifname "lo" accept
  icmpv6 type {{ nd-neighbor-solicit, nd-neighbor-advert, nd-router-advert }} accept
  {incoming}
}}
}}
'''


def apply_rules(rules):
    done = subprocess.run(['nft', '-f', '-'], input=rules, capture_output=True, text=True)
    if done.returncode != 0:
        raise Problem(f'The network rules of the guest were refused: {done.stderr.strip()}')


def open_resolver_sockets():
    """In the guest's network, before its processes start: afterwards nobody there may take port 53."""
    datagrams = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    listener = socket.socket(socket.AF_INET, socket.SOCK_STREAM)
    loopback_up = struct.pack('16sH14x', b'lo', 0x1 | 0x40)
    fcntl.ioctl(datagrams, 0x8914, loopback_up)
    datagrams.bind((RESOLVER, 53))
    listener.bind((RESOLVER, 53))
    listener.listen(16)
    return [datagrams.detach(), listener.detach()]


def host_addresses():
    """Every address of this machine, and the networks of its containers and virtual machines.

    Without its loopback addresses: a guest has those itself.
    """
    done = subprocess.run(['ip', '-json', '-details', 'address'], capture_output=True, text=True)
    if done.returncode != 0:
        raise Problem(f"This machine's addresses could not be listed: {done.stderr.strip()}")
    links = json.loads(done.stdout)
    found = set()
    for link in links:
        stays_inside = _kind(link) == 'bridge' and all(
            _kind(port) in ('veth', 'tun') for port in links if port.get('master') == link['ifname']
        )
        for one in link['addr_info']:
            if 'local' not in one:
                continue
            found.add(one['local'])
            # Every bridge has the same link-local network as the way out.
            if stays_inside and one['scope'] == 'global':
                found.add(str(ipaddress.ip_interface(f'{one["local"]}/{one["prefixlen"]}').network))
    return sorted(one for one in found if one != '::1' and not one.startswith('127.'))


def _kind(link):
    """None for a real device."""
    return link.get('linkinfo', {}).get('info_kind')


def host_address_rules(addresses):
    """Replaces what the `host` sets held before."""
    lines = []
    for family, separator in ((4, '.'), (6, ':')):
        own = [*GROUPS['host'][0 if family == 4 else 1], *(one for one in addresses if separator in one)]
        lines.append(f'flush set inet guest host{family}')
        lines.append(f'add element inet guest host{family} {{ {", ".join(own)} }}')
    return '\n'.join(lines)


def watch_host_addresses():
    """A socket that becomes readable when this machine gains or loses an address."""
    ipv4_and_ipv6_addresses = 0x10 | 0x100
    watch = socket.socket(socket.AF_NETLINK, socket.SOCK_RAW, socket.NETLINK_ROUTE)
    watch.bind((0, ipv4_and_ipv6_addresses))
    watch.setblocking(False)
    return watch


def _interface_words():
    """The guest gets IPv6 where this machine has a way out for it; the rest needs no network here at all."""
    try:
        with open('/proc/net/ipv6_route') as routes:
            ways = [fields[9] for fields in map(str.split, routes) if fields[0] == '0' * 32 and fields[1] == '00']
    except FileNotFoundError:
        ways = []
    outer = next((interface for interface in ways if interface != 'lo'), None)
    if outer:
        return ['--interface', outer, '--address', GUEST_IPV6, '--gateway', GATEWAY_IPV6]
    return ['--interface', 'lo', '--mac-addr', '52:54:00:00:00:02']


class Pasta:
    """Joins the network namespace of a process to this machine's network, and the app's port to ours."""

    def __init__(self, guest_pid, port, pid_file):
        self.port = port
        self.pid_file = pid_file
        self.errors = os.memfd_create('pasta')
        if os.path.exists(pid_file):
            os.unlink(pid_file)
        command = [
            *kernel.DIES_WITH_PARENT, 'pasta', '--foreground', '--quiet', '--pid', pid_file, '--no-netns-quit',
            '--config-net', '--ns-ifname', 'eth0', *_interface_words(),
            '--address', GUEST_IPV4, '--netmask', '30', '--gateway', GATEWAY_IPV4,
            '--no-dhcp', '--no-dhcpv6', '--no-ndp', '--no-ra', '--no-map-gw',
            '--tcp-ports', f'{port["hostAddress"]}/{port["hostPort"]}:{port["guestPort"]}',
            '--udp-ports', 'none', '--tcp-ns', 'none', '--udp-ns', 'none',
            *(['--runas', '0'] if os.geteuid() == 0 else []),
            str(guest_pid),
        ]  # fmt: skip
        self.process = subprocess.Popen(
            command,
            stdin=subprocess.DEVNULL,
            stdout=subprocess.DEVNULL,
            stderr=self.errors,
        )

    def wait_until_ready(self):
        # pasta writes its pid file when the guest's network is set up.
        while not os.path.exists(self.pid_file) or os.path.getsize(self.pid_file) == 0:
            if self.process.poll() is not None:
                raise Problem(self._failure())
            time.sleep(0.002)

    def _failure(self):
        os.lseek(self.errors, 0, os.SEEK_SET)
        said = os.read(self.errors, 4096).decode(errors='replace')
        if 'Failed to bind' in said:
            return f'{self.port["hostAddress"]}:{self.port["hostPort"]}: address already in use'
        return f'pasta: {said.strip() or f"exit {self.process.returncode}"}'

    def stop(self):
        self.process.kill()
        self.process.wait()
