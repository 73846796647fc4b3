# Runs a command of the user in an application, in its database, or on the server itself.

import os
import secrets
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
LONGEST_COMMAND = 20_000
LONGEST_RUN = 1800
MARK = "YELTO_EXEC"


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
    for pid in marked_processes(mark.encode()):
        try:
            os.kill(pid, signal.SIGKILL)
        except ProcessLookupError:
            pass


def cmd_exec(args):
    text = sys.stdin.buffer.read().decode("utf-8", "replace")
    if not text.strip():
        raise Failure("NO_COMMAND", "Пустая команда")
    if len(text) > LONGEST_COMMAND:
        raise Failure("TOO_LONG", "Команда длиннее 20000 символов")
    limit = min(max(args.timeout, 1), LONGEST_RUN)
    token = secrets.token_hex(8)
    command, env = [], dict(os.environ, **{MARK: token})
    # Not `if args.app`: without a name the command would run on the server itself.
    if args.app is not None:
        container, variables = place_of(args)
        command, env = docker_exec(container, dict(variables, **{MARK: token}))

    began = time.monotonic()
    with tempfile.TemporaryFile() as output:
        process = subprocess.Popen(
            command + ["sh", "-c", text],
            stdin=subprocess.DEVNULL,
            stdout=output,
            stderr=subprocess.STDOUT,
            cwd=ROOT if os.path.isdir(ROOT) else "/",
            env=env,
        )
        with Guard(limit, lambda: end_command("{}={}".format(MARK, token))) as guard:
            code = process.wait()
        size = output.seek(0, os.SEEK_END)
        output.seek(max(0, size - EXEC_OUTPUT))
        return {
            "exitCode": None if guard.expired else code,
            "timedOut": guard.expired,
            "output": output.read(EXEC_OUTPUT).decode("utf-8", "replace"),
            "truncated": size > EXEC_OUTPUT,
            "seconds": round(time.monotonic() - began, 1),
        }
