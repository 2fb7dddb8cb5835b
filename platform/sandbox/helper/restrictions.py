"""How much of this machine a guest may use."""

import os
import random
import resource
import subprocess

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
        # cgroup v2 allows no group below one that has processes itself, so ours stands at the top.
        parent = f'{CONTROL_GROUPS}/{controllers}{own}' if controllers else CONTROL_GROUPS
        group = f'{parent}/quorlin-{name}'
        try:
            # Beside cgroup v1, the v2 hierarchy is mounted elsewhere and has no controllers.
            if not kinds or not (controllers or os.path.exists(f'{CONTROL_GROUPS}/cgroup.controllers')):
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
    scope = f'quorlin-{name}-{pid}.scope'
    call = [
        'busctl', '--user', '--timeout=2', 'call', 'org.freedesktop.systemd1', '/org/freedesktop/systemd1',
        'org.freedesktop.systemd1.Manager', 'StartTransientUnit', 'ssa(sv)a(sa(sv))',
        scope, 'fail', 4, *properties, 0,
    ]  # fmt: skip
    try:
        subprocess.run([str(word) for word in call], stdin=subprocess.DEVNULL, capture_output=True)
    except FileNotFoundError:
        return set()
    with open(f'/proc/{pid}/cgroup') as lines:
        groups = [line.rstrip('\n').removeprefix('0::') for line in lines if line.endswith(f'/{scope}\n')]
    # systemd creates the scope even when no controllers are delegated to the user.
    kinds = ('memory', 'cpu', 'pids')
    return {kind for group in groups for kind in kinds if os.path.exists(f'{CONTROL_GROUPS}{group}/{kind}.max')}


def confine_without_groups(pid, held, cpus):
    """Puts the process, whose children start the guest, under what no control group holds."""
    try:
        # This turns off piped core dumps; with 0 the machine's crash handler would still run.
        resource.prlimit(pid, resource.RLIMIT_CORE, (1, 1))
    except PermissionError:
        # The person's own limit is 0, and only root may raise it.
        pass
    if 'cpu' not in held:
        usable = sorted(os.sched_getaffinity(pid))
        os.sched_setaffinity(pid, random.sample(usable, min(len(usable), cpus)))


def _write(path, value):
    with open(path, 'r+') as file:
        file.write(str(value))
