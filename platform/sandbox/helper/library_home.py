import json
import os

from problem import Problem


class LibraryHome:
    """Where the library keeps things: the folders that its configuration names, else those in its home."""

    def __init__(self):
        if not os.environ.get('MSB_HOME'):
            raise Problem('MSB_HOME names no home for sandboxes.')
        self.folder = os.environ['MSB_HOME']
        try:
            with open(os.environ.get('MSB_CONFIG_PATH') or f'{self.folder}/config.json') as file:
                paths = json.load(file).get('paths', {})
        except FileNotFoundError:
            paths = {}
        self.cache = paths.get('cache') or f'{self.folder}/cache'
        self.snapshots = paths.get('snapshots') or f'{self.folder}/snapshots'
        # Not the configured path: that is a short one in /tmp, meant for sockets.
        self.sandboxes = f'{self.folder}/sandboxes'
