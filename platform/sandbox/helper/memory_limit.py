"""The guest's memory limit: what the guest is told of it, and how it is enforced without a control group."""

import os
import signal
import threading
import time

SECONDS_BETWEEN = 0.2
# The two agents, by their process ids in the guest. The guest ends with either.
AGENTS = ('1', '2')
# Memory that the kernel can't just drop. `status` is cheap to read, but counts shared pages in full for each
# process; `smaps_rollup` divides them among their users, and walks the page tables for that.
UPPER_BOUND = ('status', ('RssAnon', 'RssShmem', 'VmSwap'))
EXACT, OWN, SHARED = 'smaps_rollup', ('Pss_Anon', 'SwapPss'), ('Pss_Shmem',)
# The guest's folders whose files are in memory.
MEMORY_FOLDERS = ('tmp', 'var/tmp', 'dev/shm', 'run')
# Looking through all open files may take no more than this share of the time.
BUSY_SHARE = 0.01


def meminfo(memory_mib):
    """The guest's /proc/meminfo. Node, the JVM and others size their heaps by it."""
    total = min(memory_mib << 20, os.sysconf('SC_PHYS_PAGES') * os.sysconf('SC_PAGE_SIZE')) >> 10
    sizes = dict.fromkeys(('MemTotal', 'MemFree', 'MemAvailable'), total)
    sizes |= dict.fromkeys(('Buffers', 'Cached', 'Shmem', 'SReclaimable', 'SwapTotal', 'SwapFree'), 0)
    return ''.join(f'{name + ":":<16}{size:>8} kB\n' for name, size in sizes.items()).encode()


def enforce(init, memory_mib):
    """From now on kills the guest's largest process while all together hold more than the limit."""
    threading.Thread(target=_watch, args=(init, memory_mib << 10), daemon=True).start()


def _watch(init, limit_kib):
    proc = f'/proc/{init}/root/proc'
    files = None
    while True:
        time.sleep(SECONDS_BETWEEN)
        try:
            # Until bubblewrap has changed the root folder, that path leads to this machine's /proc.
            if os.stat(proc).st_dev != os.stat('/proc').st_dev:
                files = files or FilesInMemory(proc)
                _kill_while_over(proc, files, limit_kib)
        except OSError:
            # The guest is still starting or has ended, or the process to kill has just ended.
            pass


def _kill_while_over(proc, files, limit_kib):
    pids = [name for name in os.listdir(proc) if name.isdigit() and name not in AGENTS]
    files.look(pids)
    if sum(_held_kib(f'{proc}/{pid}', *UPPER_BOUND) for pid in pids) + files.total_kib <= limit_kib:
        return
    held, mapped_kib, over_kib = [], 0, -limit_kib
    for pid in pids:
        own, shared = (_held_kib(f'{proc}/{pid}', EXACT, fields) for fields in (OWN, SHARED))
        held.append((own + max(shared, files.held_kib.get(pid, 0)), pid))
        mapped_kib += shared
        over_kib += own
    # What processes share may be such files, and then it counts once.
    over_kib += max(mapped_kib, files.total_kib)
    held.sort()
    while over_kib > 0 and held:
        size, pid = held.pop()
        over_kib -= size
        # The open folder names the process; its number means something only inside the guest.
        process = os.open(f'{proc}/{pid}', os.O_RDONLY | os.O_DIRECTORY)
        try:
            signal.pidfd_send_signal(process, signal.SIGKILL)
        finally:
            os.close(process)


class FilesInMemory:
    """Files take memory though no process has them mapped: those below `/tmp`, and those that have no name."""

    def __init__(self, proc):
        self.proc = proc
        # Opened once, early: later the guest's root could put a link in their place.
        self.folders = [os.open(f'{proc}/../{name}', os.O_RDONLY | os.O_NOFOLLOW) for name in MEMORY_FOLDERS]
        self.held_kib = {}
        self.next_look = 0.0
        self.total_kib = 0

    def look(self, pids):
        started = time.monotonic()
        if started >= self.next_look:
            self.held_kib = {pid: _nameless_files_kib(f'{self.proc}/{pid}/fd') for pid in pids}
            ended = time.monotonic()
            self.next_look = ended + max(SECONDS_BETWEEN, (ended - started) / BUSY_SHARE)
        self.total_kib = sum(self.held_kib.values()) + sum(_used_kib(folder) for folder in self.folders)


def _used_kib(folder):
    status = os.fstatvfs(folder)
    return (status.f_blocks - status.f_bfree) * status.f_frsize >> 10


def _nameless_files_kib(descriptors):
    """What the files of `memfd_create` take that a process has open."""
    sizes = {}
    try:
        for name in os.listdir(descriptors):
            # Only these: a look at another file could wait for a disk that hangs.
            if os.readlink(f'{descriptors}/{name}').startswith('/memfd:'):
                status = os.stat(f'{descriptors}/{name}')
                sizes[status.st_ino] = status.st_blocks >> 1
    except OSError:
        # It has just ended, or closed one of them: the next look tells.
        pass
    return sum(sizes.values())


def _held_kib(process, file, fields):
    try:
        threads = os.listdir(f'{process}/task')
    except OSError:
        return 0
    # Any living thread tells of the whole process; the first may have ended before the others.
    for thread in threads:
        try:
            with open(f'{process}/task/{thread}/{file}', errors='replace', newline='\n') as lines:
                sizes = [int(line.split()[1]) for line in lines if line.partition(':')[0] in fields]
        except OSError:
            continue
        if sizes:
            return sum(sizes)
    return 0
