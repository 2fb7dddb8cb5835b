"""Pid 1 of every guest: starts commands and reads files for the host, and reaps what is left behind.

It runs with the rights of the guest's root and no more, and speaks over the one socket that it inherits.
"""

import ctypes
import errno
import fcntl
import json
import os
import pwd
import resource
import selectors
import signal
import socket
import stat
import struct
import sys
import termios
import time

FRAME = struct.Struct('>IIB')
CHUNK = 64 * 1024
# What one command may have said that the host hasn't taken yet; then its pipes wait.
UNREAD_LIMIT = 1024 * 1024
# A stray process can hold a finished command's output open.
OUTPUT_GRACE_SECONDS = 0.5
STOP_GRACE_SECONDS = 1.0
MAX_ENTRIES = 200_000

REQUEST, INPUT, TAKEN, SIGNAL = ord('R'), ord('I'), ord('T'), ord('K')
ANSWER, STARTED, OUTPUT, ERROR_OUTPUT, EXITED = ord('A'), ord('S'), ord('O'), ord('E'), ord('X')


class Command:
    def __init__(self, channel, pid, stdin, stdout, stderr):
        self.channel = channel
        self.pid = pid
        self.stdin = stdin
        self.pending_input = bytearray()
        self.input_closed = False
        self.outputs = {stdout: OUTPUT, stderr: ERROR_OUTPUT}
        self.unread = 0
        self.exit_code = None
        # After its end: what it had written and nobody read yet, and when a stranger's output stops counting.
        self.owed = {}
        self.deadline = None


