"""What a running guest uses, summed over its processes as the machine sees them."""

import os
import time


def of_guest(init):
    processes = os.stat(f'/proc/{init}/ns/pid').st_ino
    page, tick = os.sysconf('SC_PAGE_SIZE'), os.sysconf('SC_CLK_TCK')
    cpu = memory = read = written = 0
    for name in os.listdir('/proc'):
        if not name.isdigit():
            continue
        try:
            if os.stat(f'/proc/{name}/ns/pid').st_ino != processes:
                continue
            fields = _text(f'/proc/{name}/stat').rpartition(') ')[2].split()
            cpu += int(fields[11]) + int(fields[12])
            _, resident, shared = _text(f'/proc/{name}/statm').split()[:3]
            memory += (int(resident) - int(shared)) * page
            counters = dict(line.split(': ') for line in _text(f'/proc/{name}/io').splitlines())
            read += int(counters['read_bytes'])
            written += int(counters['write_bytes'])
        except OSError:
            # It ended meanwhile, or is none of ours.
            continue
    started = int(_text(f'/proc/{init}/stat').rpartition(') ')[2].split()[19]) / tick
    received = sent = 0
    for line in _text(f'/proc/{init}/net/dev').splitlines()[2:]:
        interface, _, counters = line.partition(':')
        if interface.strip() != 'lo':
            received += int(counters.split()[0])
            sent += int(counters.split()[8])
    return {
        'cpuSeconds': cpu / tick,
        'memoryBytes': memory,
        'diskReadBytes': read,
        'diskWriteBytes': written,
        'networkRxBytes': received,
        'networkTxBytes': sent,
        'uptimeMs': max(0, round((time.clock_gettime(time.CLOCK_BOOTTIME) - started) * 1000)),
    }


def _text(path):
    # The kernel cuts a process's name to 15 bytes, perhaps in the middle of a letter.
    with open(path, errors='replace') as file:
        return file.read()
