# Runs a command of the user in an application, in its database, or on the server itself.

import os
import secrets
import shutil
import signal
import subprocess
import sys
import tempfile
import time

from .addons import addon_container, docker_exec, login_variables, read_addons
from .apps import container_name
from .commands import Guard
from .containers import inspect
from .output import Failure
from .starting import runs
from .state import ROOT, check_name, load_app

EXEC_OUTPUT = 200_000
# A program that finds nobody to answer its question may ask for ever, and databases stop on a full disk.
MOST_PRINTED = 500 * 1024**2
LONGEST_COMMAND = 20_000
LONGEST_RUN = 1800
MARK = "YELTO_EXEC"
# How long a killed process may take to end.
DYING = 10
# Docker may start a command only after its client was killed. This one tells that it has been started, and then waits
# for a line from its client: without one it ends.
WHEN_ASKED = 'echo; read -r _ && exec sh -c "$0" </dev/null'


def place_of(args):
    """The container in which the command runs, and the variables it gets."""
    name = args.app
    check_name(name)
    if args.addon:
        entry = read_addons(name).get(args.addon)
        if not entry:
            raise Failure("NOT_FOUND", "У приложения {} нет базы {}".format(name, args.addon))
        return addon_container(name, args.addon), login_variables(name, args.addon, entry["password"])
    record = load_app(name)
    if record["kind"] == "static":
        raise Failure(
            "NO_PROCESS",
            "У статического сайта нет процесса. Выполни команду на сервере:"
            " файлы сайта лежат в /srv/yelto/sites/{}/current".format(name),
        )
    container = container_name(name, record["release"])
    if not runs(inspect(container)):
        raise Failure("NOT_RUNNING", "Приложение {} не запущено".format(name))
    return container, {}


def read_process(pid, file):
    try:
        with open("/proc/{}/{}".format(pid, file), "rb") as content:
            return content.read()
    except OSError:
        return b""


def marked_processes(mark):
    """All processes that a command started, also those that shed its environment."""
    children = {}
    family = []
    for pid in map(int, filter(str.isdigit, os.listdir("/proc"))):
        fields = read_process(pid, "stat").rpartition(b")")[2].split()
        if fields:
            children.setdefault(int(fields[1]), []).append(pid)
        if mark in read_process(pid, "environ"):
            family.append(pid)
    for pid in family:
        family += [child for child in children.get(pid, []) if child not in family]
    return family


def end_command(mark):
    """Ending `docker exec` would leave the command running in its container, and the user would start it again."""
    deadline = time.monotonic() + DYING
    family = marked_processes(mark.encode())
    while family and time.monotonic() < deadline:
        for pid in family:
            try:
                os.kill(pid, signal.SIGKILL)
            except ProcessLookupError:
                pass
        time.sleep(0.02)
        # Also those that were just being started.
        family = marked_processes(mark.encode())


def let_begin(process, output):
    while process.poll() is None and os.fstat(output.fileno()).st_size == 0:
        time.sleep(0.02)
    try:
        process.stdin.write(b"\n")
    except BrokenPipeError:
        pass
    process.stdin.close()


def cmd_exec(args):
    text = sys.stdin.buffer.read().decode("utf-8", "replace")
    if not text.strip():
        raise Failure("NO_COMMAND", "Пустая команда")
    if len(text) > LONGEST_COMMAND:
        raise Failure("TOO_LONG", "Команда длиннее 20000 символов")
    limit = min(max(args.timeout, 1), LONGEST_RUN)
    token = secrets.token_hex(8)
    command, env = ["sh", "-c", text], dict(os.environ, **{MARK: token})
    # Not `bool(args.app)`: without a name the command would run on the server itself.
    is_inside = args.app is not None
    if is_inside:
        container, variables = place_of(args)
        client, env = docker_exec(container, dict(variables, **{MARK: token}), "-i")
        command = client + ["sh", "-c", WHEN_ASKED, text]

    began = time.monotonic()
    with tempfile.TemporaryFile() as output:
        process = subprocess.Popen(
            command,
            bufsize=0,
            stdin=subprocess.PIPE if is_inside else subprocess.DEVNULL,
            stdout=output,
            stderr=subprocess.STDOUT,
            cwd=ROOT if os.path.isdir(ROOT) else "/",
            env=env,
        )

        def is_full():
            file = output.fileno()
            # Whoever makes room on a full disk needs commands too.
            most = max(EXEC_OUTPUT, min(MOST_PRINTED, shutil.disk_usage(file).free))
            return os.fstat(file).st_size > most

        with Guard(limit, lambda: end_command("{}={}".format(MARK, token)), is_full) as guard:
            if is_inside:
                let_begin(process, output)
            code = process.wait()
        # The line by which the command told that it has been started.
        start = int(is_inside and os.pread(output.fileno(), 1, 0) == b"\n")
        size = output.seek(0, os.SEEK_END) - start
        output.seek(start + max(0, size - EXEC_OUTPUT))
        text = output.read(EXEC_OUTPUT).decode("utf-8", "replace")
        if guard.full:
            raise Failure("TOO_LONG", "Команда напечатала слишком много и остановлена. Сократите её вывод", text)
        return {
            "exitCode": None if guard.expired else code,
            "timedOut": guard.expired,
            "output": text,
            "truncated": size > EXEC_OUTPUT,
            "seconds": round(time.monotonic() - began, 1),
        }
