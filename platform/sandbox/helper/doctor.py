"""Finds out whether guests run here, by starting one, and says what helps when they don't."""

import json
import os
import re
import shlex
import shutil
import socket
import subprocess
import sys
import tempfile

import disks
import guest_ids
import kernel
import layers
from problem import Problem

# Program: Debian's package. The last ones are only for ordinary users.
PROGRAMS = {
    'bwrap': 'bubblewrap',
    'pasta': 'passt',
    'nft': 'nftables',
    'ip': 'iproute2',
    'mkfs.ext4': 'e2fsprogs',
    'e2fsck': 'e2fsprogs',
}
PROGRAMS_FOR_USERS = {'newuidmap': 'uidmap', 'newgidmap': 'uidmap', 'fuse2fs': 'fuse2fs'}
OLDEST_BUBBLEWRAP = (0, 8)
# What may forbid user namespaces.
APPARMOR_RULE = 'kernel/apparmor_restrict_unprivileged_userns'
DEBIAN_RULE = 'kernel/unprivileged_userns_clone'
NAMESPACE_RULES = (APPARMOR_RULE, DEBIAN_RULE, 'user/max_user_namespaces')
# They can't hold what a guest changes in its system.
REMOTE_OR_LAYERED = ('nfs', 'overlayfs')
DEVICES_FOR_USERS = ('/dev/fuse', '/dev/net/tun')


def examine(home):
    """Raises a Problem when guests can't run here; else returns a report for the person."""
    is_root = os.geteuid() == 0
    check_programs(PROGRAMS if is_root else PROGRAMS | PROGRAMS_FOR_USERS)
    if not is_root:
        check_devices()
    guest_ids.guest_maps()
    held = trial_result(home)
    own = [name for name in ('memory', 'cpu', 'pids') if name not in held]
    limits = f'{", ".join(own)} without a control group' if own else 'all by control groups'
    return f'A guest started and ended. Limits: {limits}.\nApps share the kernel of this machine.'


def check_programs(programs):
    missing = sorted({package for program, package in programs.items() if not shutil.which(program)})
    if missing:
        raise Problem(f'Missing: {", ".join(missing)}.', f'sudo apt-get install {" ".join(missing)}')


def check_bubblewrap():
    version = subprocess.run(['bwrap', '--version'], capture_output=True, text=True).stdout
    numbers = tuple(map(int, re.findall(r'\d+', version)[:2]))
    if numbers < OLDEST_BUBBLEWRAP:
        wanted = '.'.join(map(str, OLDEST_BUBBLEWRAP))
        raise Problem(
            f'{version.strip()} is too old; {wanted} or later is needed.',
            'sudo apt-get update && sudo apt-get install bubblewrap',
        )


def check_devices():
    for device in DEVICES_FOR_USERS:
        if not os.access(device, os.R_OK | os.W_OK):
            raise Problem(f'{device} may not be opened by you.', f'sudo chmod 666 {device}')


def check_file_system(folder):
    found = subprocess.run(['stat', '--file-system', '--format=%T', folder], capture_output=True, text=True)
    kind = found.stdout.strip()
    if kind in REMOTE_OR_LAYERED:
        raise Problem(
            f"Apps can't run on the file system of {folder} ({kind}). Set QUORLIN_DATA_DIR (for tests, TMPDIR) to a"
            ' folder on a local disk or, in a container, on a volume. Then start again.'
        )


def check_user_namespaces():
    # Which system call failed would stand before the remedy.
    errors, nowhere = os.dup(2), os.open(os.devnull, os.O_WRONLY)
    os.dup2(nowhere, 2)
    try:
        pid = guest_ids.enter_namespaces(kernel.keep_mounts_inside, kernel.CLONE_NEWNS)
        _, status = os.waitpid(pid, 0)
    except Problem:
        status = 1
    finally:
        os.dup2(errors, 2)
        os.close(errors)
        os.close(nowhere)
    if status == 0:
        return
    raise Problem('This system forbids user namespaces to programs like this one.', namespace_remedy())


def namespace_remedy():
    if setting(APPARMOR_RULE) == '1':
        # Each version of a packaged file is unpacked into a folder of its own.
        helper = re.sub(r'(/unpacked/[^/]+)/[0-9a-f]{16}/', r'\1/*/', os.path.realpath(sys.argv[0]))
        profile = f'abi <abi/4.0>,\nprofile quorlin-msb "{helper}" flags=(unconfined) {{\n  userns,\n}}'
        file = '/etc/apparmor.d/quorlin-msb'
        return f'echo {shlex.quote(profile)} | sudo tee {file} && sudo apparmor_parser --replace {file}'
    if setting(DEBIAN_RULE) == '0':
        return change_for_good('kernel.unprivileged_userns_clone=1')
    return change_for_good('user.max_user_namespaces=15000')


def change_for_good(rule):
    # Of the files in there, the last one by name counts.
    file = '/etc/sysctl.d/zz-quorlin.conf'
    return f'echo {rule} | sudo tee -a {file} && sudo sysctl -p {file}'


