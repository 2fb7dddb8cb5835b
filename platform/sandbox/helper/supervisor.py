"""Holds one guest from this machine's side: starts it, serves it, and takes everything down in order."""

import json
import os
import select
import selectors
import signal
import socket
import zlib

import guest_ids
import inside
import kernel
import measurement
import mounts
import network
import restrictions
from problem import Problem
from resolver import Resolver


class Supervisor:
    def __init__(self):
        """Comes before the plan: no guest waits for what is made here."""
        self.selector = selectors.DefaultSelector()
        self.volumes = mounts.Volumes(with_kernel=os.geteuid() == 0)
        # Watched from before the first look: one that comes while the guest starts must be closed too.
        self.address_watch = network.watch_host_addresses()
        self.addresses = network.host_addresses()
        self.addresses_changed = False
        self.file_owners = mounts.file_owners() if os.geteuid() == 0 else None
        # Pids by role. They go into running.json, so that they can be ended if this process is killed.
        self.processes = {}
        self.link, self.inner_link = socket.socketpair(socket.AF_UNIX, socket.SOCK_SEQPACKET)
        self.pasta = None
        self.groups = []
        self.made_folders = []
        self.detached = False
        # No process of the guest is left. What still takes time is its data on the way to the disk.
        self.is_empty = False

    def run(self, plan, agent_program, agent_sockets):
        self.plan = plan
        self.agent = (agent_program, agent_sockets)
        self.running_file = f'{plan["folder"]}/running.json'
        if select.select([self.address_watch], [], [], 0)[0]:
            self.addresses = network.host_addresses()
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
            # Who asked for the start hears of it; when the guest was running, only the log tells.
            self.tell({'error': str(error)})
            log(error)
        finally:
            self.take_down()
            for folder in self.made_folders:
                remove_folder(folder)
            os.unlink(self.running_file)

    def start(self):
        kernel.join_new_session_keyring()

        def run_inside():
            # With a copy of this end, the inner process would not notice that the supervisor was killed.
            self.link.close()
            return inside.run(self.plan, self.volumes, self.addresses, self.agent, self.inner_link)

        self.processes['inner'] = guest_ids.enter_namespaces(
            run_inside, kernel.CLONE_NEWNS | kernel.CLONE_NEWNET, dies_with_parent=False
        )
        self.inner_link.close()
        # With these copies open, the host would see no end of file when the agents end.
        for descriptor in self.agent[1]:
            os.close(descriptor)
        pid_file = f'{self.plan["folder"]}/pasta.pid'
        self.pasta = network.Pasta(self.processes['inner'], self.plan['port'], pid_file)
        self.processes['pasta'] = self.pasta.process.pid
        cpus, memory = self.plan['cpus'], self.plan['memoryMib']
        inner = self.processes['inner']
        # Guests of the same name in two homes must not share their limits.
        group = f'{self.plan["name"]}-{zlib.crc32(os.fsencode(self.plan["folder"])):08x}'
        self.groups, held = restrictions.confine(inner, group, cpus, memory)
        self.limits = sorted(held)
        restrictions.confine_without_groups(inner, held, cpus)
        limits = json.dumps(self.limits).encode()
        if os.geteuid() == 0:
            kernel.unshare(kernel.CLONE_NEWNS)
            kernel.keep_mounts_inside()
            with open(f'/proc/{self.processes["inner"]}/ns/user') as namespace:
                trees = mounts.gather(self.plan, self.volumes, self.file_owners, namespace.fileno())
            try:
                socket.send_fds(self.link, [limits], trees)
            finally:
                # Also when a stop has closed the link: an open tree keeps its disk in use, whose end is waited for.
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
        ended = os.pidfd_open(self.processes['inner'])
        self.selector.register(self.address_watch, 1, self.on_address_change)
        self.selector.register(0, 1, self.on_order)
        self.selector.register(ended, 1, None)
        self.end_network_with_guest()
        while True:
            wait = network.SECONDS_TO_RETRY if self.addresses_changed else self.resolver.seconds_to_next()
            for key, _ in self.selector.select(wait):
                if key.fd == ended:
                    return
                # An earlier callback of this round may have closed it, and opened another with its number.
                if self.selector.get_map().get(key.fd) is key:
                    key.data()
            self.resolver.drop_late()
            if self.addresses_changed:
                self.close_new_addresses()

    def on_address_change(self):
        self.addresses_changed = True
        try:
            self.address_watch.recv(65536)
        except OSError:
            # So many changes at once that some were dropped; the list below has them all.
            pass

    def close_new_addresses(self):
        try:
            addresses = network.host_addresses()
        except (Problem, OSError):
            # The next round tries again.
            return
        self.addresses_changed = False
        if addresses != self.addresses:
            self.addresses = addresses
            self.link.send(network.host_address_rules(addresses).encode())

    def end_network_with_guest(self):
        """pasta takes as long to end as the disks, so it ends beside them, once the guest has no process left."""
        try:
            empty = os.pidfd_open(self.processes['init'])
        except ProcessLookupError:
            return

        def end():
            self.selector.unregister(empty)
            self.is_empty = True
            self.note_end()
            if self.pasta:
                self.pasta.process.kill()

        self.selector.register(empty, 1, end)

    def on_order(self):
        order = os.read(0, 64)
        if order == b'measure\n':
            try:
                measured = measurement.of_guest(self.processes['init'])
            except OSError:
                # The guest has just ended, as the next round shows.
                measured = {}
            self.tell({'measured': measured})
        elif order == b'detach\n':
            self.detached = True
        elif not order:
            self.selector.unregister(0)
            # The host process is gone, and with it everyone who could use the guest.
            if not self.detached:
                self.end_guest(signal.SIGTERM)

    def end_guest(self, how):
        self.note_end()
        if 'init' in self.processes:
            inside.send_signal(self.processes['init'], how)
        else:
            # The inner process ends a half-started guest when the link closes.
            self.link.shutdown(socket.SHUT_RDWR)

    def note_end(self):
        try:
            self.note('writing' if self.is_empty else 'draining')
        except OSError:
            # The disk is full, and the earlier note stays.
            pass

    def take_down(self):
        if 'inner' in self.processes:
            self.end_guest(signal.SIGKILL)
            _, status = os.waitpid(self.processes['inner'], 0)
            if status != 0:
                log(f'The guest ended with exit code {os.waitstatus_to_exitcode(status)}.')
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
            'madeFolders': [*self.made_folders, *self.groups],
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


def log(text):
    try:
        os.write(2, f'{text}\n'.encode(errors='replace'))
    except OSError:
        # The disk may be full, and what follows must happen all the same.
        pass


def process_identity(pid):
    """The start time tells a process from a later one with the same pid; None when it is gone."""
    try:
        with open(f'/proc/{pid}/stat') as file:
            return {'pid': pid, 'started': int(file.read().rpartition(') ')[2].split()[19])}
    except OSError:
        return None


def remove_folder(folder):
    try:
        os.rmdir(folder)
    except OSError:
        # Something was put there meanwhile: it stays.
        pass
