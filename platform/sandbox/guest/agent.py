"""Pid 1 of every guest: starts commands and reads files for the host, and reaps what is left behind.

A second process of this program starts the commands of ordinary users. Both have the rights of the guest's
root and no more, and each speaks with the host over a socket that it inherited. `OWN_PROGRAMS` do for the host
what no program of the guest does as well.
"""

import ctypes
import errno
import fcntl
import itertools
import json
import math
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

HEADER = struct.Struct('>IIB')
CHUNK = 64 * 1024
# Output of one command that the host hasn't acknowledged yet; beyond it the command's pipes are not read.
UNREAD_LIMIT = 1024 * 1024
# How long a stray process can hold a finished command's output open.
OUTPUT_GRACE_SECONDS = 0.5
STOP_GRACE_SECONDS = 1.0
# What ends by itself right after its command, as the end of a pipe does, is no background process. On a busy machine
# that may take long.
SCOPE_GRACE_SECONDS = 2.0
SECONDS_BETWEEN_LOOKS = 0.02
LEFT_RUNNING = (
    b'persistent background processes are not allowed in command sessions; run services through the app runtime\n'
)
LEFT_RUNNING_CODE = 125
# Debian gives these numbers to accounts that people make, and a guest has none.
SCOPE_GROUPS = itertools.cycle(range(20_000, 60_000))
# The host takes no longer frames.
MAX_ANSWER = 8 * 1024 * 1024 - HEADER.size

# Kinds of frames, from the host and to it.
REQUEST, INPUT, TAKEN, SIGNAL, ABANDON = b'RITKB'
ANSWER, STARTED, OUTPUT, ERROR_OUTPUT, EXITED = b'ASOEX'


class HostSocket:
    """Frames to and from the host: the payload's length, the channel, the kind, the payload."""

    def __init__(self, connection, selector, on_frame):
        self.connection = connection
        self.selector = selector
        self.on_frame = on_frame
        self.incoming = bytearray()
        self.outgoing = bytearray()
        connection.setblocking(False)
        selector.register(connection, selectors.EVENT_READ, self.on_ready)

    def send(self, channel, kind, payload):
        self.outgoing += HEADER.pack(len(payload), channel, kind) + payload
        self.flush()

    def send_json(self, channel, kind, value):
        self.send(channel, kind, json.dumps(value).encode())

    def flush(self):
        try:
            while self.outgoing:
                sent = self.connection.send(self.outgoing)
                del self.outgoing[:sent]
        except BlockingIOError:
            pass
        except OSError:
            # The host let go of the guest; its end comes as a signal.
            self.outgoing.clear()
        if self.connection.fileno() >= 0:
            wanted = selectors.EVENT_READ | (selectors.EVENT_WRITE if self.outgoing else 0)
            self.selector.modify(self.connection, wanted, self.on_ready)

    def on_ready(self, events):
        if events & selectors.EVENT_WRITE:
            self.flush()
        if not events & selectors.EVENT_READ:
            return
        try:
            data = self.connection.recv(CHUNK * 4)
        except ConnectionResetError:
            # The host went before it had read everything.
            data = b''
        if not data:
            self.selector.unregister(self.connection)
            self.connection.close()
            return
        self.incoming += data
        while len(self.incoming) >= HEADER.size:
            length, channel, kind = HEADER.unpack_from(self.incoming)
            end = HEADER.size + length
            if len(self.incoming) < end:
                return
            payload = bytes(self.incoming[HEADER.size : end])
            del self.incoming[:end]
            self.on_frame(channel, kind, payload)


