# What the application reads of a run: progress lines, and last the one line with the result.

import os
import select
import threading

VERSION = 51

writing = threading.Lock()


class Failure(Exception):
    """A failure that the user is told of: a code for programs, a message, and the end of a log."""

    def __init__(self, code, message, log=""):
        super().__init__(message)
        self.code = code
        self.message = message
        self.log = log


def write_line(text):
    data = (text + "\n").encode("utf-8", "replace")
    with writing:
        while data:
            data = data[os.write(1, data):]


def say(text):
    write_line(text.rstrip("\n"))


def reader_left():
    """An SSH channel without a terminal sends no signal when it breaks: its closed end is all that shows it."""
    poll = select.poll()
    poll.register(1, 0)
    return any(events & (select.POLLERR | select.POLLHUP) for _, events in poll.poll(0))
