class Problem(Exception):
    """What keeps a guest from running here, with the step that helps when there is one."""

    def __init__(self, message, remedy=None):
        super().__init__(message if remedy is None else f'{message} Run this, then try again:\n  {remedy}')
