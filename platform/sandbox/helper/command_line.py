"""The sandbox library's helper.

`load`, `image inspect`, `doctor` and `--version` are for everybody, the other commands for the library.
Each command imports what it needs: an app's start waits for most of them, and imports are most of their time.
"""

import json
import os
import sys

from library_home import LibraryHome
from problem import Problem

VERSION = '0.7.8'
USAGE = """usage: msb load --input <archive> --tag <reference> [--repair] [--quiet]
       msb image inspect <reference> [--format json]
       msb doctor
       msb --version"""


def load(words):
    import images

    repair = '--repair' in words
    words = [word for word in words if word not in ('--quiet', '--repair')]
    options = dict(zip(words[::2], words[1::2]))
    if options.keys() != {'--input', '--tag'}:
        raise Problem(USAGE)
    images.load(LibraryHome(), options['--input'], options['--tag'], repair)


def image(words):
    import stored_images

    if words[:1] != ['inspect'] or len(words) < 2:
        raise Problem(USAGE)
    print(json.dumps(stored_images.inspect(LibraryHome(), words[1])))


def doctor(_):
    import doctor

    print(doctor.examine(LibraryHome()))


def guest(words):
    """Reads what to build from standard input, which may come long after the start, or never."""
    from supervisor import Supervisor

    try:
        supervisor = Supervisor()
    except (Problem, OSError):
        # It fails again when there is a plan, with a log for the reason.
        supervisor = None
    with open(0, 'rb', buffering=0, closefd=False) as orders:
        line = orders.readline()
    if not line:
        return
    plan = json.loads(line)
    if 'log' in plan:
        log = os.open(plan['log'], os.O_WRONLY | os.O_APPEND)
        os.dup2(log, 2)
        os.close(log)
    with open(plan['agent'], 'rb') as file:
        agent_program = file.read()
    (supervisor or Supervisor()).run(plan, agent_program, [int(word) for word in words])


def layer(words):
    """Works on layers whose files belong to guest ids."""
    import guest_ids
    import layers

    action, *paths = words
    work = {
        'merge': lambda: layers.merge(paths[0], paths[2:], paths[1]),
        'digest': lambda: layers.digest(paths[0]),
        'remove': lambda: layers.remove_all(paths),
    }[action]
    print(json.dumps(guest_ids.run_with_guest_ids(work)))


def format_disk(words):
    import disks

    disks.format_disk(words[0], int(words[1]))


COMMANDS = {
    'load': load,
    'image': image,
    'doctor': doctor,
    'guest': guest,
    'layer': layer,
    'format-disk': format_disk,
}


def main(words):
    if words == ['--version']:
        print(f'msb {VERSION}')
        return 0
    try:
        if not words or words[0] not in COMMANDS:
            raise Problem(USAGE)
        COMMANDS[words[0]](words[1:])
    except (Problem, OSError) as problem:
        print(problem, file=sys.stderr)
        return 1
    return 0
