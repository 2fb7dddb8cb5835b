"""Enforces the quota of volumes that are plain folders, by measuring them every few seconds."""

import math
import os
import subprocess
import time

SECONDS_BETWEEN = 5
# Bytes, and places for files: empty ones use up a disk too.
NEARLY_FULL = (256 * 1024 * 1024, 10_000)
# Measuring a large folder is slow, and may take no more than this share of the time.
BUSY_SHARE = 0.05


class Quotas:
    def __init__(self, plan, disk):
        folders = [one for one in plan['mounts'] if one['kind'] == 'volume' and not one['isImage']]
        # Opened before other mounts cover the way there.
        self.limits = {os.open(one['folder'], os.O_RDONLY): one['quotaMib'] << 20 for one in folders}
        self.sizes = {}
        self.disk = disk
        self.free = free_on(disk)
        self.next = time.monotonic() + SECONDS_BETWEEN
        self.ended_writers = False

    def seconds_to_next(self):
        return max(0, self.next - time.monotonic())

    def are_outgrown(self):
        """Whether a volume is too large and still grows: one that is over its quota may still be emptied."""
        started = time.monotonic()
        outgrown = False
        for folder, limit in self.limits.items():
            size = size_of(folder)
            if size is None:
                continue
            outgrown = outgrown or size > max(limit, self.sizes.get(folder, 0))
            self.sizes[folder] = size
        # Files that were deleted while open lie in no folder, and fill the machine's disk all the same.
        free = free_on(self.disk)
        outgrown = outgrown or any(now < min(few, before) for now, few, before in zip(free, NEARLY_FULL, self.free))
        self.free = free
        taken = time.monotonic() - started
        self.next = time.monotonic() + max(SECONDS_BETWEEN, taken / BUSY_SHARE)
        # What was written until the writers had ended is no new growth.
        self.ended_writers = outgrown and not self.ended_writers
        return self.ended_writers


def free_on(disk):
    status = os.statvfs(disk)
    # Some file systems, such as Btrfs, have no fixed number of places and report none at all.
    places = status.f_favail if status.f_files else math.inf
    return status.f_bavail * status.f_frsize, places


def size_of(folder):
    """None when it can't be measured now: this machine may be short of processes or memory for a while."""
    # Python's own walk leaves out, without a word, what lies deeper than a path can be long.
    command = ['du', '--summarize', '--block-size=1', f'/proc/self/fd/{folder}/']
    try:
        measured = subprocess.run(command, pass_fds=[folder], stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
    except OSError:
        return None
    # `du` also fails when a file vanishes meanwhile, and tells the size all the same.
    size = measured.stdout.partition(b'\t')[0]
    return int(size) if size else None
