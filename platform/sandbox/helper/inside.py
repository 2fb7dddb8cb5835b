"""Starts a guest's processes from within its namespaces, as its root but outside of its files."""

import json
import os
import select
import signal
import socket
import subprocess

import call_filter
import guest_ids
import kernel
import memory_limit
import mounts
import network
import restrictions
from problem import Problem
from quotas import Quotas
from resolver import receive

GUEST_ROOT_CAPABILITIES = ('CHOWN', 'DAC_OVERRIDE', 'FOWNER', 'FSETID', 'KILL', 'SETGID', 'SETUID')
# They tell about the whole machine, not about the guest.
HIDDEN_IN_PROC = ('kcore', 'keys', 'key-users', 'sched_debug', 'timer_list', 'kallsyms', 'sysrq-trigger')

MAX_MOUNTS = 250


def run(plan, volumes, host_addresses, agent, link):
    """Lives as long as the guest, and returns its exit code; `link` is the socket to the supervisor."""
    for number in (signal.SIGTERM, signal.SIGUSR1):
        signal.signal(number, signal.SIG_DFL)
    try:
        socket.send_fds(link, [b'resolver'], network.open_resolver_sockets())
        write_setting('/proc/sys/net/ipv4/ping_group_range', f'0 {guest_ids.GUEST_IDS - 1}')
        # A user namespace of its own would give a guest process capabilities, and so much more of the kernel.
        write_setting('/proc/sys/user/max_user_namespaces', '0')
        # The kernel counts inotify use against the person's user id, whose own programs need it too.
        write_setting('/proc/sys/user/max_inotify_instances', '64')
        write_setting('/proc/sys/user/max_inotify_watches', str(watches_of_this_machine() // 4))
        rules = network.ruleset(plan['network']['policy'], plan['network']['maxConnections'])
        network.apply_rules(rules + network.host_address_rules(host_addresses))
        message, trees, _, _ = socket.recv_fds(link, 4096, MAX_MOUNTS)
        if not message:
            # The supervisor gave up, and tells why.
            return
        held = json.loads(message)
        kernel.keep_mounts_inside()
        trees = trees or mounts.gather(plan, volumes)
        quotas = Quotas(plan, disk=os.dup(trees[1]))
        system, folders = mounts.assemble(plan, trees)
        guest, information = start_guest(agent, plan['memoryMib'], system, folders)
    except (Problem, OSError) as error:
        tell(link, str(error).encode())
        # If this end closed with messages unread, the supervisor would get a reset in place of the reason.
        while receive(link):
            pass
        return
    tell(link, information)
    init = json.loads(information)['child-pid']
    if 'memory' not in held:
        memory_limit.enforce(init, plan['memoryMib'])
    ended = os.pidfd_open(guest.pid)
    watched = [link, ended]
    rules = b''
    while True:
        wait = network.SECONDS_TO_RETRY if rules else quotas.seconds_to_next()
        ready = select.select(watched, [], [], wait)[0]
        if ended in ready:
            break
        if ready and not (rules := receive(link)):
            # The supervisor gave up, or was killed. Killing this process instead could orphan a starting bubblewrap.
            watched.remove(link)
            send_signal(init, signal.SIGKILL)
        if rules:
            try:
                network.apply_rules(rules.decode())
                rules = b''
            except (Problem, OSError):
                # The earlier rules still hold; these are tried again.
                pass
        if quotas.seconds_to_next() == 0 and quotas.are_outgrown():
            send_signal(init, signal.SIGUSR1)
    exit_code = guest.wait()
    mounts.release(volumes)
    return exit_code


def send_signal(pid, number):
    try:
        os.kill(pid, number)
    except ProcessLookupError:
        pass


def tell(link, message):
    try:
        link.send(message)
    except OSError:
        # The supervisor is gone, as the next look at the link shows.
        pass


def start_guest(agent, memory_mib, system, folders):
    """Returns bubblewrap's process, and what it tells about pid 1 of the guest."""
    agent_program, agent_sockets = agent
    write_setting('/proc/self/oom_score_adj', '500')
    information_read, information_write = os.pipe()
    settings = {
        'sockets': agent_sockets,
        'maxProcesses': restrictions.MAX_TASKS,
        'appFilter': call_filter.program(call_filter.FOR_THE_APP).hex(),
    }
    files = [
        memory_file(content)
        for content in (
            agent_program,
            json.dumps(settings).encode(),
            call_filter.program(call_filter.FOR_EVERYBODY),
            memory_limit.meminfo(memory_mib),
        )
    ]
    program, program_settings, closed_calls, meminfo = map(str, files)
    capabilities = [word for name in GUEST_ROOT_CAPABILITIES for word in ('--cap-add', f'CAP_{name}')]
    command = [
        'bwrap', '--unshare-pid', '--unshare-ipc', '--unshare-uts', '--unshare-cgroup-try', '--hostname', 'quorlin',
        '--new-session', '--die-with-parent', '--as-pid-1', '--info-fd', str(information_write),
        '--seccomp', closed_calls, '--cap-drop', 'ALL', *capabilities,
        *system,
        '--proc', '/proc', *hide_in_proc(),
        '--perms', '444', '--ro-bind-data', meminfo, '/proc/meminfo', '--remount-ro', '/proc',
        '--dev', '/dev', *small_tmpfs('/dev/shm', '1777'), '--remount-ro', '/dev',
        *small_tmpfs('/run', '755'), '--perms', '1777', '--dir', '/run/lock',
        '--ro-bind-data', program, '/run/agent.py', '--ro-bind-data', program_settings, '/run/agent.json',
        *small_tmpfs('/var/tmp', '1777'),
        *folders,
        '--clearenv', '--setenv', 'PATH', '/usr/sbin:/usr/bin:/sbin:/bin', '--chdir', '/',
        # Isolated and without site packages: nothing that an app planted runs as the guest's root.
        '--', '/usr/bin/python3', '-IS', '/run/agent.py', '/run/agent.json',
    ]  # fmt: skip
    inherited = (information_write, *files, *agent_sockets)
    # The kernel drops a signal to pid 1 that has no handler yet, unless it is blocked. The agent unblocks this one.
    signal.pthread_sigmask(signal.SIG_BLOCK, [signal.SIGTERM])
    guest = subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, pass_fds=inherited)
    for descriptor in inherited:
        os.close(descriptor)
    with open(information_read, 'rb') as pipe:
        information = pipe.read()
    if not information:
        raise Problem(f'bubblewrap could not start the guest (exit {guest.wait()}).')
    return guest, information


def small_tmpfs(path, mode):
    return ['--size', str(64 * 1024 * 1024), '--perms', mode, '--tmpfs', path]


def hide_in_proc():
    for name in HIDDEN_IN_PROC:
        if os.path.exists(f'/proc/{name}'):
            yield from ('--ro-bind', '/dev/null', f'/proc/{name}')


def memory_file(content):
    descriptor = os.memfd_create('guest')
    os.write(descriptor, content)
    os.lseek(descriptor, 0, os.SEEK_SET)
    return descriptor


def watches_of_this_machine():
    with open('/proc/sys/fs/inotify/max_user_watches') as file:
        return int(file.read())


def write_setting(path, value):
    with open(path, 'w') as file:
        file.write(value)
