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
EXACT = ('smaps_rollup', ('Pss_Anon', 'Pss_Shmem', 'SwapPss'))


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
    while True:
        time.sleep(SECONDS_BETWEEN)
        try:
            # Until bubblewrap has changed the root folder, that path leads to this machine's /proc.
            if os.stat(proc).st_dev != os.stat('/proc').st_dev:
                _kill_while_over(proc, limit_kib)
        except OSError:
            # The guest is still starting or has ended, or the process to kill has just ended.
            pass


def _kill_while_over(proc, limit_kib):
    pids = [name for name in os.listdir(proc) if name.isdigit() and name not in AGENTS]
    if sum(_held_kib(f'{proc}/{pid}', *UPPER_BOUND) for pid in pids) <= limit_kib:
        return
    held = sorted((_held_kib(f'{proc}/{pid}', *EXACT), pid) for pid in pids)
    while sum(size for size, _ in held) > limit_kib:
        # The open folder names the process; its number means something only inside the guest.
        process = os.open(f'{proc}/{held.pop()[1]}', os.O_RDONLY | os.O_DIRECTORY)
        try:
            signal.pidfd_send_signal(process, signal.SIGKILL)
        finally:
            os.close(process)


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
