# Runs other programs. Only a streamed command's output reaches the user; all other output is captured.

import collections
import os
import re
import signal
import subprocess
import threading
import time

from .output import Failure, reader_left, write_line

# Keeps the connection open while a build is silent.
HEARTBEAT = 15
# How often a command is looked after, in seconds. It may write hundreds of megabytes in one.
LOOK = 0.2
# A build may print a long progress bar without a single line feed.
LONGEST_LINE = 65536
# Docker's public registry refuses some countries, and addresses from which too many ask. Only failures name a whole
# address of it: a build also prints "pull token for registry-1.docker.io".
NO_IMAGES_RE = re.compile(r"toomanyrequests|https://(?:registry-1|auth)\.docker\.io")
NO_IMAGES = (
    "Docker Hub не отдаёт образы этому серверу. Повторите через несколько часов или укажите на сервере зеркало:"
    " registry-mirrors в /etc/docker/daemon.json"
)


def first_words(command):
    return " ".join(" ".join(command).split()[:3])


def timed_out(command, log=""):
    return Failure("TIMEOUT", "Команда не уложилась во время: " + first_words(command), log)


def refused(command, log):
    message = NO_IMAGES if NO_IMAGES_RE.search(log) else "Не выполнилось: " + first_words(command)
    return Failure("COMMAND_FAILED", message, log)


def disk_full(log=""):
    message = "На диске сервера кончается место. Освободите его или возьмите диск побольше и повторите"
    return Failure("NO_SPACE", message, log)


def run(command, limit=600, check=True, env=None):
    try:
        done = subprocess.run(
            command,
            stdin=subprocess.DEVNULL,
            stdout=subprocess.PIPE,
            stderr=subprocess.PIPE,
            encoding="utf-8",
            errors="replace",
            timeout=limit,
            env=env,
        )
    except subprocess.TimeoutExpired:
        raise timed_out(command) from None
    if check and done.returncode != 0:
        raise refused(command, (done.stdout + done.stderr)[-4000:])
    return done.stdout


def ok(command):
    """Whether a command succeeds. Also for steps whose result doesn't matter."""
    try:
        quiet = subprocess.DEVNULL
        return subprocess.run(command, stdin=quiet, stdout=quiet, stderr=quiet, timeout=60).returncode == 0
    except (OSError, subprocess.SubprocessError):
        return False


class Guard(threading.Thread):
    """Ends a command at its time limit, when it has written too much, and when nobody waits for it any more."""

    def __init__(self, limit, end, is_full=bool):
        super().__init__(daemon=True)
        self.deadline = time.monotonic() + limit
        self.end = end
        self.is_full = is_full
        self.finished = threading.Event()
        self.expired = False
        self.full = False
        self.abandoned = False

    def __enter__(self):
        self.start()
        return self

    def __exit__(self, *failure):
        self.finished.set()
        self.join()
        # After an interrupt the command still runs.
        if failure[0]:
            self.end()
        elif self.abandoned:
            raise BrokenPipeError("соединение закрыто")

    def run(self):
        beat = time.monotonic() + HEARTBEAT
        while not self.finished.wait(min(LOOK, max(0, self.deadline - time.monotonic()))):
            if time.monotonic() >= self.deadline:
                self.expired = True
            elif self.is_full():
                self.full = True
            elif time.monotonic() >= beat:
                beat += HEARTBEAT
                self.abandoned = not heartbeat()
            else:
                self.abandoned = reader_left()
            if self.expired or self.full or self.abandoned:
                return self.end()


def heartbeat():
    try:
        write_line("")
        return True
    except OSError:
        return False


def kill_group(process):
    try:
        os.killpg(process.pid, signal.SIGKILL)
    except ProcessLookupError:
        pass


def run_streamed(command, limit, shown=str, is_full=bool, env=None):
    """Shows each line of the command's output to the user, and answers the last ones. `shown`: what is left of a line.
    `is_full`: whether it has to end for the sake of the disk."""
    # In a group of its own: the client of Docker starts helpers, which would keep the output open.
    process = subprocess.Popen(
        command,
        stdin=subprocess.DEVNULL,
        stdout=subprocess.PIPE,
        stderr=subprocess.STDOUT,
        encoding="utf-8",
        errors="replace",
        start_new_session=True,
        env=env,
    )
    tail = collections.deque(maxlen=60)
    with Guard(limit, lambda: kill_group(process), is_full) as guard:
        for line in iter(lambda: process.stdout.readline(LONGEST_LINE), ""):
            tail.append(shown(line.rstrip()))
            write_line("  " + tail[-1])
        process.wait()
    log = "\n".join(tail)
    if guard.expired:
        raise timed_out(command, log)
    if guard.full:
        raise disk_full(log)
    if process.returncode != 0:
        raise refused(command, log)
    return log
