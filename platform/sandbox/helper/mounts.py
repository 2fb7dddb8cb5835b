"""The guest's folders, gathered where its own root user can reach them.

A folder travels as a mount that is attached nowhere yet. As root the machine's side makes these, since only
it may change how owners appear; an ordinary user's files belong to the guest already, and its root can.
"""

import errno
import os
import time

import disks
import guest_ids
import kernel
from problem import Problem

# Mounted over in mount namespaces of our own only; every Linux system has the folder.
STAGE = '/mnt'
# What bubblewrap mounts in every guest, beside the plan's mounts.
SYSTEM_MOUNT_POINTS = ('/proc', '/dev', '/run', '/var/tmp')


class Volumes:
    """The mounted disk images, and the loop devices and FUSE servers that must end before all data is in them."""

    def __init__(self, with_kernel):
        self.with_kernel = with_kernel
        # The backing file of each loop device.
        self.loop_devices = {}
        self.fuse_servers = []

    def mount(self, image, target):
        os.mkdir(target)
        disks.repair_after_crash(image)
        if self.with_kernel:
            device, kernel_name = disks.mount_with_kernel(image, target)
            self.loop_devices[device] = kernel_name
        else:
            self.fuse_servers.append(disks.mount_with_fuse(image, target))

    def wait_until_written(self):
        for server in self.fuse_servers:
            server.wait()
        for device, image in self.loop_devices.items():
            # All data is in the image once the device is detached; it may have another backing file by then.
            while disks.image_behind(device) == image:
                time.sleep(0.002)


def file_owners():
    """How the owners of this machine's files appear in a guest that root starts."""
    return guest_ids.map_descriptor(guest_ids.root_file_maps())


def gather(plan, volumes, folder_owners=None, disk_owners=None):
    """Returns file descriptors of detached mounts: the image's layers, the guest's own layer, then the plan's.

    Only the machine's root can say which owners the guest sees in its folders and on its disks.
    """
    machine_root = folder_owners is not None

    def take(path, flags=0, owners=None):
        # An ordinary user can't leave out what is mounted below a folder.
        return kernel.clone_tree(path, flags, owners, recursive=not machine_root)

    prepare_layer(plan['layer'], guest_ids.ROOT_RANGE if machine_root else 0)
    opened = f'{plan["folder"]}/opened'
    os.makedirs(opened, exist_ok=True)
    kernel.mount('tmpfs', opened, 'tmpfs', 0, 'size=1m')
    trees, real_folders = [], []
    try:
        trees += [take(plan['system'], kernel.MOUNT_READ_ONLY), take(plan['layer'])]
        for number, mount in enumerate(plan['mounts']):
            if mount['kind'] == 'tmpfs':
                continue
            folder, owners = mount.get('folder'), folder_owners
            if mount['kind'] == 'bind':
                real_folders.append(kernel.open_real_folder(mount['hostPath']))
                folder = f'/proc/self/fd/{real_folders[-1]}'
            elif mount['isImage']:
                volumes.mount(f'{folder}/disk.raw', f'{opened}/{number}')
                folder, owners = disks.content_folder(f'{opened}/{number}'), disk_owners
            try:
                trees.append(take(folder, restrictions_of(mount), owners))
            except OSError as error:
                # Some file systems have no id-mapped mounts; a read-only mount can do without.
                if error.errno != errno.EINVAL or not mount.get('readonly'):
                    raise
                trees.append(take(folder, restrictions_of(mount)))
    except BaseException:
        # The clean-up waits until the images are unmounted, which an open descriptor would prevent.
        for tree in trees:
            os.close(tree)
        raise
    finally:
        for folder in real_folders:
            os.close(folder)
        kernel.unmount(opened, kernel.MNT_DETACH)
    return trees


def prepare_layer(layer, owner):
    # The guest's root may not own this folder but must enter it; the folders above keep other users out.
    os.chmod(layer, 0o755)
    for name in ('upper', 'work'):
        os.mkdir(f'{layer}/{name}')
        os.chown(f'{layer}/{name}', owner, owner)


def restrictions_of(mount):
    flags = {
        'readonly': kernel.MOUNT_READ_ONLY,
        'noexec': kernel.MOUNT_NO_EXEC,
        'nosuid': kernel.MOUNT_NO_SETUID,
        'nodev': kernel.MOUNT_NO_DEVICES,
    }
    return sum(flag for name, flag in flags.items() if mount.get(name))


