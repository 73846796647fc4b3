# What a program writes lies in its container and would go with it, such as the database of many a bot.
# It stays with the release, and is there again whenever that one runs. Only the user's own word deletes it.

import glob
import hashlib
import os
import re
import shutil
import subprocess
import tarfile
import time

from .commands import disk_full, refused, run
from .containers import container_state, inspect, logs_tail, remove_container, stop_container
from .output import Failure, say
from .state import APPS, app_path, write_file

# Programs make these anew, or would take them for a sign that they run already. Other hidden folders hold logins, and
# LevelDB keeps its newest entries in files such as "000003.log".
PASSING_RE = re.compile(
    r"(?:^|/)(?:node_modules|venv|tmp|logs?|[^/]*[cC]ache(?:__)?"
    r"|\.(?:git|npm|yarn|pm2|venv|next|nuxt|output|svelte-kit|turbo)"
    r"|(?!\d{6}\.log)[^/]*\.(?:pyc|log|pid|lock|sock|tsbuildinfo)"
    # Many a site made with Django collects the first at each start. Laravel makes the others of its templates.
    r"|static_?(?:files|root)(?!/(?:media|upload))|storage/framework/views"
    # NestJS builds itself again at each start.
    r"|(?:dist|build)/(?:[^/]+/)*[^/]+\.(?:[cm]?js|d\.[cm]?ts|map))(?:/|$)"
)
# Outside of the program's own folder also what belongs to the system, to its packages and its common tools.
SYSTEM_RE = re.compile(
    r"(?:(?:usr/(?:local/)?)?(?:bin|etc|lib(?:32|64|x32|exec)?|sbin)|usr/(?:local/)?(?:games|include|share)"
    r"|boot|dev|proc|run|sys|var/(?:run|spool|lib/(?:apt|dpkg))|config/caddy"
    r"|(?:root|home/[^/]+)/\.(?:local/(?:bin|lib)|pki|streamlit/machine_id\w*|\w*history"
    r"|config/(?:caddy|configstore|nextjs-nodejs|[^/]+/Crash Reports)))(?:/|$)"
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
# Says of an archive that its names begin at the root of the disk.
FROM_ROOT = {"comment": "/"}
# As much of a log as is ever asked for.
MOST_LINES = 2000
# The application reads the end of an answer, and would find no beginning to a longer one.
LONGEST_LOG = 500_000
LOG_ENDS = "--- Выше журнал до {} UTC, версия {} ---\n"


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
    """The folder in which the program works, without its first slash as all paths here. Empty when it is the whole disk."""
    return facts["Config"]["WorkingDir"].strip("/")


class Changes:
    """What a program has done to the disk of its container."""

    def __init__(self, container, facts):
        lines = run(["docker", "diff", container]).split("\n")

        def marked(mark):
            return {line[3:] for line in lines if line.startswith(mark + " /")}

        self.added, self.deleted = marked("A"), marked("D")
        mounts = {mount["Destination"].strip("/"): mount["Type"] for mount in facts.get("Mounts", [])}
        # Docker itself makes the folders at which others appear.
        self.written = (self.added | marked("C")) - set(mounts)
        self.home = home_of(facts)
        # Folders that a Dockerfile declares: each container gets new ones, and Docker notes no changes there.
        self.volumes = tuple(folder + "/" for folder, kind in mounts.items() if kind == "volume")

    def is_missed(self, path):
        """Whether somebody would miss it if it went with the container."""
        if self.home and path.startswith(self.home + "/"):
            return not PASSING_RE.search(path[len(self.home) + 1 :])
        return not PASSING_RE.search(path) and (path.startswith(self.volumes) or not SYSTEM_RE.match(path))

    def is_kept(self, path):
        is_written = path in self.written or path.startswith(self.volumes) or ODD_RE.search(path)
        return is_written and self.is_missed(path)

    def places(self):
        """What to copy to get all that is kept, and little else: folders, and files that lie in none."""
        folders = set(map(os.path.dirname, self.written | self.deleted))
        found = {folder[:-1] for folder in self.volumes if self.is_missed(folder)}
        for path in filter(self.is_missed, self.written):
            is_new = path in self.added
            # A new folder goes along as a whole. Others also count as changed when something in them has.
            if os.path.dirname(path) not in self.added and (is_new or path not in folders):
                found.add(path if is_new and path in folders else os.path.dirname(path) or path)
        found = {self.home if self.home and place.startswith(self.home + "/") else place for place in found}
        return sorted(place for place in found if not any(place.startswith(other + "/") for other in found))


def not_kept(log=""):
    message = "Файлы, которые записало приложение, не удаётся сохранить. Проверьте место на диске сервера"
    return Failure("NOT_KEPT", message, log)


class Summed:
    """A file whose checksum is known once it has been read."""

    def __init__(self, file):
        self.file = file
        self.sum = hashlib.sha256()

    def read(self, size):
        part = self.file.read(size)
        self.sum.update(part)
        return part


def unchanged(facts, sums):
    """Of files, by their paths and checksums, those that the container's image has just so. Many a program builds itself anew
    at each start, or writes down what it knows of itself."""
    if not sums:
        return set()
    command = ["timeout", "60", "docker", "run", "--rm", "-i", "--pull=never", "--network", "none"]
    command += ["--entrypoint", "xargs", facts["Image"], "-0", "sha256sum"]
    names = "\0".join("/" + path for path in sums).encode("utf-8", "surrogateescape")
    # An image without these programs answers nothing.
    done = subprocess.run(command, input=names, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
    known = set(done.stdout.decode("utf-8", "surrogateescape").split("\n"))
    return {path for path, digest in sums.items() if "{}  /{}".format(digest, path) in known}


def emptied(entry, end):
    journal = tarfile.TarInfo(entry.name + end)
    journal.mode, journal.uid, journal.gid = entry.mode, entry.uid, entry.gid
    return journal


def pack_files(container, place, changes, part):
    """Never unpacked on this server: links among the files could lead anywhere. Answers the paths of the files, with the
    checksums of those that the image has too."""
    command = ["docker", "cp", "{}:/{}".format(container, place), "-"]
    around = os.path.dirname(place)
    quiet = subprocess.DEVNULL
    kept = {}
    with subprocess.Popen(["timeout", "600", *command], stdin=quiet, stdout=subprocess.PIPE, stderr=quiet) as copy:
        with tarfile.open(fileobj=copy.stdout, mode="r|") as whole:
            for entry in iter(whole.next, None):
                # Both would remember every entry, which a small server has no memory for.
                whole.members, part.members = [], []
                path = entry.name = os.path.join(around, entry.name)
                if entry.islnk():
                    entry.linkname = os.path.join(around, entry.linkname)
                # The names as they were, which would be written in place of these.
                for header in ("path", "linkpath"):
                    entry.pax_headers.pop(header, None)
                if not changes.is_kept(path):
                    continue
                # Of a file with several names, all but the first come as links to that one.
                if entry.isreg() or (entry.islnk() and entry.linkname in kept):
                    if not has_room(entry.size):
                        raise OSError("too little space on the disk")
                    file = whole.extractfile(entry) if entry.isreg() else None
                    summed = Summed(file) if file and path not in changes.added else None
                    part.addfile(entry, summed or file)
                    kept[path] = summed and summed.sum.hexdigest()
                    # The project may have come with one, which would undo in the database all that was written since.
                    for end in JOURNALS:
                        if path + end in changes.deleted:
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
    """Answers the paths of the files, those in the program's own folder as it would name them."""
    kept = {}
    fresh = archive + ".tmp"
    try:
        # As they end, programs save their state and close their databases. Many don't hear the request, and visitors
        # wait.
        run(["docker", "stop", "-t", "5", container], limit=60)
        changes = Changes(container, facts)
        places = changes.places()
        if places:
            os.makedirs(os.path.dirname(archive), exist_ok=True)
            with open(fresh, "wb") as file:
                with tarfile.open(fileobj=file, mode="w", format=tarfile.PAX_FORMAT, pax_headers=FROM_ROOT) as part:
                    for place in places:
                        kept.update(pack_files(container, place, changes, part))
                # The container, which goes next, has the only other copy.
                file.flush()
                os.fsync(file.fileno())
        same = unchanged(facts, {path: digest for path, digest in kept.items() if digest})
        # What has been written into a database since may stand in its journal alone.
        journals = {*kept, *changes.deleted}
        kept = {path for path in kept if path not in same or any(path + end in journals for end in JOURNALS)}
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
    own = changes.home + "/"
    return {path[len(own) :] if path.startswith(own) else "/" + path for path in kept}


def last_lines(log, count):
    return "\n".join(log.split("\n")[-count - 1 :])[-LONGEST_LOG:]


def former_log(name):
    """Of the containers before the present one."""
    try:
        with open(app_path(name, "former.log"), encoding="utf-8") as file:
            return file.read()
    except FileNotFoundError:
        return ""


def keep_log(name, container):
    """Why a version has failed is often asked only once another one runs."""
    log = logs_tail(container, MOST_LINES).rstrip("\n")
    if not log or not has_room():
        return
    end = LOG_ENDS.format(time.strftime("%d.%m %H:%M", time.gmtime()), container.rpartition("-")[2])
    log = last_lines("{}{}\n{}".format(former_log(name), log, end), MOST_LINES)
    try:
        write_file(app_path(name, "former.log"), log, 0o600)
    except OSError:
        # The new version runs by now.
        pass


def put_away(name, container):
    """Removes a container of an application, if its files can be kept, and answers their paths."""
    facts = inspect(container)
    if not facts and container_state(container):
        # Docker has failed to tell of it.
        raise not_kept()
    # One whose removal has begun has lost files by now, and they were kept before.
    is_going = facts.get("State", {}).get("Status") in ("removing", "dead")
    if not facts or is_going or container.endswith(UNFINISHED):
        remove_container(container)
        return set()
    kept = keep_written(container, facts, written_archive(name, container.rpartition("-")[2]))
    keep_log(name, container)
    remove_container(container)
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
    with tarfile.open(archive) as files:
        # Earlier scripts kept the program's own folder alone, and named it without those around it.
        is_whole = files.pax_headers == FROM_ROOT
    folder = "/" if is_whole else os.path.dirname("/" + home_of(inspect(container)))
    # Not `-a`: for the files' owner Docker would ask the users of this server.
    command = ["docker", "cp", "-", container + ":" + folder]
    with open(archive, "rb") as files:
        done = subprocess.run(command, stdin=files, stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, timeout=600)
    if done.returncode != 0:
        raise refused(command, done.stderr.decode("utf-8", "replace")[-4000:])
    # After a power cut the program would begin with empty files, and those would be kept from then on.
    os.sync()