class Command:
    """A process that the host asked for, with its pipes."""

    def __init__(self, host, selector, channel, request):
        self.host = host
        self.selector = selector
        self.channel = channel
        self.pending_input = bytearray()
        self.input_closed = not request['stdin']
        self.unread = 0
        self.exit_code = None
        self.scope = None
        if 'maxProcesses' in request:
            self.scope = Scope()
            limit_processes(request['maxProcesses'])
        # After its exit: the bytes left in each pipe, and until when output of its children is still forwarded.
        self.owed = {}
        self.deadline = 0.0
        self.last_words = b''
        account = pwd.getpwnam(request['user'])
        (theirs_in, self.stdin), (stdout, theirs_out), (stderr, theirs_error) = os.pipe(), os.pipe(), os.pipe()
        self.outputs = {stdout: OUTPUT, stderr: ERROR_OUTPUT}
        for descriptor in (self.stdin, stdout, stderr):
            os.set_blocking(descriptor, False)
        try:
            streams = (theirs_in, theirs_out, theirs_error)
            if 'own' in request:
                self.pid = start_own(account, request, streams)
            else:
                self.pid = start_as(account, request, streams, self.scope)
        except (OSError, ValueError) as error:
            self.pid = None
            os.write(theirs_error, f'{request["argv"][0]}: {reason_of(error)}\n'.encode(errors='replace'))
            self.end(127)
        for descriptor in (theirs_in, theirs_out, theirs_error):
            os.close(descriptor)
        host.send_json(channel, STARTED, {'pid': self.pid or 0})
        self.feed(b'')
        self.watch_outputs()

    def watch_outputs(self):
        for descriptor in self.outputs:
            watched = descriptor in self.selector.get_map()
            if self.unread < UNREAD_LIMIT and not watched:
                self.selector.register(descriptor, selectors.EVENT_READ, lambda _, one=descriptor: self.forward(one))
            elif self.unread >= UNREAD_LIMIT and watched:
                self.selector.unregister(descriptor)

    def forward(self, descriptor):
        data = os.read(descriptor, CHUNK)
        if not data:
            self.close(descriptor)
            return
        self.unread += len(data)
        self.owed[descriptor] = self.owed.get(descriptor, 0) - len(data)
        self.host.send(self.channel, self.outputs[descriptor], data)
        self.watch_outputs()

    def taken(self, count):
        self.unread -= count
        self.watch_outputs()

    def feed(self, data):
        if self.stdin is None:
            return
        self.pending_input += data
        try:
            while self.pending_input:
                written = os.write(self.stdin, self.pending_input[:CHUNK])
                del self.pending_input[:written]
        except BlockingIOError:
            if self.stdin not in self.selector.get_map():
                self.selector.register(self.stdin, selectors.EVENT_WRITE, lambda _: self.feed(b''))
            return
        except BrokenPipeError:
            self.input_closed = True
        if self.input_closed:
            self.close(self.stdin)
        elif self.stdin in self.selector.get_map():
            self.selector.unregister(self.stdin)

    def close(self, descriptor):
        if descriptor in self.selector.get_map():
            self.selector.unregister(descriptor)
        os.close(descriptor)
        if descriptor == self.stdin:
            self.stdin = None
        else:
            del self.outputs[descriptor]

    def signal(self, number):
        if self.scope:
            self.scope.signal(number)
            return
        if self.pid is None or self.exit_code is not None:
            return
        try:
            # SIGKILL goes to the whole process group, since the process can't pass it on.
            (os.killpg if number == signal.SIGKILL else os.kill)(self.pid, number)
        except ProcessLookupError:
            pass

    def abandon(self):
        """The host waits no longer: nobody would ever take what is left of the output."""
        self.signal(signal.SIGKILL)
        for descriptor in list(self.outputs):
            self.close(descriptor)

    def end(self, exit_code):
        self.exit_code = exit_code
        if self.scope:
            self.scope.outlive()
        else:
            self.await_output()

    def await_output(self):
        self.owed = {descriptor: bytes_waiting(descriptor) for descriptor in self.outputs}
        self.deadline = time.monotonic() + OUTPUT_GRACE_SECONDS

    def finish_if_over(self):
        """Tells the host the exit code once everything that the process itself wrote has been sent."""
        if self.exit_code is None:
            return False
        if self.scope:
            is_over = self.scope.is_over()
            self.deadline = self.scope.next_look
            if not is_over:
                return False
            if self.scope.was_left_running and self.exit_code == 0:
                self.exit_code = LEFT_RUNNING_CODE
                self.last_words = LEFT_RUNNING
            self.scope = None
            self.await_output()
        owing = any(self.owed[descriptor] > 0 for descriptor in self.outputs)
        if self.outputs and (owing or time.monotonic() < self.deadline):
            return False
        for descriptor in [*self.outputs, *([self.stdin] if self.stdin is not None else [])]:
            self.close(descriptor)
        if self.last_words:
            self.host.send(self.channel, ERROR_OUTPUT, self.last_words)
        self.host.send_json(self.channel, EXITED, {'code': self.exit_code})
        return True


