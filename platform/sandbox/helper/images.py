"""The images that guests start from: unpacked once, from an OCI archive, with the guest's own file owners."""

import fcntl
import glob
import hashlib
import json
import os
import re
import stat
import subprocess
import sys
import tarfile

import guest_ids
import layers as layer_files
import network
from problem import Problem
from stored_images import reference_file

COMPRESSIONS = {b'\x28\xb5\x2f\xfd': ['--zstd'], b'\x1f\x8b': ['--gzip']}
DIGEST = re.compile(r'sha256:[0-9a-f]{64}')
WHITEOUT = '.wh.'
# Device files can't be made here, and every guest gets its own.
FROM_ARCHIVE = ['--file=-', '--numeric-owner', '--anchored', '--exclude=./dev/*', '--exclude=dev/*']
NETWORK_FILES = {
    'resolv.conf': f'nameserver {network.RESOLVER}\noptions timeout:4\n',
    'hosts': '127.0.0.1 localhost quorlin\n::1 localhost ip6-localhost\n',
}


def load(home, archive_path, reference, repair=False):
    """Unpacks the image when it is new; with `repair` also when its files are no longer the archive's."""
    images = f'{home.cache}/images'
    os.makedirs(images, exist_ok=True)
    with open(f'{home.cache}/loading', 'w') as lock:
        # Whoever loads the same image at the same time finds it unpacked.
        fcntl.flock(lock, fcntl.LOCK_EX)
        try:
            with tarfile.open(archive_path, 'r:') as archive:
                digest, environment = _unpack_if_needed(images, archive, repair)
        except (KeyError, ValueError, tarfile.TarError) as error:
            raise Problem(f'{archive_path} is no sound OCI archive: {error}') from None
        file = reference_file(home, reference)
        os.makedirs(os.path.dirname(file), exist_ok=True)
        with open(f'{file}.new', 'w') as new:
            json.dump({'reference': reference, 'digest': digest, 'env': environment}, new)
        os.replace(new.name, file)
        try:
            _remove_unused(home, images, digest)
        except (OSError, ValueError, KeyError, Problem) as error:
            # Apps can start all the same, and the next load tries again.
            print(f'An unused image stays: {error}', file=sys.stderr)


def _unpack_if_needed(images, archive, repair):
    """Returns the image's digest and its environment."""
    manifests = json.load(archive.extractfile('index.json'))['manifests']
    if len(manifests) != 1:
        raise Problem('The archive must hold exactly one image.')
    digest = _checked_digest(manifests[0]['digest'])
    manifest = _json_blob(archive, digest)
    settings = _json_blob(archive, manifest['config']['digest']).get('config', {})
    folder = f'{images}/{_hex(digest)}'
    if not os.path.isdir(f'{folder}/system') or (repair and not _is_whole(archive, manifest, folder)):
        _unpack(archive, manifest, folder)
    return digest, dict(variable.split('=', 1) for variable in settings.get('Env', []))


def _remove_unused(home, images, loaded):
    """Removes what killed loads left, and earlier images that no sandbox and no snapshot starts from."""
    others = set(os.listdir(images)) - {_hex(loaded)}
    if not others:
        return
    records = glob.glob(f'{home.sandboxes}/*/sandbox.json')
    for folder, inner, files in os.walk(home.snapshots):
        if 'snapshot.json' in files:
            records.append(f'{folder}/snapshot.json')
            inner.clear()
    # A power cut may have emptied one that was new.
    for record in filter(os.path.getsize, records):
        with open(record) as file:
            others.discard(_hex(json.load(file)['image']['digest']))
    for name in others:
        # Renamed first, so that a half-removed folder is not taken for an image.
        removed = f'{images}/{name.partition(".")[0]}.{os.getpid()}'
        os.rename(f'{images}/{name}', removed)
        guest_ids.run_with_guest_ids(lambda: layer_files.remove(removed))


def _hex(digest):
    return digest.removeprefix('sha256:')


