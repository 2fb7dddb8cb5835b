"""Where loaded images lie, and what a reference stands for."""

import hashlib
import json
import os

from problem import Problem


def reference_file(home, reference):
    return f'{home.cache}/references/{hashlib.sha256(reference.encode()).hexdigest()}.json'


def inspect(home, reference):
    try:
        with open(reference_file(home, reference)) as file:
            image = json.load(file)
        if os.path.isdir(f'{home.cache}/images/{image["digest"].removeprefix("sha256:")}/system'):
            return image
    except FileNotFoundError:
        pass
    raise Problem(f'image not cached: {reference}')
