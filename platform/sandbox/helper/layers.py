"""Layers of a guest's system on disk: what changed above the image, in overlay's own form."""

import hashlib
import os
import stat
import subprocess

from problem import Problem

OPAQUE = 'user.overlay.opaque'


def is_opaque(folder):
    try:
        return os.getxattr(folder, OPAQUE) == b'y'
    except OSError:
        return False


def merge(image, sources, target):
    """Makes one layer above the image of several, the lowest first.

    Files are shared by hard links, so a copy costs next to nothing: no layer's files change once its guest ended.
    """
    os.mkdir(target)
    for source in sources:
        _lay_over(source, target, [entry.path for entry in os.scandir(image)])


def _lay_over(source, target, below):
    copy_attributes(source, target)
    # The image's folders that show through this one.
    below = [] if is_opaque(target) else [folder for folder in below if os.path.isdir(folder)]
    with os.scandir(source) as entries:
        for entry in entries:
            above = f'{target}/{entry.name}'
            covered = [f'{folder}/{entry.name}' for folder in below]
            is_folder = entry.is_dir(follow_symlinks=False)
            joins = is_folder and not is_opaque(entry.path) and os.path.isdir(above) and not os.path.islink(above)
            if os.path.lexists(above) and not joins:
                remove(above)
            if not is_folder:
                # A whiteout with nothing below it to hide would show up in listings.
                if not is_whiteout(entry) or any(map(os.path.lexists, covered)):
                    os.link(entry.path, above, follow_symlinks=False)
                continue
            if not joins:
                os.mkdir(above)
            _lay_over(entry.path, above, covered)
    status = os.stat(source)
    os.utime(target, ns=(status.st_atime_ns, status.st_mtime_ns))


def is_whiteout(entry):
    status = entry.stat(follow_symlinks=False)
    return stat.S_ISCHR(status.st_mode) and status.st_rdev == 0


def copy_attributes(source, target):
    status = os.stat(source)
    os.chown(target, status.st_uid, status.st_gid)
    os.chmod(target, stat.S_IMODE(status.st_mode))
    if is_opaque(source):
        os.setxattr(target, OPAQUE, b'y')


def remove(path):
    if os.path.isdir(path) and not os.path.islink(path):
        remove_all([path])
    elif os.path.lexists(path):
        os.unlink(path)


def remove_all(paths):
    """Removes whatever can be removed, and only then complains of the rest."""
    # `shutil.rmtree` gives up on folders nested a thousand deep, which any app can leave.
    done = subprocess.run(['rm', '--recursive', '--force', '--', *paths], capture_output=True, text=True)
    if done.returncode != 0:
        raise Problem(done.stderr.strip())


def digest(layer):
    """One hash of every name, owner, mode and content, and the size of the files."""
    total, size = hashlib.sha256(), 0
    for folder, folders, files in os.walk(layer):
        folders.sort()
        for name in sorted(folders + files):
            path = os.path.join(folder, name)
            status = os.lstat(path)
            facts = (os.path.relpath(path, layer), status.st_mode, status.st_uid, status.st_gid, status.st_rdev)
            total.update(repr(facts).encode('utf-8', 'surrogateescape'))
            if stat.S_ISREG(status.st_mode):
                with open(path, 'rb') as file:
                    total.update(hashlib.file_digest(file, 'sha256').digest())
                size += status.st_size
            elif stat.S_ISLNK(status.st_mode):
                total.update(os.fsencode(os.readlink(path)))
    return {'digest': f'sha256:{total.hexdigest()}', 'sizeBytes': size}
