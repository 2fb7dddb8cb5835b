"""Holds volumes that are plain folders to their size: nothing but a look tells how much is in them."""

import os
import time

SECONDS_BETWEEN = 5
# A large folder takes long to look through, and may take no more than this part of the time.
BUSY_SHARE = 0.05


class Quotas:
    def __init__(self, plan):
        folders = [one for one in plan['mounts'] if one['kind'] == 'volume' and not one['isImage']]
        # Opened before other mounts cover the way there.
        self.limits = {os.open(one['folder'], os.O_RDONLY): one['quotaMib'] << 20 for one in folders}
        self.sizes = {}
        self.next = time.monotonic() + SECONDS_BETWEEN

    def seconds_to_next(self):
        return max(0, self.next - time.monotonic()) if self.limits else None

    def are_outgrown(self):
        """Whether a volume is too large and still grows: what is too large may be made smaller."""
        started = time.monotonic()
        outgrown = False
        for folder, limit in self.limits.items():
            size = size_of(f'/proc/self/fd/{folder}/')
            outgrown = outgrown or size > max(limit, self.sizes.get(folder, 0))
            self.sizes[folder] = size
        taken = time.monotonic() - started
        self.next = time.monotonic() + max(SECONDS_BETWEEN, taken / BUSY_SHARE)
        return outgrown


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
