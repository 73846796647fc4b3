# The files of a server. Every run reads them anew; nothing is kept between runs.

import fcntl
import json
import os
import re
import time

from .output import Failure

ROOT = "/srv/yelto"
APPS = ROOT + "/apps"
SITES = ROOT + "/sites"
CONFIG = ROOT + "/config.json"
SETUP_LOCK = ROOT + "/.setup.lock"

NAME_RE = re.compile(r"[a-z0-9](?:[a-z0-9-]{0,30}[a-z0-9])?")

# A hung operation must not block the next ones for longer than that.
LOCK_WAIT = 120


def check_name(name):
    """Names become parts of paths, of container names and of domains, so this comes before anything else."""
    if not NAME_RE.fullmatch(name):
        raise Failure("INVALID_NAME", "Имя приложения: латиница, цифры и дефис, до 32 символов")


def write_file(path, text, mode=0o644):
    """Whole or not at all, also when the power fails. A secret is never readable for others, not even while written."""
    fresh = path + ".tmp"
    handle = os.open(fresh, os.O_WRONLY | os.O_CREAT | os.O_TRUNC, mode)
    with open(handle, "w", encoding="utf-8", newline="\n") as file:
        os.fchmod(handle, mode)
        file.write(text)
        file.flush()
        os.fsync(handle)
    os.replace(fresh, path)


def read_json(path, default=None):
    try:
        with open(path, encoding="utf-8") as file:
            return json.load(file)
    except FileNotFoundError:
        return default


def write_json(path, content, mode=0o644):
    write_file(path, json.dumps(content, ensure_ascii=False, indent=1), mode)


def config():
    content = read_json(CONFIG)
    if not content:
        raise Failure("NOT_READY", "Сервер ещё не подготовлен. Выполните setup.")
    return content


def app_path(name, *parts):
    return os.path.join(APPS, name, *parts)


def find_app(name):
    """The application's record, empty when it was never published."""
    return read_json(app_path(name, "app.json"), {})


def load_app(name):
    record = find_app(name)
    if not record:
        raise Failure("NOT_FOUND", "Приложение {} не найдено".format(name))
    return record


def save_app(record):
    record["updatedAt"] = int(time.time())
    os.makedirs(app_path(record["name"]), exist_ok=True)
    write_json(app_path(record["name"], "app.json"), record)


def published_apps():
    names = sorted(filter(NAME_RE.fullmatch, os.listdir(APPS))) if os.path.isdir(APPS) else []
    return [record for record in map(find_app, names) if record.get("release")]


class Lock:
    """One operation at a time. The system frees the lock of a process that dies."""

    def __init__(self, path):
        self.path = path

    def __enter__(self):
        deadline = time.monotonic() + LOCK_WAIT
        while not self.take():
            if time.monotonic() > deadline:
                raise Failure("BUSY", "С этим приложением уже идёт другая операция. Подождите и повторите.")
            time.sleep(0.5)

    def take(self):
        try:
            os.makedirs(os.path.dirname(self.path), exist_ok=True)
            self.file = open(self.path, "a")
        except FileNotFoundError:
            return False
        try:
            fcntl.flock(self.file, fcntl.LOCK_EX | fcntl.LOCK_NB)
            # Who removed the application also removed this file, and the next caller locks a new one.
            if os.path.samestat(os.fstat(self.file.fileno()), os.stat(self.path)):
                return True
        except (BlockingIOError, FileNotFoundError):
            pass
        self.file.close()
        return False

    def __exit__(self, *failure):
        self.file.close()


def app_lock(name):
    return Lock(app_path(name, ".lock"))