class Scope:
    """All that one command has started, wherever it hides: it is in a group that none of its processes can leave."""

    def __init__(self):
        self.group = next(SCOPE_GROUPS)
        # How long the others may outlive the command itself.
        self.grace = SCOPE_GRACE_SECONDS
        self.ended = 0.0
        self.next_look = 0.0
        self.was_left_running = False

    def signal(self, number):
        """A command that is asked to stop may take its time; one that is killed has none."""
        self.grace = 0.0 if number == signal.SIGKILL else math.inf
        try:
            self.send(number, self.members())
        except OSError:
            # This machine has no open file left. The host stops the whole guest when the command doesn't end.
            pass

    def outlive(self):
        self.ended = self.next_look = time.monotonic()

    def is_over(self):
        now = time.monotonic()
        if now < self.next_look:
            return False
        self.next_look = now + SECONDS_BETWEEN_LOOKS
        try:
            left = self.members()
        except OSError:
            return False
        if left and now >= self.ended + self.grace:
            # A command that was killed left nothing running of its own will.
            self.was_left_running = self.was_left_running or self.grace > 0
            self.send(signal.SIGKILL, left)
        return not left

    def members(self):
        found, newest = [], None
        # One that has just ended may have left a child that the list came too early for.
        for _ in range(10):
            if newest == (now := newest_process()):
                break
            newest = now
            found = [int(name) for name in os.listdir('/proc') if name.isdigit() and is_in_group(name, self.group)]
        return found

    @staticmethod
    def send(number, processes):
        # A stopped process starts no others, while the rest are killed.
        for one in (signal.SIGSTOP, number) if number == signal.SIGKILL else (number,):
            for pid in processes:
                try:
                    os.kill(pid, one)
                except ProcessLookupError:
                    pass


def newest_process():
    with open('/proc/loadavg', 'rb') as file:
        return file.read().split()[-1]


def is_in_group(pid, group):
    try:
        with open(f'/proc/{pid}/status', 'rb') as file:
            status = file.read()
    except (FileNotFoundError, ProcessLookupError):
        return False
    # The first thread may have ended before the others.
    is_over = b'\nState:\tZ' in status and b'\nThreads:\t1\n' in status
    return not is_over and b'%d' % group in status.partition(b'\nGroups:')[2].partition(b'\n')[0].split()


def limit_processes(most):
    """For this process too, and for good: no right of the guest's root allows a change in another one."""
    allowed = resource.getrlimit(resource.RLIMIT_NPROC)[1]
    limit = most if allowed == resource.RLIM_INFINITY else min(most, allowed)
    resource.setrlimit(resource.RLIMIT_NPROC, (limit, limit))


def start_as(account, request, streams, scope):
    """Starts the program with the ids of its user.

    This process takes them itself for a moment: a fork, to take them in the child, costs many times as much.
    """
    groups = os.getgroups()
    try:
        os.setgroups(os.getgrouplist(account.pw_name, account.pw_gid) + ([scope.group] if scope else []))
        os.setresgid(account.pw_gid, account.pw_gid, 0)
        os.setresuid(account.pw_uid, account.pw_uid, 0)
        os.chdir(request['cwd'])
        return os.posix_spawn(
            find_program(request['argv'][0], request['env']),
            request['argv'],
            request['env'],
            file_actions=[(os.POSIX_SPAWN_DUP2, stream, place) for place, stream in enumerate(streams)],
            setsid=True,
            setsigdef=[signal.SIGPIPE, signal.SIGXFSZ, signal.SIGTERM],
        )
    finally:
        os.setresuid(0, 0, 0)
        os.setresgid(0, 0, 0)
        os.setgroups(groups)
        os.chdir('/')


