"""Which system calls a guest's processes don't get, as seccomp filters."""

import os
import struct

ALLOW, REFUSE = 0x7FFF0000, 0x00050000
LOAD, JUMP, EQUAL, ANY_BIT, AT_LEAST, RETURN = 0x20, 0x05, 0x15, 0x45, 0x35, 0x06
EPERM, EINVAL, ENOSYS, EAFNOSUPPORT = 1, 22, 38, 97

MACHINE = os.uname().machine
ARCHITECTURE = {'x86_64': 0xC000003E, 'aarch64': 0xC00000B7}[MACHINE]
X32_NUMBERS = 0x40000000

# A call's numbers on x86-64 and on ARM; None where it doesn't exist.
# The key calls would reach the person's kernel keyring, since the app runs with their user id. The others are
# attack surface that apps don't need. All fail with ENOSYS.
CLOSED_CALLS = {
    'add_key': (248, 217), 'request_key': (249, 218), 'keyctl': (250, 219), 'syslog': (103, 116),
    'bpf': (321, 280), 'perf_event_open': (298, 241), 'userfaultfd': (323, 282), 'fanotify_init': (300, 262),
    'io_uring_setup': (425, 425), 'io_uring_enter': (426, 426), 'io_uring_register': (427, 427),
    'kexec_load': (246, 104), 'kexec_file_load': (320, 294), 'init_module': (175, 105),
    'finit_module': (313, 273), 'delete_module': (176, 106), 'open_by_handle_at': (304, 265),
    'quotactl': (179, 60), 'acct': (163, 89), 'kcmp': (312, 272), 'unshare': (272, 97), 'setns': (308, 268),
    'mount': (165, 40), 'umount2': (166, 39), 'pivot_root': (155, 41), 'open_tree': (428, 428),
    'move_mount': (429, 429), 'fsopen': (430, 430), 'fsconfig': (431, 431), 'fsmount': (432, 432),
    'fspick': (433, 433), 'mount_setattr': (442, 442), 'quotactl_fd': (443, 443), 'open_tree_attr': (467, 467),
}  # fmt: skip

# Address families: Unix, IPv4, IPv6 and netlink.
COMMON_FAMILIES = (1, 2, 10, 16)
# The default, ICMP, TCP, UDP and ICMPv6; of netlink: socket lists, device events and generic ones.
COMMON_PROTOCOLS = (0, 1, 6, 17, 58, 4, 15, 16)
SET_LEASE = 1024
MAKES_FILE = 0o100 | 0o20000000
OWNERS_RIGHTS = 0o6000


def _argument_is(place, value):
    return [(LOAD, 0, 0, 16 + 8 * place), (EQUAL, 1, 0, value), (RETURN, 0, 0, ALLOW)]


def _argument_has(place, bits):
    return [(LOAD, 0, 0, 16 + 8 * place), (ANY_BIT, 1, 0, bits), (RETURN, 0, 0, ALLOW)]


def _is_rare_socket():
    protocols = [line for value in COMMON_PROTOCOLS for line in ((EQUAL, 0, 1, value), (RETURN, 0, 0, ALLOW))]
    protocols.insert(0, (LOAD, 0, 0, 16 + 8 * 2))
    # A common family goes on with the protocol, any other skips that.
    families = [(EQUAL, steps, 0, value) for steps, value in enumerate(COMMON_FAMILIES, 1)]
    return [(LOAD, 0, 0, 16), *reversed(families), (JUMP, 0, 0, len(protocols)), *protocols]


# What no process of a guest gets: each call's numbers, the error and the tests that must all hold.
FOR_EVERYBODY = [
    *((numbers, ENOSYS, []) for numbers in CLOSED_CALLS.values()),
    # Other families reach past the network namespace, to the machine around this one for example. For rare
    # protocols the machine would load drivers that it never needed.
    ((41, 198), EAFNOSUPPORT, _is_rare_socket()),
    # A lease on a file of the app would make the host wait when it opens it.
    ((72, 25), EINVAL, _argument_is(1, SET_LEASE)),
]

# What the app's user doesn't get: a set-user-id file in a shared folder would run as the person outside.
FOR_THE_APP = [
    ((90, None), EPERM, _argument_has(1, OWNERS_RIGHTS)),
    ((91, 52), EPERM, _argument_has(1, OWNERS_RIGHTS)),
    ((268, 53), EPERM, _argument_has(2, OWNERS_RIGHTS)),
    ((452, 452), EPERM, _argument_has(2, OWNERS_RIGHTS)),
    ((85, None), EPERM, _argument_has(1, OWNERS_RIGHTS)),
    ((133, None), EPERM, _argument_has(1, OWNERS_RIGHTS)),
    ((259, 33), EPERM, _argument_has(2, OWNERS_RIGHTS)),
    ((2, None), EPERM, _argument_has(1, MAKES_FILE) + _argument_has(2, OWNERS_RIGHTS)),
    ((257, 56), EPERM, _argument_has(2, MAKES_FILE) + _argument_has(3, OWNERS_RIGHTS)),
    # Its mode is behind a pointer, which seccomp can't follow.
    ((437, 437), ENOSYS, []),
]


def program(refusals):
    # Calls of another instruction set have other numbers, so they are refused as a whole.
    lines = [(LOAD, 0, 0, 4), (EQUAL, 1, 0, ARCHITECTURE), (RETURN, 0, 0, REFUSE | ENOSYS)]
    lines += [(LOAD, 0, 0, 0), (AT_LEAST, 0, 1, X32_NUMBERS), (RETURN, 0, 0, REFUSE | ENOSYS)]
    for numbers, error, tests in refusals:
        number = numbers[0 if MACHINE == 'x86_64' else 1]
        if number is not None:
            lines += [(EQUAL, 0, len(tests) + 1, number), *tests, (RETURN, 0, 0, REFUSE | error)]
    lines.append((RETURN, 0, 0, ALLOW))
    return b''.join(struct.pack('HBBI', *line) for line in lines)
