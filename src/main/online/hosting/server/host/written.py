# What a program writes beside itself lies in its container and would go with it, such as the database of many a bot.
# It stays with the release, and is there again whenever that one runs.

import os
import re
import subprocess
import tarfile

from .commands import refused, run
from .containers import inspect, remove_container, stop_container
from .output import Failure, say
from .state import app_path

# Programs make these anew, or would take them for a sign that they run already.
PASSING_RE = re.compile(
    r"(?:^|/)(?:\.[^/]*|node_modules|__pycache__|tmp|logs?|[^/]*\.(?:pyc|log|pid|lock|sock))(?:/|$)"
)


def written_archive(name, release):
    return app_path(name, "releases", release, "written.tar")


def home_of(container):
    """The folder in which the program works; empty without a container, and when it is the whole disk."""
    return inspect(container).get("Config", {}).get("WorkingDir", "").rstrip("/")


def written_paths(container, home):
    changes = run(["docker", "diff", container], limit=60).split("\n")
    added = ("A {}/".format(home), "C {}/".format(home))
    paths = [change[len(added[0]) :] for change in changes if change.startswith(added)]
    return {path for path in paths if not PASSING_RE.search(path)}


def keep_written(container, home, archive):
    paths = written_paths(container, home)
    kept = []
    if paths and os.path.isdir(os.path.dirname(archive)):
        # A database is whole only when its program has ended. Many don't hear the request, and visitors wait meanwhile.
        stop_container(container, grace=5)
        command = ["timeout", "600", "docker", "cp", container + ":" + home, "-"]
        quiet = subprocess.DEVNULL
        # Never unpacked on this server: links among the files could lead anywhere.
        with subprocess.Popen(command, stdin=quiet, stdout=subprocess.PIPE, stderr=quiet) as copy:
            with tarfile.open(fileobj=copy.stdout, mode="r|") as whole, tarfile.open(archive + ".tmp", "w") as part:
                for entry in iter(whole.next, None):
                    whole.members = []
                    path = entry.name.partition("/")[2]
                    if path not in paths:
                        continue
                    if entry.isreg():
                        part.addfile(entry, whole.extractfile(entry))
                        kept.append(path)
                    elif entry.isdir():
                        # With its owner: the program may not be root.
                        part.addfile(entry)
    if kept:
        os.replace(archive + ".tmp", archive)
    elif os.path.exists(archive):
        # The program has deleted them since.
        os.unlink(archive)
    return kept


def put_away(name, container):
    """Removes a container of an application, if its files can be kept, and answers their paths."""
    home = home_of(container)
    kept = keep_written(container, home, written_archive(name, container.rpartition("-")[2])) if home else []
    remove_container(container)
    return kept


def clear_away(name, container):
    """As `put_away`, but another version runs by now, and this one has to go in any case."""
    try:
        return put_away(name, container)
    except (Failure, OSError, tarfile.TarError):
        remove_container(container)
        say("Файлы, которые прежняя версия записала не в папку из переменной DATA_DIR, не сохранились")
        return []


def give_back(container, archive):
    """Before the program starts."""
    # Not `-a`: for the files' owner Docker would ask the users of this server.
    command = ["docker", "cp", "-", container + ":" + os.path.dirname(home_of(container))]
    with open(archive, "rb") as files:
        done = subprocess.run(command, stdin=files, stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, timeout=600)
    if done.returncode != 0:
        raise refused(command, done.stderr.decode("utf-8", "replace")[-4000:])
