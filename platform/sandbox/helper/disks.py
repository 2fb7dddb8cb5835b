"""The ext4 images that hold a guest's data: formatted, checked and mounted.

Owners on disk are the guest's own ids, so that a copy of an image means the same on every machine.
"""

import os
import signal
import stat
import struct
import subprocess
import threading
import time

import kernel
from guest_ids import APP_USER
from problem import Problem

# The root of an ext4 file system holds `lost+found`; the guest gets this folder in it.
CONTENT = 'content'
FUSE_OPTIONS = 'allow_other,default_permissions,nosuid,nodev,noatime'
MOUNT_SECONDS = 60


def format_disk(path, size_mib):
    with open(path, 'xb') as disk:
        os.truncate(disk.fileno(), size_mib * 1024 * 1024)
    # A small journal and tables written on first use keep an empty disk, and copies of it, near 1 MiB.
    _run(
        ['mkfs.ext4', '-q', '-F', '-m', '0', '-J', 'size=4',
         '-E', 'lazy_itable_init=1,lazy_journal_init=1,nodiscard', path],
        f'{path} could not be formatted',
    )  # fmt: skip


def repair_after_crash(path):
    with open(path, 'rb') as disk:
        disk.seek(1024)
        superblock = disk.read(1024)
    state, needs_recovery = struct.unpack_from('<H', superblock, 58)[0], superblock[96] & 4
    if state == 1 and not needs_recovery:
        return
    for how in ('-p', '-y'):
        done = subprocess.run(['e2fsck', how, path], stdin=subprocess.DEVNULL, capture_output=True, text=True)
        if done.returncode < 4:
            return
    raise Problem(f'{path} is damaged: {done.stdout.strip()[-500:]}')


def mount_with_kernel(path, target):
    """Returns the name of the loop device behind it, and what the kernel calls the image."""
    descriptor, device = kernel.open_loop_device(path)
    try:
        flags = kernel.MOUNT_NO_SETUID | kernel.MOUNT_NO_DEVICES | kernel.MS_NO_ACCESS_TIMES
        kernel.mount(device, target, 'ext4', flags)
    finally:
        os.close(descriptor)
    name = device.removeprefix('/dev/')
    return name, image_behind(name)


def image_behind(loop_device):
    try:
        with open(f'/sys/block/{loop_device}/loop/backing_file') as file:
            return file.read()
    except FileNotFoundError:
        return None


def mount_with_fuse(path, target):
    """Returns the process that serves it; it ends, with everything written, after the unmount."""
    unmounted = os.stat(target).st_dev
    server = subprocess.Popen(
        [*kernel.DIES_WITH_PARENT, 'fuse2fs', '-f', '-o', FUSE_OPTIONS, path, target],
        stdin=subprocess.DEVNULL,
        stdout=subprocess.DEVNULL,
        stderr=subprocess.PIPE,
    )
    # A timer, since `stat` itself blocks on a mount whose server doesn't answer.
    limit = threading.Timer(MOUNT_SECONDS, server.kill)
    limit.start()
    try:
        while os.stat(target).st_dev == unmounted:
            if server.poll() is not None:
                reason = server.communicate()[1].decode().strip()
                too_long = server.returncode == -signal.SIGKILL
                raise Problem(f'{path} could not be mounted: {"fuse2fs took too long" if too_long else reason}')
            time.sleep(0.002)
    finally:
        limit.cancel()
    return server


def content_folder(target):
    folder = f'{target}/{CONTENT}'
    if not os.path.lexists(folder):
        os.mkdir(folder, 0o755)
        os.chown(folder, APP_USER, APP_USER)
    # An image may come from anyone, and a link in it would be followed to a folder of this machine.
    if not stat.S_ISDIR(os.lstat(folder).st_mode):
        raise Problem(f'The disk is damaged: its {CONTENT} is no folder.')
    return folder


def _run(command, what):
    done = subprocess.run(command, stdin=subprocess.DEVNULL, capture_output=True, text=True)
    if done.returncode != 0:
        raise Problem(f'{what}: {done.stderr.strip()}')