class Agent:
    def __init__(self, host, settings):
        self.host = host
        self.settings = settings
        self.selector = selectors.DefaultSelector()
        self.incoming = bytearray()
        self.outgoing = bytearray()
        self.commands = {}
        self.open_files = {}
        self.stopping = None
        self.outgrown = False
        self.libc = ctypes.CDLL(None, use_errno=True)

    # The socket to the host.

    def send(self, channel, kind, payload):
        self.outgoing += FRAME.pack(len(payload), channel, kind) + payload
        self.flush()

    def send_json(self, channel, kind, value):
        self.send(channel, kind, json.dumps(value).encode())

    def flush(self):
        if self.host is None:
            self.outgoing.clear()
            return
        try:
            while self.outgoing:
                sent = self.host.send(self.outgoing)
                del self.outgoing[:sent]
        except BlockingIOError:
            pass
        except OSError:
            self.outgoing.clear()
        wanted = selectors.EVENT_READ | (selectors.EVENT_WRITE if self.outgoing else 0)
        self.selector.modify(self.host, wanted, self.on_host)

    def on_host(self, events):
        if events & selectors.EVENT_WRITE:
            self.flush()
        if not events & selectors.EVENT_READ:
            return
        data = self.host.recv(CHUNK * 4)
        if not data:
            # Whoever started the guest let go of it; its end comes as a signal.
            self.selector.unregister(self.host)
            self.host.close()
            self.host = None
            return
        self.incoming += data
        while len(self.incoming) >= FRAME.size:
            length, channel, kind = FRAME.unpack_from(self.incoming)
            end = FRAME.size + length
            if len(self.incoming) < end:
                return
            payload = bytes(self.incoming[FRAME.size : end])
            del self.incoming[:end]
            self.on_frame(channel, kind, payload)

    def on_frame(self, channel, kind, payload):
        command = self.commands.get(channel)
        if kind == REQUEST:
            request = json.loads(payload)
            try:
                answer = getattr(self, 'do_' + request['do'])(channel, request)
            except OSError as error:
                answer = {'error': error.strerror or str(error), 'errno': errno.errorcode.get(error.errno)}
            except KeyError as error:
                answer = {'error': f'unknown name {error}'}
            if answer is not None:
                self.send_json(channel, ANSWER, answer)
        elif command is None:
            # The command ended while this was on its way.
            return
        elif kind == INPUT:
            command.input_closed = not payload
            command.pending_input += payload
            self.feed(command)
        elif kind == TAKEN:
            command.unread -= int.from_bytes(payload, 'big')
            self.watch_outputs(command)
        elif kind == SIGNAL:
            self.send_signal(command, payload[0])

    # Commands.

    def do_exec(self, channel, request):
        account = pwd.getpwnam(request['user'])
        groups = os.getgrouplist(account.pw_name, account.pw_gid)
        pipes = [os.pipe(), os.pipe(), os.pipe()]
        pid = os.fork()
        if pid == 0:
            self.become_command(request, account, groups, (pipes[0][0], pipes[1][1], pipes[2][1]))
        for descriptor in (pipes[0][0], pipes[1][1], pipes[2][1]):
            os.close(descriptor)
        command = Command(channel, pid, pipes[0][1], pipes[1][0], pipes[2][0])
        self.commands[channel] = command
        for descriptor in (command.stdin, *command.outputs):
            os.set_blocking(descriptor, False)
        if not request['stdin']:
            self.close_input(command)
        self.send_json(channel, STARTED, {'pid': pid})
        self.watch_outputs(command)

    def become_command(self, request, account, groups, streams):
        try:
            os.setsid()
            signal.set_wakeup_fd(-1)
            for number in (signal.SIGCHLD, signal.SIGTERM, signal.SIGUSR1, signal.SIGPIPE):
                signal.signal(number, signal.SIG_DFL)
            for target, source in enumerate(streams):
                os.dup2(source, target)
            for kind, limit in self.settings['limits'].items():
                resource.setrlimit(getattr(resource, kind), (limit, limit))
            os.setgroups(groups)
            os.setresgid(account.pw_gid, account.pw_gid, account.pw_gid)
            os.setresuid(account.pw_uid, account.pw_uid, account.pw_uid)
            if account.pw_uid != 0:
                self.close_calls()
            os.umask(0o022)
            os.chdir(request['cwd'])
            os.execvpe(request['argv'][0], request['argv'], request['env'])
        except BaseException as error:
            os.write(2, f'{request["argv"][0]}: {error}\n'.encode())
        finally:
            os._exit(127)

    def close_calls(self):
        program = bytes.fromhex(self.settings['appFilter'])
        lines = ctypes.create_string_buffer(program)
        filter_program = struct.pack('HxxxxxxP', len(program) // 8, ctypes.addressof(lines))
        set_filter, by_program = 22, 2
        if self.libc.prctl(set_filter, by_program, filter_program, 0, 0) != 0:
            raise OSError(ctypes.get_errno(), 'The system call filter was refused')

    def watch_outputs(self, command):
        for descriptor in command.outputs:
            watched = descriptor in self.selector.get_map()
            if command.unread < UNREAD_LIMIT and not watched:
                self.selector.register(
                    descriptor, selectors.EVENT_READ, lambda _, d=descriptor: self.on_output(command, d)
                )
            elif command.unread >= UNREAD_LIMIT and watched:
                self.selector.unregister(descriptor)

    def on_output(self, command, descriptor):
        try:
            data = os.read(descriptor, CHUNK)
        except BlockingIOError:
            return
        if data:
            command.unread += len(data)
            if descriptor in command.owed:
                command.owed[descriptor] -= len(data)
            self.send(command.channel, command.outputs[descriptor], data)
            self.watch_outputs(command)
        else:
            self.close_output(command, descriptor)
            self.finish_if_over(command)

    def close_output(self, command, descriptor):
        if descriptor in self.selector.get_map():
            self.selector.unregister(descriptor)
        del command.outputs[descriptor]
        os.close(descriptor)

    def feed(self, command):
        if command.stdin is None:
            return
        try:
            while command.pending_input:
                written = os.write(command.stdin, command.pending_input[:CHUNK])
                del command.pending_input[:written]
        except BlockingIOError:
            if command.stdin not in self.selector.get_map():
                self.selector.register(command.stdin, selectors.EVENT_WRITE, lambda _: self.feed(command))
            return
        except BrokenPipeError:
            command.input_closed = True
        if command.stdin in self.selector.get_map():
            self.selector.unregister(command.stdin)
        if command.input_closed:
            self.close_input(command)

    def close_input(self, command):
        if command.stdin is None:
            return
        if command.stdin in self.selector.get_map():
            self.selector.unregister(command.stdin)
        os.close(command.stdin)
        command.stdin = None

    def send_signal(self, command, number):
        if command.exit_code is not None:
            return
        try:
            # A kill takes the whole process group: whoever kills doesn't ask for manners.
            (os.killpg if number == signal.SIGKILL else os.kill)(command.pid, number)
        except ProcessLookupError:
            pass

    def refuse_growth(self):
        """A volume outgrew its quota: whoever may have written to it is told so and ended."""
        for command in self.commands.values():
            self.send(command.channel, ERROR_OUTPUT, b'Disk quota exceeded\n')
        signal_everyone(signal.SIGKILL)
        self.outgrown = False

    def reap(self):
        while True:
            try:
                pid, status = os.waitpid(-1, os.WNOHANG)
            except ChildProcessError:
                return
            if pid == 0:
                return
            command = next((one for one in self.commands.values() if one.pid == pid), None)
            if command is not None:
                code = os.waitstatus_to_exitcode(status)
                command.exit_code = code if code >= 0 else 128 - code
                command.owed = {descriptor: bytes_waiting(descriptor) for descriptor in command.outputs}
                command.deadline = time.monotonic() + OUTPUT_GRACE_SECONDS
                self.finish_if_over(command)

    def finish_if_over(self, command):
        if command.exit_code is None or command.channel not in self.commands:
            return
        owing = any(command.owed[descriptor] > 0 for descriptor in command.outputs)
        if command.outputs and (owing or time.monotonic() < command.deadline):
            return
        for descriptor in list(command.outputs):
            self.close_output(command, descriptor)
        self.close_input(command)
        del self.commands[command.channel]
        self.send_json(command.channel, EXITED, {'code': command.exit_code})

    # Files, as the guest's root sees them.

    def do_list(self, _, request):
        entries = []
        with os.scandir(request['path']) as folder:
            for entry in folder:
                if len(entries) == MAX_ENTRIES:
                    return {'error': f'more than {MAX_ENTRIES} entries', 'errno': 'E2BIG'}
                try:
                    entries.append({'name': os.fsdecode(entry.name), **describe(entry.stat(follow_symlinks=False))})
                except FileNotFoundError:
                    continue
        return {'entries': entries}

    def do_stat(self, _, request):
        status = os.stat(request['path'])
        return {**describe(status), 'readonly': bool(os.statvfs(request['path']).f_flag & os.ST_RDONLY)}

    def do_exists(self, _, request):
        return {'exists': os.path.exists(request['path'])}

    def do_open(self, channel, request):
        # Without waiting: a pipe that nobody writes to would hold every other answer.
        descriptor = os.open(request['path'], os.O_RDONLY | os.O_NONBLOCK | os.O_NOCTTY)
        if not stat.S_ISREG(os.fstat(descriptor).st_mode):
            os.close(descriptor)
            return {'error': 'not a regular file', 'errno': 'EINVAL'}
        self.open_files[channel] = descriptor
        return {}

    def do_read(self, channel, request):
        data = os.read(self.open_files[request['file']], CHUNK * 4)
        self.send(channel, OUTPUT, data)

    def do_close(self, _, request):
        os.close(self.open_files.pop(request['file']))
        return {}

    # Life and end.

    def begin_stop(self):
        if self.stopping is None:
            self.stopping = time.monotonic() + STOP_GRACE_SECONDS
            signal_everyone(signal.SIGTERM)
            signal_everyone(signal.SIGCONT)

    def run(self):
        wake_read, wake_write = os.pipe()
        os.set_blocking(wake_read, False)
        os.set_blocking(wake_write, False)
        signal.set_wakeup_fd(wake_write)
        signal.signal(signal.SIGCHLD, lambda *_: None)
        signal.signal(signal.SIGTERM, lambda *_: self.begin_stop())
        signal.signal(signal.SIGUSR1, lambda *_: setattr(self, 'outgrown', True))
        self.host.setblocking(False)
        self.selector.register(self.host, selectors.EVENT_READ, self.on_host)
        self.selector.register(wake_read, selectors.EVENT_READ, lambda _: os.read(wake_read, 4096))
        self.send_json(0, ANSWER, {'ready': True})
        while True:
            waits = [one.deadline for one in self.commands.values() if one.deadline is not None]
            timeout = max(0.02, min(waits) - time.monotonic()) if waits else None
            if self.stopping:
                timeout = 0.02
            for key, events in self.selector.select(timeout):
                # An earlier callback of this round may have closed it.
                if key.fd in self.selector.get_map():
                    key.data(events)
            if self.outgrown:
                self.refuse_growth()
            self.reap()
            for command in list(self.commands.values()):
                self.finish_if_over(command)
            if self.stopping and (time.monotonic() >= self.stopping or not other_processes()):
                # The kernel ends every process that is left together with pid 1.
                return


def signal_everyone(number):
    try:
        os.kill(-1, number)
    except ProcessLookupError:
        pass


def bytes_waiting(descriptor):
    return int.from_bytes(fcntl.ioctl(descriptor, termios.FIONREAD, bytes(4)), sys.byteorder)


def describe(status):
    kinds = {stat.S_IFREG: 'file', stat.S_IFDIR: 'directory', stat.S_IFLNK: 'symlink'}
    return {
        'kind': kinds.get(stat.S_IFMT(status.st_mode), 'other'),
        'size': status.st_size,
        'mode': stat.S_IMODE(status.st_mode),
        'modified': status.st_mtime,
    }


def other_processes():
    return any(name.isdigit() and name != '1' for name in os.listdir('/proc'))


if __name__ == '__main__':
    Agent(socket.socket(fileno=int(sys.argv[1])), json.loads(sys.argv[2])).run()