def _checked_digest(text):
    if not DIGEST.fullmatch(text):
        raise Problem(f'{text} is no SHA-256 digest.')
    return text


def _blob(archive, digest):
    return archive.extractfile(f'blobs/sha256/{_hex(_checked_digest(digest))}')


def _json_blob(archive, digest):
    content = _blob(archive, digest).read()
    if f'sha256:{hashlib.sha256(content).hexdigest()}' != digest:
        raise Problem(f'The image holds a changed {digest}.')
    return json.loads(content)


def _layers(manifest, folder):
    """In the order of their numbers. The last one, on top, is not from the archive."""
    return [f'{folder}/system/{number:03}' for number in range(len(manifest['layers']) + 1)]


def _is_whole(archive, manifest, folder):
    try:
        for described, layer in zip(manifest['layers'], _layers(manifest, folder)):
            _pass_to_guest_root(archive, described['digest'], layer, _compare)
        return True
    except (OSError, Problem):
        return False


def _unpack(archive, manifest, folder):
    staging = f'{folder}.{os.getpid()}'
    layers = _layers(manifest, staging)
    for layer in layers:
        os.makedirs(layer)
    os.chmod(f'{staging}/system', 0o755)
    try:
        for described, layer in zip(manifest['layers'], layers):
            _pass_to_guest_root(archive, described['digest'], layer, _extract)
        _, status = os.waitpid(guest_ids.start_as_guest_root(layers[-1], _write_network_files), 0)
        if status != 0:
            raise Problem(f'{staging} could not be written.')
        # Else a power cut can leave an image of empty files, which every later load takes for whole.
        subprocess.run(['sync', '--file-system', staging], check=True)
        if os.path.exists(folder):
            # It goes with the images that nothing starts from.
            os.rename(folder, f'{staging}.damaged')
        os.rename(staging, folder)
    except BaseException:
        guest_ids.run_with_guest_ids(lambda: layer_files.remove(staging))
        raise


def _pass_to_guest_root(archive, digest, layer, work):
    blob = _blob(archive, digest)
    start = blob.read(4)
    compression = next((option for magic, option in COMPRESSIONS.items() if start.startswith(magic)), [])
    blob.seek(0)
    read, write = os.pipe()
    unpacking = guest_ids.start_as_guest_root(layer, lambda: work(read, write, compression))
    os.close(read)
    seen = hashlib.sha256()
    with open(write, 'wb', buffering=0) as pipe:
        while piece := blob.read(1024 * 1024):
            seen.update(piece)
            try:
                pipe.write(piece)
            except BrokenPipeError:
                break
    _, status = os.waitpid(unpacking, 0)
    if status != 0 or f'sha256:{seen.hexdigest()}' != digest:
        raise Problem(f'The image layer {digest} is damaged or could not be unpacked.')


def _extract(read, write, compression):
    os.close(write)
    command = ['tar', '--extract', '--same-owner', '--preserve-permissions', *FROM_ARCHIVE, *compression]
    status = subprocess.run(command, stdin=read).returncode
    _translate_whiteouts()
    return status


def _compare(read, write, compression):
    os.close(write)
    # A whiteout has another form on disk.
    command = ['tar', '--compare', f'--exclude={WHITEOUT}*', *FROM_ARCHIVE, *compression]
    return subprocess.run(command, stdin=read, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL).returncode


def _translate_whiteouts():
    """Archives mark what a layer deletes by a file beside it, overlay by a device or an attribute."""
    for folder, _, files in os.walk('.'):
        for marker in (name for name in files if name.startswith(WHITEOUT)):
            os.unlink(f'{folder}/{marker}')
            if marker == f'{WHITEOUT}{WHITEOUT}.opq':
                os.setxattr(folder, layer_files.OPAQUE, b'y')
            else:
                os.mknod(f'{folder}/{marker.removeprefix(WHITEOUT)}', stat.S_IFCHR)


def _write_network_files():
    os.mkdir('etc')
    for name, content in NETWORK_FILES.items():
        with open(f'etc/{name}', 'w') as file:
            file.write(content)
