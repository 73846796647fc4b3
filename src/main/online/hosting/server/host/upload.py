# Unpacks a project while it arrives, so that its limits hold without a copy of the archive on the disk.

import gzip
import os
import select
import shutil
import tarfile

from .output import Failure
from .written import check_room

MAX_UPLOAD = 524_288_000
MAX_FILES = 200_000
MAX_UNPACKED = 4 * MAX_UPLOAD
# A computer that lost its network tells nobody: the connection would stay open for hours, and with it our lock closed.
STALLED = 90


class CountingReader:
    def __init__(self):
        self.count = 0

    def read(self, size):
        if not select.select([0], [], [], STALLED)[0]:
            raise EOFError
        data = os.read(0, size)
        self.count += len(data)
        if self.count > MAX_UPLOAD:
            raise Failure("TOO_LARGE", "Архив проекта больше 500 МБ. Исключите лишнее через .yeltoignore")
        return data


def receive_project(target):
    """Answers the paths of files that hold secrets."""
    try:
        # Tar alone takes some uploads that were cut off for complete ones; gzip knows its own end.
        with gzip.GzipFile(fileobj=CountingReader()) as stream:
            secret = safe_extract(stream, target)
            while stream.read(65536):
                pass
        return secret
    except EOFError:
        raise Exception("проект пришёл не полностью") from None


def safe_extract(stream, target):
    os.makedirs(target)
    archive = tarfile.open(fileobj=stream, mode="r|", encoding="utf-8")
    folders = set()
    secret = set()
    count = total = 0
    for entry in iter(archive.next, None):
        # The archive would remember every entry, which a small server has no memory for.
        archive.members = []
        count += 1
        if count > MAX_FILES:
            raise Failure("TOO_MANY_FILES", "В проекте слишком много файлов")
        path = inner_path(target, entry.name)
        if not path or not (entry.isdir() or entry.isreg()):
            continue
        folder = path if entry.isdir() else os.path.dirname(path)
        if folder not in folders:
            if not lies_in(folder, target):
                raise unsafe(entry.name)
            os.makedirs(folder, exist_ok=True)
            folders.add(folder)
        if entry.isdir():
            continue
        total += entry.size
        if total > MAX_UNPACKED:
            raise Failure("TOO_LARGE", "Проект больше 2 ГБ в распакованном виде")
        check_room(entry.size)
        with open(path, "wb") as file:
            shutil.copyfileobj(archive.extractfile(entry), file)
            os.fchmod(file.fileno(), 0o755 if entry.mode & 0o111 else 0o644)
        # The developer's computer lets nobody else read them.
        if not entry.mode & 0o004:
            secret.add(path)
    return secret


def inner_path(target, given):
    name = given.replace("\\", "/")
    while name.startswith("./"):
        name = name[2:]
    if name in ("", "."):
        return None
    if name.startswith("/") or ".." in name.split("/"):
        raise unsafe(given)
    return os.path.join(target, os.path.normpath(name))


def lies_in(path, folder):
    folder = os.path.realpath(folder)
    return os.path.commonpath([folder, os.path.realpath(path)]) == folder


def unsafe(name):
    return Failure("UNSAFE_ARCHIVE", "Архив содержит путь за пределами проекта: " + name)