def find_program(name, environment):
    if '/' in name:
        return name
    for folder in os.get_exec_path(environment):
        place = f'{folder}/{name}'
        if os.path.isfile(place) and os.access(place, os.X_OK, effective_ids=True):
            return place
    # By its bare name, one in the working folder would be started.
    raise error_of(errno.ENOENT)


def start_own(account, request, streams):
    """Runs a program of this file in a copy of this process, which is there sooner than another Python."""
    blocked = signal.pthread_sigmask(signal.SIG_BLOCK, signal.valid_signals())
    try:
        pid = os.fork()
        if pid == 0:
            run_own(account, request, streams)
        # Here, not in the copy: the host may want it killed before its first step.
        os.setpgid(pid, pid)
        return pid
    finally:
        signal.pthread_sigmask(signal.SIG_SETMASK, blocked)


def run_own(account, request, streams):
    code = 1
    try:
        for place, stream in enumerate(streams):
            os.dup2(stream, place)
        # The host's socket, and the pipes of other commands.
        os.closerange(3, resource.getrlimit(resource.RLIMIT_NOFILE)[0])
        os.setresgid(*[account.pw_gid] * 3)
        os.setresuid(*[account.pw_uid] * 3)
        signal.set_wakeup_fd(-1)
        for number in (signal.SIGCHLD, signal.SIGTERM, signal.SIGUSR1):
            signal.signal(number, signal.SIG_DFL)
        signal.pthread_sigmask(signal.SIG_SETMASK, [])
        OWN_PROGRAMS[request['own']](*request['argv'])
        code = 0
    except Exception as error:
        os.write(2, reason_of(error).encode(errors='replace'))
    finally:
        os._exit(code)


def replace_file(path, size):
    """Replaces a file whole by what comes on the standard input, or leaves it as it was."""
    mode = None
    try:
        found = os.lstat(path)
        if not stat.S_ISREG(found.st_mode):
            raise error_of(errno.EISDIR if stat.S_ISDIR(found.st_mode) else errno.EINVAL)
        # The folder's rights would do for a rename, but not for a write.
        if not os.access(path, os.W_OK):
            raise error_of(errno.EACCES)
        mode = stat.S_IMODE(found.st_mode)
    except FileNotFoundError:
        pass
    staged = os.path.join(os.path.dirname(path), f'.quorlin-{os.urandom(8).hex()}.tmp')
    file = os.open(staged, os.O_WRONLY | os.O_CREAT | os.O_EXCL, 0o666)
    try:
        left = int(size)
        while data := os.read(0, 1024 * 1024):
            left -= len(data)
            while data:
                data = data[os.write(file, data) :]
        if left != 0:
            raise error_of(errno.EPIPE)
        if mode is not None:
            os.fchmod(file, mode)
        os.rename(staged, path)
    except BaseException:
        os.unlink(staged)
        raise
    # A power cut would leave a new file empty. After the rename, one flush also keeps its name.
    os.fsync(file)


def print_digest(root):
    """Hashes names, owners, modes and content below a folder. Times are left out: they change with every mount."""
    import hashlib

    kinds = {stat.S_IFLNK: 'l', stat.S_IFDIR: 'd', stat.S_IFREG: 'f'}
    digest = hashlib.sha256()

    def feed(text):
        digest.update(text.encode('utf-8', 'surrogateescape'))

    def fail(error):
        raise error

    for folder, folders, files in os.walk(root, onerror=fail):
        folders.sort()
        for name in folders + sorted(files):
            path = os.path.join(folder, name)
            found = os.lstat(path)
            kind = kinds.get(stat.S_IFMT(found.st_mode), 'o')
            relative = os.path.relpath(path, root)
            for field in kind, relative, oct(stat.S_IMODE(found.st_mode)), found.st_uid, found.st_gid, found.st_size:
                feed(f'{field}\0')
            if kind == 'l':
                feed(os.readlink(path))
            elif kind == 'f':
                # The app may put a link or a pipe in its place meanwhile.
                file = os.open(path, os.O_RDONLY | os.O_NOFOLLOW | os.O_NONBLOCK)
                while piece := os.read(file, 1024 * 1024):
                    digest.update(piece)
                os.close(file)
    os.write(1, digest.hexdigest().encode())


