"""How a guest's user and group ids map to this machine's."""

import json
import os
import pwd
import signal
import subprocess

import kernel
from problem import Problem

# The user that apps run as in the guest.
APP_USER = 10001
GUEST_IDS = 65536

# Between the ranges that systemd keeps for containers and for foreign images: nobody hands these out.
ROOT_RANGE = 0x70000000


def _subordinate_range(file, names):
    end_of_others = 100_000
    try:
        with open(file) as lines:
            for name, first, count in (line.strip().split(':') for line in lines if line.strip()):
                if name in names and int(count) >= GUEST_IDS:
                    return int(first)
                end_of_others = max(end_of_others, int(first) + int(count))
    except (OSError, ValueError):
        pass
    free = f'{end_of_others}-{end_of_others + GUEST_IDS - 1}'
    raise Problem(
        f'{file} gives {names[0]} no range of {GUEST_IDS} subordinate ids.',
        f'sudo usermod --add-subuids {free} --add-subgids {free} {names[0]}',
    )


def _person_between(first, person):
    """Maps the app's user to the person, so that files of mode 0600 are the app's own."""
    above = APP_USER + 1
    return [(0, first, APP_USER), (APP_USER, person, 1), (above, first + APP_USER, GUEST_IDS - above)]


def guest_maps():
    """The guest's user and group ids as (guest id, id on this machine, count)."""
    if os.geteuid() == 0:
        # No guest id is ever root here: a guest that is could change settings of the machine.
        everyone = [(0, ROOT_RANGE, GUEST_IDS)]
        return everyone, everyone
    names = (pwd.getpwuid(os.getuid()).pw_name, str(os.getuid()))
    users = _subordinate_range('/etc/subuid', names)
    groups = _subordinate_range('/etc/subgid', names)
    return _person_between(users, os.getuid()), _person_between(groups, os.getgid())


def root_file_maps():
    """For a mount that shows root's files as the app's, and keeps what other guest users own apart."""
    return [
        (0, ROOT_RANGE + APP_USER, 1),
        (ROOT_RANGE, ROOT_RANGE, APP_USER),
        (ROOT_RANGE + APP_USER + 1, ROOT_RANGE + APP_USER + 1, GUEST_IDS - APP_USER - 1),
    ]


def write_maps(pid, users, groups):
    for kind, mapping in (('uid', users), ('gid', groups)):
        if os.geteuid() == 0:
            with open(f'/proc/{pid}/{kind}_map', 'w') as file:
                file.write('\n'.join(' '.join(map(str, line)) for line in mapping))
            continue
        numbers = [str(number) for line in mapping for number in line]
        done = subprocess.run([f'new{kind}map', str(pid), *numbers], capture_output=True, text=True)
        if done.returncode != 0:
            raise Problem(f'new{kind}map: {done.stderr.strip()}')


def map_descriptor(mapping):
    """A user namespace that only stands for an id map; mounts take it as such."""
    pid = _start_in_user_namespace(signal.pause, 0, mapping, mapping)
    try:
        return os.open(f'/proc/{pid}/ns/user', os.O_RDONLY | os.O_CLOEXEC)
    finally:
        os.kill(pid, signal.SIGKILL)
        os.waitpid(pid, 0)


def enter_namespaces(child, flags, dies_with_parent=True):
    """Runs `child` in a new process, in a user namespace of the guest's ids, as its root; returns the process id."""
    return _start_in_user_namespace(child, flags, *guest_maps(), dies_with_parent)


def _start_in_user_namespace(child, flags, users, groups, dies_with_parent=True):
    ready_read, ready_write = os.pipe()
    mapped_read, mapped_write = os.pipe()
    pid = os.fork()
    if pid == 0:
        status = 1
        try:
            os.close(ready_read)
            os.close(mapped_write)
            kernel.unshare(kernel.CLONE_NEWUSER | flags)
            os.write(ready_write, b'1')
            if os.read(mapped_read, 1) == b'1':
                os.close(ready_write)
                os.close(mapped_read)
                os.umask(0o022)
                os.setgroups([])
                os.setresgid(0, 0, 0)
                os.setresuid(0, 0, 0)
                if dies_with_parent:
                    kernel.prctl(kernel.PR_SET_PDEATHSIG, signal.SIGKILL)
                # Changing ids made the process undumpable, and pasta could not open its namespaces.
                kernel.prctl(kernel.PR_SET_DUMPABLE, 1)
                status = child() or 0
        except BaseException as error:
            os.write(2, f'{error}\n'.encode())
        finally:
            os._exit(status)
    os.close(ready_write)
    os.close(mapped_read)
    try:
        if os.read(ready_read, 1) != b'1':
            raise Problem('This system forbids user namespaces.')
        write_maps(pid, users, groups)
        os.write(mapped_write, b'1')
    except BaseException:
        os.kill(pid, signal.SIGKILL)
        os.waitpid(pid, 0)
        raise
    finally:
        os.close(ready_read)
        os.close(mapped_write)
    return pid


def start_as_guest_root(folder, work):
    """Gives the folder to the guest's root and runs `work` as it, in there."""
    if os.geteuid() == 0:
        os.chown(folder, ROOT_RANGE, ROOT_RANGE)
    # The guest's user ids may not be allowed to search the folder's parents, so it is entered first.
    here = os.open('.', os.O_RDONLY)
    os.chdir(folder)

    def own_and_work():
        os.chown('.', 0, 0)
        return work()

    try:
        return enter_namespaces(own_and_work, 0)
    finally:
        os.fchdir(here)
        os.close(here)


def run_with_guest_ids(work):
    """Runs `work` with rights over the files of every guest user id, and returns its result."""
    if os.geteuid() == 0:
        return work()
    read, write = os.pipe()

    def report():
        os.write(write, json.dumps(work()).encode())

    pid = enter_namespaces(report, 0)
    os.close(write)
    with open(read) as pipe:
        answer = pipe.read()
    os.waitpid(pid, 0)
    if not answer:
        raise Problem('Files of the guest could not be handled.')
    return json.loads(answer)