def setting(name):
    try:
        with open(f'/proc/sys/{name}') as file:
            return file.read().strip()
    except OSError:
        return None


def trial_result(home):
    """A trial guest would hold up every start of the application, so one that passed counts until something changes."""
    note, now = f'{home.folder}/passed-trial.json', circumstances()
    try:
        with open(note) as file:
            passed = json.load(file)
        if passed['circumstances'] == now:
            return passed['held']
    except (OSError, ValueError, KeyError, TypeError):
        # Without a sound note there is a trial.
        pass
    os.makedirs(home.folder, exist_ok=True)
    check_file_system(home.folder)
    check_bubblewrap()
    check_user_namespaces()
    held = start_trial_guest(home)
    try:
        with open(note, 'w') as file:
            json.dump({'circumstances': now, 'held': held}, file)
    except OSError:
        # Then the next start has a trial too.
        pass
    return held


def circumstances():
    """What a trial depends on: this boot of the machine, its rules, this user and container, and all programs."""
    programs = filter(None, map(shutil.which, PROGRAMS | PROGRAMS_FOR_USERS))
    helper = os.path.dirname(__file__)
    own_files = sorted(entry.path for entry in os.scandir(helper) if entry.is_file())
    return {
        'boot': setting('kernel/random/boot_id'),
        'user': os.geteuid(),
        'rules': [setting(name) for name in NAMESPACE_RULES],
        # An AppArmor profile allows user namespaces to a program by its path, which an update changes.
        'helper': helper,
        'namespaces': [os.readlink(f'/proc/self/ns/{kind}') for kind in ('user', 'mnt', 'pid')],
        'changed': [os.stat(path).st_mtime_ns for path in (*programs, *own_files)],
    }


def start_trial_guest(home):
    """Starts a guest on this machine's /usr, with a disk and a port; returns the limits that control groups hold."""
    folder = tempfile.mkdtemp(prefix='doctor-', dir=home.folder)
    try:
        plan = trial_plan(folder)
        (ours, agent_side), (_, users_agent_side) = socket.socketpair(), socket.socketpair()
        descriptors = [agent_side.fileno(), users_agent_side.fileno()]
        helper = subprocess.Popen(
            [sys.argv[0], 'guest', *map(str, descriptors)],
            stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.PIPE,
            pass_fds=descriptors,
        )  # fmt: skip
        agent_side.close()
        assert helper.stdin and helper.stdout
        helper.stdin.write(json.dumps(plan).encode() + b'\n')
        helper.stdin.flush()
        report = json.loads(helper.stdout.readline() or '{}')
        agent_answers = bool(ours.recv(1))
        _, errors = helper.communicate()
        if 'ready' not in report or not agent_answers:
            # The supervisor's reason stands there, after bubblewrap's own.
            raise Problem(errors.decode(errors='replace').strip() or 'A trial guest ended at once.')
        return report['limits']
    finally:
        guest_ids.run_with_guest_ids(lambda: layers.remove(folder))


def trial_plan(folder):
    for name in ('layer', 'disk', 'system/000'):
        os.makedirs(f'{folder}/{name}')
    os.chmod(f'{folder}/system', 0o755)
    disks.format_disk(f'{folder}/disk/disk.raw', 64)
    programs = [{'kind': 'bind', 'hostPath': '/usr', 'guestPath': '/usr', 'readonly': True}]
    for name in ('bin', 'sbin', 'lib', 'lib64'):
        if os.path.islink(f'/{name}'):
            os.symlink(os.readlink(f'/{name}'), f'{folder}/system/000/{name}')
        elif os.path.isdir(f'/{name}'):
            programs.append({'kind': 'bind', 'hostPath': f'/{name}', 'guestPath': f'/{name}', 'readonly': True})
    app_port = {
        'direction': 'ingress',
        'destination': {'kind': 'any'},
        'protocols': ['tcp'],
        'ports': [{'start': 3000, 'end': 3000}],
        'action': 'allow',
    }
    with socket.socket() as free:
        free.bind(('127.0.0.1', 0))
        port = free.getsockname()[1]
    return {
        'name': os.path.basename(folder),
        'folder': folder,
        'agent': os.path.join(os.path.dirname(os.path.realpath(sys.argv[0])), '../lib/libkrunfw.so.5.6.1'),
        'system': f'{folder}/system',
        'layer': f'{folder}/layer',
        'mounts': [*programs, {'kind': 'volume', 'folder': f'{folder}/disk', 'isImage': True, 'guestPath': '/state'}],
        'cpus': 1,
        'memoryMib': 512,
        'port': {'hostAddress': '127.0.0.1', 'hostPort': port, 'guestPort': 3000},
        'network': {
            'policy': {'defaultEgress': 'deny', 'defaultIngress': 'deny', 'rules': [app_port]},
            'maxConnections': 1,
            'rebindProtection': True,
            'queryTimeoutMs': 1000,
        },
    }
