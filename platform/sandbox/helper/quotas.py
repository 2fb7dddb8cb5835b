"""Holds volumes that are plain folders to their size: nothing but a look tells how much is in them."""

import os
import time

SECONDS_BETWEEN = 5
# A large folder takes long to look through, and may take no more than this part of the time.
BUSY_SHARE = 0.05


class Quotas:
    def __init__(self, plan, stop_growth):
        folders = [one for one in plan['mounts'] if one['kind'] == 'volume' and not one['isImage']]
        self.limits = {one['folder']: one['quotaMib'] * 1024 * 1024 for one in folders}
        self.sizes = {}
        self.stop_growth = stop_growth
        self.next = time.monotonic() + SECONDS_BETWEEN

    def seconds_to_next(self):
        return max(0, self.next - time.monotonic()) if self.limits else None

    def measure(self):
        started = time.monotonic()
        for folder, limit in self.limits.items():
            size = size_of(folder)
            # What is too large already may still be made smaller, so only growth is stopped.
            if size > limit and size > self.sizes.get(folder, limit):
                self.stop_growth()
            self.sizes[folder] = size
        taken = time.monotonic() - started
        self.next = time.monotonic() + max(SECONDS_BETWEEN, taken / BUSY_SHARE)


def size_of(folder):
    total = 0
    for inner, _, files in os.walk(folder):
        for name in files:
            try:
                status = os.lstat(os.path.join(inner, name))
            except OSError:
                continue
            total += status.st_blocks * 512 // status.st_nlink
    return total
