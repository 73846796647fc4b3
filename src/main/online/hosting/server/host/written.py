# What a program writes beside itself lies in its container and would go with it, such as the database of many a bot.
# It stays with the release, and is there again whenever that one runs. Only the user's own word deletes it.

import glob
import os
import re
import shutil
import subprocess
import tarfile

from .commands import disk_full, ok, refused, run
from .containers import container_state, inspect, remove_container, stop_container
from .output import Failure, say
from .state import APPS, app_path

# Programs make these anew, or would take them for a sign that they run already. Other hidden folders hold logins, and
# LevelDB keeps its newest entries in files such as "000003.log".
PASSING_RE = re.compile(
    r"(?:^|/)(?:node_modules|venv|tmp|logs?|[^/]*[cC]ache(?:__)?"
    r"|\.(?:git|npm|yarn|pm2|venv|next|nuxt|output|svelte-kit|turbo)"
    r"|(?!\d{6}\.log)[^/]*\.(?:pyc|log|pid|lock|sock))(?:/|$)"
)
# What SQLite has not yet written into the database beside it.
JOURNALS = ("-wal", "-journal")
# Names with a line feed, or of another encoding, which Docker's list of changes doesn't show as they are.
ODD_RE = re.compile("[\n\ud800-\udfff]")
# The databases of the other applications stop on a full disk.
SPARE = 100 * 1024**2
SET_ASIDE = APPS + "/*/written-*.tar"
OLD_FILES = ". Файлы, которые записали прежние версии приложений, занимают {:.1f} ГБ: удалите ненужные из {}"
# What is added to a container's name until it has its files.
UNFINISHED = "-new"


def has_room(size=0):
    return shutil.disk_usage(APPS).free - size >= SPARE


def check_room(size):
    if not has_room(size):
        raise disk_full()


def build_fills_disk():
    """Asked now and then, and a build may write much in between."""
    return not has_room(3 * SPARE)


def written_archive(name, release):
    return app_path(name, "releases", release, "written.tar")


def set_aside(name, release):
    """No rollback leads to this release any more, and it may have the only copy of somebody's records. They stay until the
    user deletes them. Answers where they are now, if there are any."""
    kept = SET_ASIDE.replace("*", "{}").format(name, release)
    try:
        os.replace(written_archive(name, release), kept)
    except FileNotFoundError:
        return None
    return kept


def told_set_aside():
    """For a full disk: what the user might delete there, if it is worth it."""
    size = sum(map(os.path.getsize, glob.glob(SET_ASIDE)))
    return OLD_FILES.format(size / 1024**3, SET_ASIDE) if size > SPARE else ""


def home_of(facts):
    """The folder in which the program works; empty without a container, and when it is the whole disk."""
    return facts.get("Config", {}).get("WorkingDir", "").rstrip("/")


def changes_of(container, home):
    """The paths that the program has written in its folder, and those that it has deleted."""
    lines = run(["docker", "diff", container]).split("\n")

    def marked(mark):
        start = "{} {}/".format(mark, home)
        return {line[len(start) :] for line in lines if line.startswith(start)}

    return marked("A") | marked("C"), marked("D")


def volumes_in(facts, home):
    """Folders that a Dockerfile declares as volumes, with the volumes' names: each container gets new ones, and Docker
    notes no changes there."""
    mounts = [mount for mount in facts.get("Mounts", []) if mount["Type"] == "volume"]
    folders = {mount["Destination"] + "/": mount["Name"] for mount in mounts}
    return {folder[len(home) + 1 :]: name for folder, name in folders.items() if folder.startswith(home + "/")}


def not_kept(log=""):
    message = "Файлы, которые записало приложение, не удаётся сохранить. Проверьте место на диске сервера"
    return Failure("NOT_KEPT", message, log)


def emptied(entry, end):
    journal = tarfile.TarInfo(entry.name + end)
    journal.mode, journal.uid, journal.gid = entry.mode, entry.uid, entry.gid
    return journal


