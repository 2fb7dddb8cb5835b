"""What a guest's processes may take from this machine and ask of its kernel."""

import os
import random
import struct
import subprocess

# Keys belong to the person, whose id the app's processes share; the rest are doors into the kernel that apps
# don't need. A program that asks hears that this kernel hasn't got them, and does without.
FORBIDDEN_CALLS = {
    'x86_64': {
        'add_key': 248, 'request_key': 249, 'keyctl': 250, 'bpf': 321, 'perf_event_open': 298,
        'userfaultfd': 323, 'io_uring_setup': 425, 'io_uring_enter': 426, 'io_uring_register': 427,
        'kexec_load': 246, 'kexec_file_load': 320, 'init_module': 175, 'finit_module': 313,
        'delete_module': 176, 'open_by_handle_at': 304, 'quotactl': 179, 'acct': 163, 'lookup_dcookie': 212,
        'fanotify_init': 300, 'kcmp': 312, 'unshare': 272, 'setns': 308, 'mount': 165, 'umount2': 166,
        'pivot_root': 155, 'open_tree': 428, 'move_mount': 429, 'fsopen': 430, 'fsmount': 432,
        'mount_setattr': 442,
    },
    'aarch64': {
        'add_key': 217, 'request_key': 218, 'keyctl': 219, 'bpf': 280, 'perf_event_open': 241,
        'userfaultfd': 282, 'io_uring_setup': 425, 'io_uring_enter': 426, 'io_uring_register': 427,
        'kexec_load': 104, 'kexec_file_load': 294, 'init_module': 105, 'finit_module': 273,
        'delete_module': 106, 'open_by_handle_at': 265, 'quotactl': 60, 'acct': 89, 'lookup_dcookie': 18,
        'fanotify_init': 262, 'kcmp': 272, 'unshare': 97, 'setns': 268, 'mount': 40, 'umount2': 39,
        'pivot_root': 41, 'open_tree': 428, 'move_mount': 429, 'fsopen': 430, 'fsmount': 432,
        'mount_setattr': 442,
    },
}  # fmt: skip
AUDIT_ARCHITECTURE = {'x86_64': 0xC000003E, 'aarch64': 0xC00000B7}
ENOSYS = 38


def system_call_filter():
    """The filter as the kernel's packet filter program: look at the call's number, refuse or allow."""
    load, equal, at_least, give = 0x20, 0x15, 0x35, 0x06
    allow, refuse = 0x7FFF0000, 0x00050000 | ENOSYS
    machine = os.uname().machine
    numbers = sorted(FORBIDDEN_CALLS[machine].values())
    # Calls of another instruction set have other numbers, so they are refused as a whole.
    program = [(load, 0, 0, 4), (equal, 1, 0, AUDIT_ARCHITECTURE[machine]), (give, 0, 0, refuse), (load, 0, 0, 0)]
    foreign_numbers = 0x40000000
    program.append((at_least, len(numbers) + 1, 0, foreign_numbers))
    program += [(equal, len(numbers) - place, 0, number) for place, number in enumerate(numbers)]
    program += [(give, 0, 0, allow), (give, 0, 0, refuse)]
    return b''.join(struct.pack('HBBI', *line) for line in program)


MAX_TASKS = 2048
CONTROL_GROUPS = '/sys/fs/cgroup'


def confine(pid, name, cpus, memory_mib):
    """Puts the process and its children to come under the limits, in control groups where this user may.

    Returns the groups to remove after the end, and the names of the limits that they hold.
    """
    memory, share = memory_mib * 1024 * 1024, int(cpus * 100_000)
    if os.geteuid() != 0:
        return [], _ask_session_manager(pid, name, cpus, memory)
    files = {
        'memory': {'memory.limit_in_bytes': memory},
        'cpu': {'cpu.cfs_period_us': 100_000, 'cpu.cfs_quota_us': share},
        'pids': {'pids.max': MAX_TASKS},
        '': {'memory.max': memory, 'cpu.max': f'{share} 100000', 'pids.max': MAX_TASKS},
    }
    groups, held = [], set()
    with open('/proc/self/cgroup') as lines:
        hierarchies = [line.rstrip('\n').split(':', 2)[1:] for line in lines]
    for controllers, own in hierarchies:
        kinds = [kind for kind in controllers.split(',') if kind in files]
        # Version 2 allows no group below one that has processes itself, so ours stands at the top.
        parent = f'{CONTROL_GROUPS}/{controllers}{own}' if controllers else CONTROL_GROUPS
        group = f'{parent}/quorlin-{name}'
        try:
            if not kinds:
                continue
            if not controllers:
                _write(f'{parent}/cgroup.subtree_control', '+memory +cpu +pids')
            os.makedirs(group, exist_ok=True)
            groups.append(group)
            for kind in kinds:
                for file, value in files[kind].items():
                    _write(f'{group}/{file}', value)
            _write(f'{group}/cgroup.procs', pid)
            held |= set(kinds) if controllers else {'memory', 'cpu', 'pids'}
        except OSError:
            continue
    return groups, held


def _ask_session_manager(pid, name, cpus, memory):
    """Ordinary users have no control groups of their own, but systemd makes them some."""
    properties = ['PIDs', 'au', 1, pid, 'MemoryMax', 't', memory, 'TasksMax', 't', MAX_TASKS]
    properties += ['CPUQuotaPerSecUSec', 't', int(cpus * 1_000_000)]
    call = [
        'busctl', '--user', '--timeout=2', 'call', 'org.freedesktop.systemd1', '/org/freedesktop/systemd1',
        'org.freedesktop.systemd1.Manager', 'StartTransientUnit', 'ssa(sv)a(sa(sv))',
        f'quorlin-{name}-{pid}.scope', 'fail', 4, *properties, 0,
    ]  # fmt: skip
    try:
        done = subprocess.run([str(word) for word in call], stdin=subprocess.DEVNULL, capture_output=True)
    except FileNotFoundError:
        return set()
    return {'memory', 'cpu', 'pids'} if done.returncode == 0 else set()


def own_limits(held, cpus, memory_mib):
    """What the guest's processes carry themselves where no control group holds them."""
    limits = {'RLIMIT_NPROC': MAX_TASKS}
    if 'memory' not in held:
        # Not the address space: Node reserves far more of it than it ever uses.
        limits['RLIMIT_DATA'] = memory_mib * 1024 * 1024
    if 'cpu' not in held:
        usable = sorted(os.sched_getaffinity(0))
        os.sched_setaffinity(0, random.sample(usable, min(len(usable), max(1, round(cpus)))))
    return limits


def _write(path, value):
    with open(path, 'w') as file:
        file.write(str(value))
