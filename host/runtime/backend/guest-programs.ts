/**
 * Python programs that run in the guest. They import as little as they can and leave through `os._exit`: a
 * command waits for each of them to start and to end.
 */

/** Runs one command, and leaves nothing of it behind. Its arguments are the command's own. */
export const EXEC_SUPERVISOR_SCRIPT = String.raw`
import os, resource, sys, time
# The public modules wrap the same functions, and take longer to load than all else here.
import _ctypes, _signal as signal

PR_SET_CHILD_SUBREAPER = 36
BACKGROUND = (b'persistent background processes are not allowed in command sessions; '
              b'run services through the app runtime\n')
# On a busy machine, a process that has only its end before it may wait long for its turn.
PATIENCE_SECONDS = 2
stopping = False

def descendants():
    children = {}
    for name in os.listdir('/proc'):
        if name.isdigit():
            try:
                with open(f'/proc/{name}/stat', 'rb') as file:
                    parent = int(file.read().rpartition(b')')[2].split()[1])
            except OSError:
                continue
            children.setdefault(parent, []).append(int(name))
    found = [os.getpid()]
    for pid in found:
        found += children.get(pid, [])
    return found[1:]

def send(number):
    for pid in descendants():
        try:
            os.kill(pid, number)
        except OSError:
            pass

def stop(*_):
    global stopping
    stopping = True
    send(signal.SIGTERM)

def anything_left():
    """Orphans become children of this process: without a child there is no descendant."""
    while True:
        try:
            if os.waitpid(-1, os.WNOHANG)[0] == 0:
                return True
        except ChildProcessError:
            return False

def begin(argv):
    signal.pthread_sigmask(signal.SIG_BLOCK, [signal.SIGTERM])
    try:
        # A fork would copy the interpreter's memory, page by page.
        child = os.posix_spawnp(argv[0], argv, os.environ, setsid=True, setsigmask=[],
                                setsigdef=[signal.SIGTERM, signal.SIGPIPE, signal.SIGXFSZ])
    except OSError as error:
        os.write(2, f'{argv[0]}: {error.strerror}\n'.encode())
        os._exit(127)
    signal.pthread_sigmask(signal.SIG_UNBLOCK, [signal.SIGTERM])
    if stopping:
        stop()
    return child

def supervise(argv):
    prctl = _ctypes.dlsym(_ctypes.dlopen(None, 0), 'prctl')
    _ctypes.call_function(prctl, (PR_SET_CHILD_SUBREAPER, 1, 0, 0, 0))
    limit = int(os.environ.get('QUORLIN_MAX_PROCESSES', '256'))
    allowed = resource.getrlimit(resource.RLIMIT_NPROC)[1]
    if allowed != resource.RLIM_INFINITY:
        limit = min(limit, allowed)
    resource.setrlimit(resource.RLIMIT_NPROC, (limit, limit))
    signal.signal(signal.SIGTERM, stop)
    child = begin(argv)
    pid = None
    while pid != child:
        pid, status = os.wait()
    while stopping and anything_left():
        os.wait()
    # What ends by itself right after the command, as the end of a pipe does, is no background process.
    deadline = time.monotonic() + PATIENCE_SECONDS
    while anything_left() and time.monotonic() < deadline:
        time.sleep(0.02)
    persistent = anything_left()
    for _ in range(20):
        if not anything_left():
            break
        send(signal.SIGKILL)
        time.sleep(0.02)
    code = os.waitstatus_to_exitcode(status)
    if anything_left() or (persistent and code == 0):
        os.write(2, BACKGROUND)
        return 125
    return code if code >= 0 else 128 - code

code = 125
try:
    code = supervise(sys.argv[1:])
except OSError as error:
    os.write(2, f'{sys.argv[1]}: {error.strerror}\n'.encode())
finally:
    os._exit(code)
`

/**
 * The supervisor reports a command ended by a signal as 128 plus the signal's number. Python gives
 * -15 for SIGTERM, and `128 - code` makes that 143. A command that handles SIGTERM and exits in
 * its own way returns its own code instead, which is then judged like any other.
 */
const TERMINATED = 128 + 15