def assemble(plan, trees):
    """Attaches everything below one folder; returns bubblewrap's arguments for the system and for the mounts."""
    kernel.mount('tmpfs', STAGE, 'tmpfs', 0, 'mode=755,size=1m')
    system, layer, *trees = trees
    root = mount_system(system, layer)
    for path in SYSTEM_MOUNT_POINTS:
        refuse_links(root, '', path)

    mount_words, places = [], {}
    for number, mount in enumerate(plan['mounts']):
        path = mount['guestPath']
        around = next((one for one in places if path.startswith(f'{one}/')), '')
        refuse_links(places.get(around, root), around, path)
        if mount['kind'] == 'tmpfs':
            mount_words += ['--perms', '1777', '--size', str(mount['sizeMib'] << 20), '--tmpfs', path]
        elif around:
            attach(trees.pop(0), open_below(places[around], path[len(around) + 1 :]))
        else:
            places[path] = make_folder(f'{STAGE}/{number}')
            attach(trees.pop(0), places[path])
            mount_words += ['--bind', places[path], path]
    return ['--bind', root, '/'], mount_words


def mount_system(system, layer):
    """Mounts the overlay that becomes the guest's `/`; bubblewrap 0.8 has no options for that."""
    attach(system, make_folder(f'{STAGE}/system'))
    attach(layer, make_folder(f'{STAGE}/layer'))
    lowest_first = [f'{STAGE}/system/{name}' for name in sorted(os.listdir(f'{STAGE}/system'))]
    if os.path.isdir(f'{STAGE}/layer/base'):
        lowest_first.append(f'{STAGE}/layer/base')
    lower = ':'.join(reversed(lowest_first))
    options = f'lowerdir={lower},upperdir={STAGE}/layer/upper,workdir={STAGE}/layer/work,userxattr'
    root = make_folder(f'{STAGE}/root')
    kernel.mount('overlay', root, 'overlay', kernel.MOUNT_NO_SETUID | kernel.MOUNT_NO_DEVICES, options)
    return root


def refuse_links(folder, guest_folder, mount_point):
    """Before 0.12 bubblewrap follows a link on the way to a mount point out to this machine (CVE-2026-87766).

    The guest's root can leave one there, and a snapshot keeps it. `folder` is what the guest sees as `guest_folder`.
    """
    way = ''
    for name in mount_point.removeprefix(guest_folder).strip('/').split('/'):
        way += f'/{name}'
        if os.path.islink(folder + way):
            raise Problem(f'Nothing can be mounted at {mount_point}: {guest_folder}{way} is a link in the guest.')


def make_folder(path):
    os.mkdir(path)
    return path


def open_below(place, path):
    """Opens a folder that the guest can change, one name at a time: a link in it could lead anywhere."""
    folder = os.open(place, os.O_PATH | os.O_DIRECTORY)
    for name in path.split('/'):
        inner = os.open(name, os.O_PATH | os.O_DIRECTORY | os.O_NOFOLLOW, dir_fd=folder)
        os.close(folder)
        folder = inner
    return folder


def attach(tree, target):
    folder = os.open(target, os.O_PATH | os.O_DIRECTORY) if isinstance(target, str) else target
    kernel.attach_tree(tree, folder)
    os.close(folder)
    os.close(tree)


def release(volumes):
    kernel.unmount(STAGE, kernel.MNT_DETACH)
    volumes.wait_until_written()


def make_mount_points(mounts):
    """Makes the folders of mounts that lie inside others, on the machine's side; returns the new ones."""
    made = []
    for mount in mounts:
        for around in mounts:
            if around['kind'] == 'bind' and mount['guestPath'].startswith(f'{around["guestPath"]}/'):
                folder = around['hostPath'] + mount['guestPath'][len(around['guestPath']) :]
                if os.path.islink(folder) or (os.path.exists(folder) and not os.path.isdir(folder)):
                    raise Problem(f'{mount["guestPath"]} is not a folder in the app.')
                if not os.path.exists(folder):
                    os.mkdir(folder)
                    made.append(folder)
    return made