OWN_PROGRAMS = {'replace-file': replace_file, 'digest': print_digest}


def error_of(number):
    return OSError(number, os.strerror(number))


class Files:
    """Answers about files, as the guest's root sees them."""

    def __init__(self):
        self.open_files = {}

    def list(self, _, request):
        entries = []
        with os.scandir(request['path']) as folder:
            for entry in folder:
                try:
                    entries.append({'name': entry.name, **describe(entry.stat(follow_symlinks=False))})
                except FileNotFoundError:
                    continue
        return {'entries': entries}

    def stat(self, _, request):
        path = request['path']
        status = os.lstat(path)
        # A link may dangle, so the file system of its folder counts.
        place = os.path.dirname(path) if stat.S_ISLNK(status.st_mode) else path
        return {**describe(status), 'readonly': bool(os.statvfs(place).f_flag & os.ST_RDONLY)}

    def exists(self, _, request):
        return {'exists': os.path.exists(request['path'])}

    def open(self, channel, request):
        # Without waiting: a pipe that nobody writes to would hold every other answer.
        descriptor = os.open(request['path'], os.O_RDONLY | os.O_NONBLOCK | os.O_NOCTTY)
        if not stat.S_ISREG(os.fstat(descriptor).st_mode):
            os.close(descriptor)
            raise OSError(errno.EINVAL, 'Not a regular file')
        self.open_files[channel] = descriptor
        return {}

    def read(self, _, request):
        return os.read(self.open_files[request['file']], CHUNK * 4)

    def close(self, _, request):
        os.close(self.open_files.pop(request['file']))
        return {}


def describe(status):
    kinds = {stat.S_IFREG: 'file', stat.S_IFDIR: 'directory', stat.S_IFLNK: 'symlink'}
    return {
        'kind': kinds.get(stat.S_IFMT(status.st_mode), 'other'),
        'size': status.st_size,
        'mode': stat.S_IMODE(status.st_mode),
        'modified': status.st_mtime,
    }


def reason_of(error):
    """A ValueError tells of text that no path or argument can hold, such as one half of an emoji."""
    return getattr(error, 'strerror', None) or str(error)


class Agent:
    def __init__(self, connection):
        self.selector = selectors.DefaultSelector()
        self.host = HostSocket(connection, self.selector, self.on_frame)
        self.files = Files()
        self.commands = {}

    def on_frame(self, channel, kind, payload):
        if kind == REQUEST:
            self.on_request(channel, json.loads(payload))
            return
        command = self.commands.get(channel)
        if command is None:
            # It ended while this was on its way.
            return
        if kind == INPUT:
            command.input_closed = not payload
            command.feed(payload)
        elif kind == TAKEN:
            command.taken(int.from_bytes(payload, 'big'))
        elif kind == SIGNAL:
            command.signal(payload[0])
        elif kind == ABANDON:
            command.abandon()

    def on_request(self, channel, request):
        try:
            if request['do'] == 'exec':
                self.commands[channel] = Command(self.host, self.selector, channel, request)
                return
            answer = getattr(self.files, request['do'])(channel, request)
        except (OSError, KeyError, ValueError) as error:
            answer = {'error': reason_of(error)}
        if isinstance(answer, bytes):
            self.host.send(channel, OUTPUT, answer)
            return
        text = json.dumps(answer).encode()
        if len(text) > MAX_ANSWER:
            text = b'{"error": "The answer is too long"}'
        self.host.send(channel, ANSWER, text)

    def watch_signals(self, handlers):
        wake_read, wake_write = os.pipe()
        os.set_blocking(wake_read, False)
        os.set_blocking(wake_write, False)
        signal.set_wakeup_fd(wake_write)
        for number, handler in {signal.SIGCHLD: lambda *_: None, **handlers}.items():
            signal.signal(number, handler)
        signal.pthread_sigmask(signal.SIG_UNBLOCK, [signal.SIGTERM])
        self.selector.register(wake_read, selectors.EVENT_READ, lambda _: os.read(wake_read, 4096))

    def work(self, longest_wait=None):
        """One round: waits for something to do and does it; returns other processes that ended."""
        waits = [one.deadline - time.monotonic() for one in self.commands.values() if one.deadline]
        timeout = max(0.02, min(waits)) if waits else longest_wait
        for key, events in self.selector.select(timeout):
            # An earlier callback of this round may have closed it, and opened another with its number.
            if self.selector.get_map().get(key.fd) is key:
                key.data(events)
        strangers = []
        for pid, exit_code in ended_children():
            command = next((one for one in self.commands.values() if one.pid == pid and one.exit_code is None), None)
            if command:
                command.end(exit_code)
            else:
                strangers.append(pid)
        for channel, command in list(self.commands.items()):
            if command.finish_if_over():
                del self.commands[channel]
        return strangers


