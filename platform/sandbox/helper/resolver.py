"""Answers the guest's name look-ups with this machine's resolver.

A name of the internet that suddenly stands for an address in the local network is how a page reaches a
router or a printer behind the visitor's back: such answers are refused.
"""

import ipaddress
import math
import os
import selectors
import socket
import struct
import time

import network

REFUSED, NOT_IMPLEMENTED, SERVER_FAILED = 5, 4, 2
# Of the flags: that this is an answer, and which operation it asks for; a look-up has neither.
NO_LOOK_UP = 0xF800
MAX_PENDING = 256
# For a name server that has left the last question open: a program that asks again and again is soon told that there
# is no network.
SECONDS_FOR_SILENT = 1
LOCAL_ENDINGS = ('local', 'lan', 'home', 'internal', 'intranet', 'corp', 'home.arpa', 'localdomain')

_LOCAL_NETWORK = [
    ipaddress.ip_network(text)
    for group in ('loopback', 'private', 'link-local', 'reserved')
    for family in network.GROUPS[group]
    for text in family
]


def host_resolvers():
    """The name servers and the search domains of this machine, as they are now."""
    servers, domains = [], []
    try:
        with open('/etc/resolv.conf', errors='replace') as file:
            for fields in map(str.split, file):
                if fields[:1] == ['nameserver'] and len(fields) > 1:
                    servers.append(fields[1])
                elif fields and fields[0] in ('search', 'domain'):
                    domains = [one.strip('.').lower() for one in fields[1:]]
    except OSError:
        pass
    return servers or ['127.0.0.1'], domains


def _skip_name(message, at):
    while message[at]:
        if message[at] >= 0xC0:
            return at + 2
        at += 1 + message[at]
    return at + 1


def question_name(message):
    labels, at = [], 12
    while message[at]:
        labels.append(message[at + 1 : at + 1 + message[at]].decode('ascii', 'replace').lower())
        at += 1 + message[at]
    return '.'.join(labels)


def answer_addresses(message):
    questions, answers = struct.unpack_from('>HH', message, 4)
    at = 12
    for _ in range(questions):
        at = _skip_name(message, at) + 4
    found = []
    for _ in range(answers):
        at = _skip_name(message, at)
        kind, _, _, length = struct.unpack_from('>HHIH', message, at)
        data = message[at + 10 : at + 10 + length]
        if (kind, length) in ((1, 4), (28, 16)):
            found.append(ipaddress.ip_address(data))
        at += 10 + length
    return found


def is_rebinding(message, domains, host_addresses):
    """Whether the answer leads a name from outside into the local network, or any name to this machine."""
    name = question_name(message)
    local = '.' not in name or any(name == end or name.endswith(f'.{end}') for end in (*LOCAL_ENDINGS, *domains))
    for address in answer_addresses(message):
        address = getattr(address, 'ipv4_mapped', None) or address
        if str(address) in host_addresses:
            return True
        if not local and any(address in one for one in _LOCAL_NETWORK if one.version == address.version):
            return True
    return False


def failure(query, code):
    flags = struct.unpack_from('>H', query, 2)[0]
    question = query[12 : _skip_name(query, 12) + 4]
    return query[:2] + struct.pack('>HHHHH', 0x8080 | (flags & 0x7900) | code, 1, 0, 0, 0) + question


def guarded(work):
    """Guests send what they like and hang up when they like; the others' answers must still come."""

    def run():
        try:
            work()
        except (OSError, IndexError, struct.error):
            pass

    return run


def receive(source):
    """Nothing when the other side has closed, however it did so."""
    try:
        return source.recv(65535)
    except OSError:
        return b''


