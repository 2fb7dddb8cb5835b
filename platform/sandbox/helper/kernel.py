"""The few system calls that Python's own library doesn't offer."""

import ctypes
import errno
import fcntl
import os
import struct

CLONE_NEWNS = 0x00020000
CLONE_NEWUSER = 0x10000000
CLONE_NEWNET = 0x40000000

MOUNT_READ_ONLY = 0x1
MOUNT_NO_SETUID = 0x2
MOUNT_NO_DEVICES = 0x4
MOUNT_NO_EXEC = 0x8
MOUNT_ID_MAPPED = 0x00100000

MS_NO_ACCESS_TIMES = 0x400
MS_REC = 0x4000
MS_PRIVATE = 1 << 18
MS_SLAVE = 1 << 19
MNT_DETACH = 2

# These numbers are the same on every architecture that we run on.
SYS_OPEN_TREE = 428
SYS_MOVE_MOUNT = 429
SYS_OPENAT2 = 437
SYS_MOUNT_SETATTR = 442
SYS_KEYCTL = {'x86_64': 250, 'aarch64': 219}[os.uname().machine]

AT_FDCWD = -100
AT_EMPTY_PATH = 0x1000
AT_RECURSIVE = 0x8000
OPEN_TREE_CLONE = 1
OPEN_TREE_CLOEXEC = os.O_CLOEXEC
RESOLVE_NO_SYMLINKS = 0x4
MOVE_MOUNT_F_EMPTY_PATH = 0x4
MOVE_MOUNT_T_EMPTY_PATH = 0x40

PR_SET_PDEATHSIG = 1
PR_SET_DUMPABLE = 4
KEYCTL_JOIN_SESSION_KEYRING = 1

# A command prefix. Setting the signal in `preexec_fn` would force a full fork, which is many times slower.
DIES_WITH_PARENT = ('setpriv', '--pdeathsig', 'KILL')

_libc = ctypes.CDLL(None, use_errno=True)


def _checked(result, what):
    if result < 0:
        error = ctypes.get_errno()
        raise OSError(error, f'{what}: {os.strerror(error)}')
    return result


def _syscall(what, number, *arguments):
    return _checked(_libc.syscall(ctypes.c_long(number), *arguments), what)


def unshare(flags):
    _checked(_libc.unshare(ctypes.c_int(flags)), 'unshare')


def prctl(option, value):
    _checked(_libc.prctl(ctypes.c_int(option), ctypes.c_ulong(value), 0, 0, 0), 'prctl')


def join_new_session_keyring():
    _syscall('keyctl', SYS_KEYCTL, ctypes.c_long(KEYCTL_JOIN_SESSION_KEYRING), None)


def mount(source, target, kind, flags=0, options=''):
    _checked(
        _libc.mount(source.encode(), target.encode(), kind.encode(), ctypes.c_ulong(flags), options.encode()),
        f'mount {target}',
    )


def unmount(target, flags=0):
    _checked(_libc.umount2(target.encode(), ctypes.c_int(flags)), f'unmount {target}')


def keep_mounts_inside():
    """What is mounted here stays here; what the machine unmounts still goes, so that a disk can be taken out."""
    _checked(_libc.mount(None, b'/', None, ctypes.c_ulong(MS_REC | MS_SLAVE), None), 'mount /')


def open_loop_device(path):
    """A block device with the file behind it; the kernel drops it after the last unmount."""
    get_free, configure, drop_when_unused = 0x4C82, 0x4C0A, 4
    with open(path, 'r+b') as file, open('/dev/loop-control') as control:
        while True:
            device = f'/dev/loop{fcntl.ioctl(control, get_free)}'
            descriptor = os.open(device, os.O_RDWR | os.O_CLOEXEC)
            # struct loop_config: the file, the block size, and of the long rest only the flags.
            config = struct.pack('II52xI176x64x', file.fileno(), 0, drop_when_unused)
            try:
                fcntl.ioctl(descriptor, configure, config)
                return descriptor, device
            except OSError as error:
                os.close(descriptor)
                # Somebody else took it first.
                if error.errno != errno.EBUSY:
                    raise


def open_real_folder(path):
    """Refuses a link on the way: another guest may have put it there since the person agreed to the folder."""
    how = struct.pack('QQQ', os.O_PATH | os.O_DIRECTORY | os.O_CLOEXEC, 0, RESOLVE_NO_SYMLINKS)
    return _syscall(f'open {path}', SYS_OPENAT2, AT_FDCWD, os.fsencode(path), how, ctypes.c_size_t(len(how)))


def clone_tree(path, attributes=0, owners=None, recursive=False):
    """A mount of the folder that is attached nowhere yet.

    `owners` is a user namespace whose id map the mount applies to the files' owners.
    """
    deep = AT_RECURSIVE if recursive else 0
    flags = OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC | deep
    tree = _syscall(f'open {path}', SYS_OPEN_TREE, AT_FDCWD, os.fsencode(path), ctypes.c_uint(flags))
    if owners is not None:
        attributes |= MOUNT_ID_MAPPED
    # struct mount_attr: set, clear, propagation, user namespace. A disk that the machine mounts below the folder
    # later would otherwise appear in the guest too, and without these attributes: writable in a read-only folder.
    wanted = struct.pack('QQQQ', attributes, 0, MS_PRIVATE, owners or 0)
    try:
        _syscall(
            f'restrict {path}', SYS_MOUNT_SETATTR, tree, b'', ctypes.c_uint(AT_EMPTY_PATH | deep),
            wanted, ctypes.c_size_t(len(wanted)),
        )
    except OSError:
        os.close(tree)
        raise
    return tree


def attach_tree(tree, target):
    """Mounts it on a folder given by descriptor, so that no link on the way can lead elsewhere."""
    _syscall(
        'attach mount', SYS_MOVE_MOUNT, tree, b'', target, b'',
        ctypes.c_uint(MOVE_MOUNT_F_EMPTY_PATH | MOVE_MOUNT_T_EMPTY_PATH),
    )