def ended_children():
    while True:
        try:
            pid, status = os.waitpid(-1, os.WNOHANG)
        except ChildProcessError:
            return
        if pid == 0:
            return
        code = os.waitstatus_to_exitcode(status)
        yield pid, code if code >= 0 else 128 - code


def bytes_waiting(descriptor):
    return int.from_bytes(fcntl.ioctl(descriptor, termios.FIONREAD, bytes(4)), sys.byteorder)


def serve_ordinary_users(connection, call_filter):
    agent = Agent(connection)
    close_calls(call_filter)
    outgrown = []
    agent.watch_signals({signal.SIGTERM: signal.SIG_IGN, signal.SIGUSR1: lambda *_: outgrown.append(True)})
    while True:
        agent.work()
        if outgrown:
            outgrown.clear()
            # A volume outgrew its quota: whoever may have written to it is told so and ended.
            for command in agent.commands.values():
                agent.host.send(command.channel, ERROR_OUTPUT, b'Disk quota exceeded\n')
                command.signal(signal.SIGKILL)
            end_everyone_else(signal.SIGKILL)


def close_calls(program):
    lines = ctypes.create_string_buffer(program)
    filter_program = struct.pack('HxxxxxxP', len(program) // 8, ctypes.addressof(lines))
    set_seccomp, by_filter = 22, 2
    if ctypes.CDLL(None).prctl(set_seccomp, by_filter, filter_program, 0, 0) != 0:
        sys.exit('The system call filter was refused')


def end_everyone_else(number):
    try:
        # Reaches neither pid 1 nor the sender.
        os.kill(-1, number)
    except ProcessLookupError:
        pass


def serve_root(connection, users_agent):
    agent = Agent(connection)
    stopping = []

    def stop(*_):
        if not stopping:
            stopping.append(time.monotonic() + STOP_GRACE_SECONDS)
            end_everyone_else(signal.SIGTERM)
            end_everyone_else(signal.SIGCONT)

    agent.watch_signals({signal.SIGTERM: stop, signal.SIGUSR1: lambda *_: os.kill(users_agent, signal.SIGUSR1)})
    agent.host.send_json(0, ANSWER, {'ready': True})
    # The kernel ends every process that is left together with pid 1.
    while users_agent not in agent.work(0.02 if stopping else None):
        if stopping and (time.monotonic() > stopping[0] or only_agents_left(users_agent)):
            return
    sys.exit('The agent for ordinary users ended.')


def only_agents_left(users_agent):
    return {name for name in os.listdir('/proc') if name.isdigit()} <= {'1', str(users_agent)}


def main(settings):
    limit_processes(settings['maxProcesses'])
    os.umask(0o022)
    # Else the app's programs would get the rights of the guest's root with the start.
    clear_ambient_rights = (47, 4, 0, 0, 0)
    ctypes.CDLL(None).prctl(*clear_ambient_rights)
    for_root, for_users = (socket.socket(fileno=number) for number in settings['sockets'])
    for connection in (for_root, for_users):
        # Else every command could speak to the host in the agent's place.
        connection.set_inheritable(False)
    users_agent = os.fork()
    if users_agent == 0:
        for_root.close()
        serve_ordinary_users(for_users, bytes.fromhex(settings['appFilter']))
    for_users.close()
    serve_root(for_root, users_agent)


if __name__ == '__main__':
    with open(sys.argv[1]) as file:
        main(json.load(file))
