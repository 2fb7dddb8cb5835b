"""Runs one guest: builds its namespaces, mounts and network, and takes everything down in order."""

import json
import os
import select
import selectors
import signal
import socket
import subprocess

import call_filter
import guest_ids
import kernel
import measurement
import mounts
import network
import restrictions
from problem import Problem
from quotas import Quotas
from resolver import Resolver

GUEST_ROOT_CAPABILITIES = ('CHOWN', 'DAC_OVERRIDE', 'FOWNER', 'FSETID', 'KILL', 'SETGID', 'SETUID')
# They tell about the whole machine, not about the guest.
HIDDEN_IN_PROC = ('kcore', 'keys', 'key-users', 'sched_debug', 'timer_list', 'kallsyms', 'sysrq-trigger')

MAX_MOUNTS = 250
SMALL_TMPFS = 64 * 1024 * 1024


class Guest:
    def __init__(self, plan, agent_program, agent_socket):
        self.plan = plan
        self.agent_program = agent_program
        self.agent_socket = agent_socket
        self.selector = selectors.DefaultSelector()
        self.volumes = mounts.Volumes()
        self.addresses = network.host_addresses()
        self.running_file = f'{plan["folder"]}/running.json'
        # By name, those that must not outlive the guest, for whoever cleans up after this process.
        self.processes = {}
        self.pasta = None
        self.groups = []
        self.made_folders = []
        self.detached = False

    def run(self):
        signal.signal(signal.SIGTERM, lambda *_: self.end_guest(signal.SIGTERM))
        signal.signal(signal.SIGUSR1, lambda *_: self.end_guest(signal.SIGKILL))
        self.note('starting')
        try:
            self.made_folders = mounts.make_mount_points(self.plan['mounts'])
            self.note('starting')
            self.start()
            self.note('running')
            self.tell({'ready': True, 'limits': self.limits})
            self.serve()
        except (Problem, OSError) as error:
            self.tell({'error': str(error)})
        finally:
            self.take_down()
            for folder in self.made_folders:
                remove_folder(folder)
            os.unlink(self.running_file)

    def start(self):
        kernel.join_new_session_keyring()
        self.link, inner_link = socket.socketpair(socket.AF_UNIX, socket.SOCK_SEQPACKET)
        self.processes['inner'] = guest_ids.enter_namespaces(
            lambda: self.live_inside(inner_link), kernel.CLONE_NEWNS | kernel.CLONE_NEWNET
        )
        inner_link.close()
        self.agent_socket.close()
        pid_file = f'{self.plan["folder"]}/pasta.pid'
        self.pasta = network.Pasta(self.processes['inner'], self.plan['port'], pid_file)
        self.processes['pasta'] = self.pasta.process.pid
        cpus, memory = self.plan['cpus'], self.plan['memoryMib']
        self.groups, held = restrictions.confine(self.processes['inner'], self.plan['name'], cpus, memory)
        self.limits = sorted(held)
        limits = json.dumps(restrictions.own_limits(held, cpus, memory)).encode()
        if os.geteuid() == 0:
            kernel.unshare(kernel.CLONE_NEWNS)
            kernel.make_mounts_private()
            trees = mounts.gather(self.plan, self.volumes)
            socket.send_fds(self.link, [limits], trees)
            for tree in trees:
                os.close(tree)
        else:
            self.link.send(limits)
        message, descriptors, _, _ = socket.recv_fds(self.link, 4096, 2)
        if len(descriptors) != 2:
            raise Problem(message.decode() or 'The guest ended while it started.')
        self.pasta.wait_until_ready()
        message = self.link.recv(4096)
        if not message.startswith(b'{'):
            raise Problem(message.decode() or 'The guest ended while it started.')
        self.processes['init'] = json.loads(message)['child-pid']
        datagrams, listener = (socket.socket(fileno=one) for one in descriptors)
        self.resolver = Resolver(self.selector, datagrams, listener, self.plan['network'], lambda: self.addresses)

    def serve(self):
        watch = network.watch_host_addresses()
        ended = os.pidfd_open(self.processes['inner'])
        self.selector.register(watch, 1, lambda: self.on_new_addresses(watch))
        self.selector.register(0, 1, self.on_order)
        self.selector.register(ended, 1, None)
        while True:
            for key, _ in self.selector.select(self.resolver.seconds_to_next()):
                if key.fd == ended:
                    return
                # An earlier one of this round may have closed it.
                if key.fd in self.selector.get_map():
                    key.data()
            self.resolver.drop_late()

    def on_new_addresses(self, watch):
        try:
            watch.recv(65536)
        except OSError:
            # So many changes at once that some were dropped; the list below has them all.
            pass
        addresses = network.host_addresses()
        if addresses != self.addresses:
            self.addresses = addresses
            self.link.send(network.host_address_rules(addresses).encode())

    def on_order(self):
        order = os.read(0, 64)
        if order == b'measure\n':
            self.tell({'measured': measurement.of_guest(self.processes['init'])})
        elif order == b'detach\n':
            self.detached = True
        elif not order:
            self.selector.unregister(0)
            # The host process is gone, and with it everyone who could use the guest.
            if not self.detached:
                self.end_guest(signal.SIGTERM)

    def end_guest(self, how):
        self.note('draining')
        # While it starts there is no guest to ask yet.
        name, how = ('init', how) if 'init' in self.processes else ('inner', signal.SIGKILL)
        if name in self.processes:
            send_signal(self.processes[name], how)

    def take_down(self):
        if 'inner' in self.processes:
            self.end_guest(signal.SIGKILL)
            os.waitpid(self.processes['inner'], 0)
        if self.pasta:
            self.pasta.stop()
        self.volumes.wait_until_written()
        for group in self.groups:
            remove_folder(group)

    def note(self, phase):
        processes = {name: identity for name, pid in self.processes.items() if (identity := process_identity(pid))}
        note = {
            'phase': phase,
            'supervisor': process_identity(os.getpid()),
            'processes': processes,
            'madeFolders': self.made_folders,
            'loopDevices': self.volumes.loop_devices,
        }
        with open(f'{self.running_file}.new', 'w') as file:
            json.dump(note, file)
        os.replace(f'{self.running_file}.new', self.running_file)

    def tell(self, message):
        try:
            os.write(1, json.dumps(message).encode() + b'\n')
        except BrokenPipeError:
            pass

    def live_inside(self, link):
        """Runs as the guest's root in its namespaces, but outside of its processes and files."""
        signal.signal(signal.SIGTERM, signal.SIG_DFL)
        signal.signal(signal.SIGUSR1, signal.SIG_DFL)
        self.link.close()
        try:
            socket.send_fds(link, [b'resolver'], network.open_resolver_sockets())
            write_setting('/proc/sys/net/ipv4/ping_group_range', f'0 {guest_ids.GUEST_IDS - 1}')
            # A user namespace of its own would give a guest process rights that open the kernel's doors.
            write_setting('/proc/sys/user/max_user_namespaces', '0')
            rules = network.ruleset(self.plan['network']['policy'], self.plan['network']['maxConnections'])
            network.apply_rules(rules + network.host_address_rules(self.addresses))
            limits, trees, _, _ = socket.recv_fds(link, 4096, MAX_MOUNTS)
            kernel.make_mounts_private()
            system, mount_words = mounts.assemble(self.plan, trees or mounts.gather(self.plan, self.volumes))
            guest, information = self.start_guest(json.loads(limits), system, mount_words)
            link.send(information)
        except (Problem, OSError) as error:
            link.send(str(error).encode())
            return
        init = json.loads(information)['child-pid']
        quotas = Quotas(self.plan, lambda: send_signal(init, signal.SIGUSR1))
        ended = os.pidfd_open(guest.pid)
        while ended not in (ready := select.select([link, ended], [], [], quotas.seconds_to_next())[0]):
            if ready:
                network.apply_rules(link.recv(65536).decode())
            else:
                quotas.measure()
        guest.wait()
        mounts.release(self.volumes)

    def start_guest(self, limits, system, mount_words):
        write_setting('/proc/self/oom_score_adj', '500')
        information_read, information_write = os.pipe()
        program, closed_calls = (
            memory_file(content) for content in (self.agent_program, call_filter.program(call_filter.FOR_EVERYBODY))
        )
        agent = self.agent_socket.fileno()
        settings = {'limits': limits, 'appFilter': call_filter.program(call_filter.FOR_THE_APP).hex()}
        command = [
            'bwrap', '--unshare-pid', '--unshare-ipc', '--unshare-uts', '--unshare-cgroup-try',
            '--hostname', 'quorlin', '--new-session', '--die-with-parent', '--as-pid-1',
            '--info-fd', str(information_write), '--seccomp', str(closed_calls),
            '--cap-drop', 'ALL', *(word for name in GUEST_ROOT_CAPABILITIES for word in ('--cap-add', f'CAP_{name}')),
            *system,
            '--proc', '/proc', *hide_in_proc(), '--remount-ro', '/proc',
            '--dev', '/dev', '--size', str(SMALL_TMPFS), '--perms', '1777', '--tmpfs', '/dev/shm',
            '--remount-ro', '/dev',
            '--size', str(SMALL_TMPFS), '--tmpfs', '/run', '--perms', '1777', '--dir', '/run/lock',
            '--ro-bind-data', str(program), '/run/agent.py',
            '--size', str(SMALL_TMPFS), '--perms', '1777', '--tmpfs', '/var/tmp',
            *mount_words,
            '--clearenv', '--setenv', 'PATH', '/usr/sbin:/usr/bin:/sbin:/bin', '--chdir', '/',
            # Isolated and without site packages: nothing that an app planted runs as the guest's root.
            '--', '/usr/bin/python3', '-IS', '/run/agent.py', str(agent), json.dumps(settings),
        ]  # fmt: skip
        guest = subprocess.Popen(
            command, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL,
            pass_fds=(information_write, program, closed_calls, agent),
        )  # fmt: skip
        for descriptor in (information_write, program, closed_calls):
            os.close(descriptor)
        self.agent_socket.close()
        information = b''
        while piece := os.read(information_read, 4096):
            information += piece
        if guest.poll() is not None or not information:
            raise Problem(f'bubblewrap could not start the guest (exit {guest.wait()}).')
        return guest, information


def hide_in_proc():
    for name in HIDDEN_IN_PROC:
        if os.path.exists(f'/proc/{name}'):
            yield from ('--ro-bind', '/dev/null', f'/proc/{name}')


def memory_file(content):
    descriptor = os.memfd_create('guest')
    os.write(descriptor, content)
    os.lseek(descriptor, 0, os.SEEK_SET)
    return descriptor


def write_setting(path, value):
    with open(path, 'w') as file:
        file.write(value)


def process_identity(pid):
    """The start time tells a process from a later one of the same number; None when it is gone."""
    try:
        with open(f'/proc/{pid}/stat') as file:
            return {'pid': pid, 'started': int(file.read().rpartition(') ')[2].split()[19])}
    except OSError:
        return None


def send_signal(pid, number):
    try:
        os.kill(pid, number)
    except ProcessLookupError:
        pass


def remove_folder(folder):
    try:
        os.rmdir(folder)
    except OSError:
        # Something was put there meanwhile: it stays.
        pass