/** Whether the supervisor has seen the last process of its command end. On SIGTERM it waits for that too. */
export function hasEndedAll(exitCode: number | null): boolean {
  // Below 125 the code is the command's own, and the supervisor passes it on only once no
  // descendant is left. It uses 125 itself when processes remained or it failed, and 127 when the
  // command couldn't be started. SIGKILL gives 137, which is no proof either, since the supervisor
  // may have been killed along with the rest. So 0 and 1 give true, as does 143, while 125, 127,
  // 137 and null give false. False means only that the end isn't certain: a command that itself
  // exits with 125 gets it too.
  return exitCode !== null && (exitCode < 125 || exitCode === TERMINATED)
}

/**
 * Ends every process that carries a scope's token and all that descend from one, as after `env -i`; but for the
 * supervisor, which reaps them.
 */
export const SCOPE_KILLER_SCRIPT = String.raw`
import os, sys, time
import _signal as signal

mark = f'\0QUORLIN_EXEC_SCOPE={sys.argv[1]}\0'.encode()
spared = {1, os.getpid(), int(sys.argv[2])}

def in_scope():
    """The parent of each process that carries the token, or descends from one that does."""
    parents = {}
    found = []
    for name in os.listdir('/proc'):
        if name.isdigit():
            try:
                with open(f'/proc/{name}/stat', 'rb') as file:
                    state, parent = file.read().rpartition(b')')[2].split()[:2]
                if state == b'Z':
                    continue
                parents[int(name)] = int(parent)
                with open(f'/proc/{name}/environ', 'rb') as file:
                    if mark in b'\0' + file.read():
                        found.append(int(name))
            except OSError:
                continue
    for pid in found:
        found += [child for child in parents if parents[child] == pid and child not in found]
    return {pid: parents[pid] for pid in found if pid not in spared}

def depth(pid, parents):
    steps = 0
    while pid in parents and steps < len(parents):
        pid = parents[pid]
        steps += 1
    return steps

def send(pid, number):
    try:
        os.kill(pid, number)
    except OSError:
        pass

# An environment can be read by its own user alone; the guest's root has no other right to it.
os.setegid(10001)
os.seteuid(10001)
for _ in range(60):
    parents = in_scope()
    if not parents:
        os._exit(0)
    # Parents first: a stopped one starts no further children.
    for pid in sorted(parents, key=lambda pid: depth(pid, parents)):
        send(pid, signal.SIGSTOP)
    for pid in parents:
        send(pid, signal.SIGKILL)
    time.sleep(0.01)
left = in_scope()
if left:
    os.write(2, f'remaining scope descendants: {",".join(map(str, left))}\n'.encode())
os._exit(2 if left else 0)
`

/** Replaces a file whole, or leaves it as it was: arguments are its path and how many bytes will come. */
export const WRITE_FILE_SCRIPT = `
import errno, os, stat, sys

def refuse(number):
    raise OSError(number, os.strerror(number))

def replace(path, size):
    mode = None
    try:
        found = os.lstat(path)
        if not stat.S_ISREG(found.st_mode):
            refuse(errno.EISDIR if stat.S_ISDIR(found.st_mode) else errno.EINVAL)
        # The folder's rights would do for a rename, but not for a write.
        if not os.access(path, os.W_OK):
            refuse(errno.EACCES)
        mode = stat.S_IMODE(found.st_mode)
    except FileNotFoundError:
        pass
    staged = os.path.join(os.path.dirname(path), f'.quorlin-{os.urandom(8).hex()}.tmp')
    file = os.open(staged, os.O_WRONLY | os.O_CREAT | os.O_EXCL, 0o666)
    try:
        while data := os.read(0, 1024 * 1024):
            size -= len(data)
            while data:
                data = data[os.write(file, data):]
        if size != 0:
            refuse(errno.EPIPE)
        if mode is not None:
            os.fchmod(file, mode)
        os.rename(staged, path)
    except BaseException:
        os.unlink(staged)
        raise
    # A power cut would leave a new file empty. After the rename, one flush also keeps its name.
    os.fsync(file)

try:
    replace(sys.argv[1], int(sys.argv[2]))
except OSError as error:
    os.write(2, error.strerror.encode())
    os._exit(1)
os._exit(0)
`