def pack_files(container, home, is_kept, deleted, part):
    """Never unpacked on this server: links among the files could lead anywhere."""
    command = ["docker", "cp", container + ":" + home, "-"]
    quiet = subprocess.DEVNULL
    kept = set()
    with subprocess.Popen(["timeout", "600", *command], stdin=quiet, stdout=subprocess.PIPE, stderr=quiet) as copy:
        with tarfile.open(fileobj=copy.stdout, mode="r|") as whole:
            for entry in iter(whole.next, None):
                # Both would remember every entry, which a small server has no memory for.
                whole.members, part.members = [], []
                path = entry.name.partition("/")[2]
                if not is_kept(path):
                    continue
                # Of a file with several names, all but the first come as links to that one.
                if entry.isreg() or (entry.islnk() and entry.linkname.partition("/")[2] in kept):
                    if not has_room(entry.size):
                        raise OSError("too little space on the disk")
                    part.addfile(entry, whole.extractfile(entry) if entry.isreg() else None)
                    kept.add(path)
                    # The project may have come with one, which would undo in the database all that was written since.
                    for end in JOURNALS:
                        if path + end in deleted:
                            part.addfile(emptied(entry, end))
                elif entry.isdir():
                    # With its owner: the program may not be root.
                    part.addfile(entry)
        # Docker would fail at the last bytes if nobody read them.
        while copy.stdout.read(65536):
            pass
    if copy.returncode != 0:
        raise refused(command, "")
    return kept


def keep_written(container, facts, archive):
    home = home_of(facts)
    volumes = tuple(volumes_in(facts, home))

    def is_kept(path):
        is_written = path in written or path.startswith(volumes) or ODD_RE.search(path)
        return is_written and not PASSING_RE.search(path)

    kept = set()
    fresh = archive + ".tmp"
    try:
        # As they end, programs save their state and close their databases. Many don't hear the request, and visitors
        # wait.
        run(["docker", "stop", "-t", "5", container], limit=60)
        written, deleted = changes_of(container, home)
        if volumes or any(map(is_kept, written)):
            os.makedirs(os.path.dirname(archive), exist_ok=True)
            with open(fresh, "wb") as file:
                with tarfile.open(fileobj=file, mode="w", format=tarfile.PAX_FORMAT) as part:
                    kept = pack_files(container, home, is_kept, deleted, part)
                # The container, which goes next, has the only other copy.
                file.flush()
                os.fsync(file.fileno())
        if kept:
            os.replace(fresh, archive)
        elif os.path.exists(archive):
            # The program has deleted them since.
            os.unlink(archive)
    except (OSError, tarfile.TarError, Failure) as error:
        raise not_kept(getattr(error, "log", "") or str(error)) from None
    finally:
        # On a full disk half an archive would stand in the way of everything.
        if os.path.exists(fresh):
            os.unlink(fresh)
    return kept


def put_away(name, container):
    """Removes a container of an application, if its files can be kept, and answers their paths."""
    facts = inspect(container)
    if not facts and container_state(container):
        # Docker has failed to tell of it.
        raise not_kept()
    home = home_of(facts)
    # One whose removal has begun has lost files by now, and they were kept before.
    is_going = facts.get("State", {}).get("Status") in ("removing", "dead")
    if not home or is_going or container.endswith(UNFINISHED):
        remove_container(container)
        return set()
    kept = keep_written(container, facts, written_archive(name, container.rpartition("-")[2]))
    remove_container(container)
    for volume in volumes_in(facts, home).values():
        # Nobody would ever find it again, and the next container has a copy.
        ok(["docker", "volume", "rm", volume])
    return kept


def clear_away(name, container):
    """As `put_away`, but another version runs by now, and this one must not. What can't be kept now stays in its
    container, and whoever works on this application next tries again."""
    try:
        return put_away(name, container)
    except Failure:
        stop_container(container)
        say("Файлы, которые прежняя версия записала не в папку из переменной DATA_DIR, пока остались в её контейнере")
        return set()


def give_back(container, archive):
    """Before the program starts."""
    home = inspect(container)["Config"]["WorkingDir"].rstrip("/")
    # Not `-a`: for the files' owner Docker would ask the users of this server.
    command = ["docker", "cp", "-", container + ":" + os.path.dirname(home)]
    with open(archive, "rb") as files:
        done = subprocess.run(command, stdin=files, stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, timeout=600)
    if done.returncode != 0:
        raise refused(command, done.stderr.decode("utf-8", "replace")[-4000:])
    # After a power cut the program would begin with empty files, and those would be kept from then on.
    os.sync()