class Resolver:
    """Both sides are datagrams; a truncated answer makes the guest ask again over TCP, one query each."""

    def __init__(self, selector, guest_datagrams, guest_listener, options, host_addresses):
        self.selector = selector
        self.options = options
        self.host_addresses = host_addresses
        self.pending = {}
        self.turn = 0
        self.silent = set()
        self.guest_datagrams = guest_datagrams
        guest_datagrams.setblocking(False)
        guest_listener.setblocking(False)
        selector.register(guest_datagrams, 1, guarded(self.on_datagram))
        selector.register(guest_listener, 1, guarded(lambda: self.on_connection(guest_listener)))

    def on_datagram(self):
        query, asker = self.guest_datagrams.recvfrom(4096)
        self.ask(query, socket.SOCK_DGRAM, lambda answer: self.guest_datagrams.sendto(answer, asker))

    def on_connection(self, listener):
        connection, _ = listener.accept()
        connection.setblocking(False)
        received = bytearray()

        def reply(answer):
            # It fits into the socket's buffer, or the guest doesn't read: its own loss.
            connection.send(struct.pack('>H', len(answer)) + answer)
            connection.close()

        def on_data():
            data = receive(connection)
            received.extend(data)
            whole = len(received) >= 2 and len(received) >= 2 + struct.unpack_from('>H', received)[0]
            if not data or whole:
                self.forget(connection)
                if whole:
                    self.ask(bytes(received[2:]), socket.SOCK_STREAM, reply)
                else:
                    connection.close()

        self.watch(connection, on_data, connection.close)

    def watch(self, source, on_data, on_late, events=selectors.EVENT_READ, most_seconds=math.inf):
        if len(self.pending) >= MAX_PENDING:
            on_late()
            return
        seconds = min(self.options['queryTimeoutMs'] / 1000, most_seconds)
        self.pending[source] = (time.monotonic() + seconds, on_late)
        self.selector.register(source, events, guarded(on_data))

    def forget(self, source):
        if self.pending.pop(source, None):
            self.selector.unregister(source)

    def ask(self, query, kind, reply):
        # Both raise for a truncated query.
        question_name(query)
        struct.unpack_from('>HH', query, _skip_name(query, 12))
        # The name server trusts this machine, and might take a change of its names from it.
        if struct.unpack_from('>H', query, 2)[0] & NO_LOOK_UP:
            reply(failure(query, NOT_IMPLEMENTED))
            return
        servers, domains = host_resolvers()
        server = servers[self.turn % len(servers)]
        # A random query id of our own: the guest's might be guessed by someone who forges answers.
        own = os.urandom(2)
        upstream = socket.socket(socket.AF_INET6 if ':' in server else socket.AF_INET, kind)
        upstream.setblocking(False)
        received = bytearray()

        def finish(answer):
            self.forget(upstream)
            upstream.close()
            try:
                reply(answer)
            except OSError:
                pass

        def on_data():
            data = receive(upstream)
            received.extend(data)
            message = bytes(received)
            if kind == socket.SOCK_STREAM and data:
                if len(message) < 2 or len(message) < 2 + struct.unpack_from('>H', message)[0]:
                    return
                message = message[2:]
            if message[:2] == own or not data:
                self.silent.discard((server, kind))
                finish(self.judged(query, message, domains))

        def on_connected():
            own_query = own + query[2:]
            try:
                upstream.send(own_query if kind == socket.SOCK_DGRAM else struct.pack('>H', len(query)) + own_query)
            except OSError:
                finish(failure(query, SERVER_FAILED))
                return
            self.selector.modify(upstream, selectors.EVENT_READ, guarded(on_data))

        def on_late():
            # The guest asks again; another server may know.
            self.turn += 1
            self.silent.add((server, kind))
            finish(failure(query, SERVER_FAILED))

        # A server that is silent over TCP must hold up neither other look-ups nor the guest's end.
        upstream.connect_ex((server, 53))
        patience = SECONDS_FOR_SILENT if (server, kind) in self.silent else math.inf
        self.watch(upstream, on_connected, on_late, selectors.EVENT_WRITE, patience)

    def judged(self, query, answer, domains):
        try:
            if self.options['rebindProtection'] and is_rebinding(answer, domains, self.host_addresses()):
                return failure(query, REFUSED)
        except (IndexError, struct.error):
            return failure(query, SERVER_FAILED)
        return query[:2] + answer[2:]

    def seconds_to_next(self):
        return max(0, min(at for at, _ in self.pending.values()) - time.monotonic()) if self.pending else None

    def drop_late(self):
        now = time.monotonic()
        for source, (at, on_late) in list(self.pending.items()):
            if at <= now:
                self.forget(source)
                on_late()
