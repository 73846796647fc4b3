# Static sites: built in a container that is thrown away, served by the proxy from a folder of their own.

import codecs
import fnmatch
import glob
import json
import os
import re
import secrets
import shutil
import sys

from .commands import run_streamed
from .containers import remove_container
from .named import LONGEST_TEXT
from .output import Failure, say
from .projects import dependencies, files_below, has, read_package
from .proxy import AGENT_FILES, PHP_FILES
from .state import SITES, check_name
from .upload import lies_in
from .variables import container_variables, read_env
from .written import build_fills_disk, check_room

NODE_IMAGE = "node:22-slim"
BUILT_FOLDERS = ("dist", "build", "out", "_site", "dist/spa")
# A server may have a page there too: one that Nuxt has made ahead, or one of the project's own that it sends.
SHARED_FOLDERS = (".output/public", "public")
# What Nuxt, SvelteKit and Astro make when the site needs a server.
SERVERS = (".output/server/index.mjs", "build/index.js", "dist/server/entry.mjs")
# What TanStack Start makes only answers requests, and another program has to receive them.
HANDLER = "dist/server/server.js"
TANSTACK_RE = re.compile("@tanstack/[a-z]+-start")
# The last are keys of Google's cloud for scripts beside the site: whoever has one may change all data there.
PRIVATE = ("node_modules", ".git", "yelto.json", ".env", ".env.*", "service*account*.json")
# Passwords and keys of scripts that lie beside the pages. A program on the server may need them, so they do arrive.
KEYS_RE = re.compile(
    r"(?:(?:.*_)?token|.*secrets?|.*credentials)\.(?:json|txt|csv|ya?ml|toml|ini|pickle)|.*\.session(?:-journal)?"
)
# The scripts and styles of a page that lie at its own address.
PART_RE = re.compile(r"""(?:src|href)=["']?/([^/"'\s>?#][^"'\s>?#]*\.(?:js|css))(?=["'\s>?#])""")
# Those that lie beside the page or further inside.
INNER_PART_RE = re.compile(r"""\s(?:src|href)=["']?(?:\./)?([\w@][^"'\s>?#:%{]*\.(?:js|css))(?=["'\s>?#])""")
# A shorter value, such as "none", stands in many pages by chance.
SHORTEST_KEY = 16


def site_path(name, release):
    return os.path.join(SITES, name, release)


def has_index(folder):
    # Links are not published.
    index = os.path.join(folder, "index.html")
    return os.path.isfile(index) and not os.path.islink(index)


def run_build(name, project, plan):
    say("Собираю сайт...")
    container = "yelto-build-{}-{}".format(name, secrets.token_hex(3))
    # Told that it runs for a test, react-scripts takes each warning for an error.
    steps = " && ".join(filter(None, [plan["install"], "export CI=false", plan["build"]]))
    # The developer's own value would leave out the tools of the build, or make a site for development.
    steps = "unset NODE_ENV; " + steps
    command = ["docker", "run", "--rm", "--name", container, "-v", project + ":/app", "-w", "/app"]
    variables, env = container_variables(name)
    command += [*variables, "-e", "CI=1"]
    if "@sveltejs/adapter-auto" in dependencies(read_package(project)):
        # SvelteKit's own projects begin with it. It makes a program only for a hosting that it knows, and for this one an
        # ordinary server of Node.js.
        command += ["-e", "GCP_BUILDPACKS=1"]
    try:
        run_streamed(command + [NODE_IMAGE, "sh", "-c", steps], limit=1800, is_full=build_fills_disk, env=env)
    except BaseException:
        # The container runs on without its client.
        remove_container(container)
        raise


def output_folder(project):
    # Up to version 16, and in projects that are older, the second.
    places = ("dist/*/browser", "dist/*") if has(project, "angular.json") else ("dist/*/browser",)
    angular = [folder for place in places for folder in glob.glob(os.path.join(project, place)) if has_index(folder)]
    folders = [*BUILT_FOLDERS, *SHARED_FOLDERS, *(angular if len(angular) == 1 else [])]
    return next((folder for folder in folders if has_index(os.path.join(project, folder))), None)


def built_server(project, plan):
    """The program that a build has made where a site was expected."""
    if plan["root"] is not None:
        return None
    # It also sends the pages that were made ahead, which alone would look like a whole site.
    angular = glob.glob(os.path.join(project, "dist/*/server/server.mjs"))
    if len(angular) == 1:
        return os.path.relpath(angular[0], project)
    if output_folder(project) not in (None, *SHARED_FOLDERS):
        return None
    if has(project, HANDLER) and any(map(TANSTACK_RE.fullmatch, dependencies(read_package(project)))):
        return HANDLER
    main = os.path.normpath(str(read_package(project).get("main")))
    # One that the build hasn't made may be a tool's settings.
    made = [main] if main.split("/")[0] in BUILT_FOLDERS else []
    return next((name for name in [*SERVERS, *made] if has(project, name)), None)


def site_folder(project, plan):
    root = output_folder(project) if plan["root"] is None else plan["root"]
    if root is None:
        raise Failure(
            "NO_OUTPUT",
            'После сборки не нашёл index.html в dist, build или out. Укажите папку в yelto.json: {"root": "..."}.'
            ' Если это не сайт, а программа, укажите, как её запускать: {"start": "..."}',
        )
    folder = os.path.realpath(os.path.join(project, root))
    if not lies_in(folder, project) or not has_index(folder):
        raise Failure("NO_INDEX", "В папке сайта нет index.html" + (" ({})".format(root) if root else ""))
    return folder


def is_one_of(name, patterns):
    return any(fnmatch.fnmatchcase(name.lower(), pattern) for pattern in patterns)


def holds_keys(name):
    return KEYS_RE.fullmatch(name.lower()) is not None


def copy_site(source, target, is_secret, hidden):
    """Files and folders only: a build may leave links to files of the server, and even its disks as special files. `is_secret`
    tells by its name whether a file holds keys. `hidden` are the paths that stay out besides. Answers the files of PHP and those
    with keys, which stay out."""
    os.makedirs(target)
    left = []
    with os.scandir(source) as entries:
        for entry in entries:
            if is_one_of(entry.name, PRIVATE) or entry.name in AGENT_FILES or entry.path in hidden:
                continue
            if entry.is_dir(follow_symlinks=False):
                inner = copy_site(entry.path, os.path.join(target, entry.name), is_secret, hidden)
                left += [entry.name + "/" + path for path in inner]
            elif is_one_of(entry.name, PHP_FILES) or is_secret(entry.name):
                left.append(entry.name)
            elif entry.is_file(follow_symlinks=False):
                check_room(entry.stat(follow_symlinks=False).st_size)
                shutil.copyfile(entry.path, os.path.join(target, entry.name))
    return left


def read_index(site):
    with open(os.path.join(site, "index.html"), encoding="utf-8", errors="replace") as file:
        return file.read()


def has_own_charset(site):
    """Older Russian pages are written in windows-1251, and say so themselves."""
    with open(os.path.join(site, "index.html"), "rb") as file:
        page = file.read()
    # Windows' tools mark UTF-16. Browsers trust that mark most, and would read the page's scripts as UTF-16 too.
    if page.startswith((codecs.BOM_UTF16_LE, codecs.BOM_UTF16_BE)):
        return False
    try:
        page.decode("utf-8")
        return False
    except ValueError:
        return True


def missing_in(site, parts):
    return sorted(part for part in parts if not os.path.exists(os.path.join(site, part)))


def lost_parts(site):
    """Built for another address, such as a folder of somebody's site, a page finds none of them and stays empty."""
    parts = set(PART_RE.findall(read_index(site)))
    lost = missing_in(site, parts)
    # A single one may be of another hosting, such as its counter of visitors.
    return lost if len(lost) == len(parts) else []


def unsent_parts(site):
    """A page that nobody builds may take them from installed packages, or from what only its developer's tools write."""
    page = re.sub("(?s)<!--.*?-->", "", read_index(site))
    return [] if "<base" in page else missing_in(site, set(INNER_PART_RE.findall(page)))


def served_release(name):
    try:
        return os.readlink(site_path(name, "current"))
    except FileNotFoundError:
        return None


def sought_text(name, asked):
    """Of a variable that was changed here only this server knows the value."""
    if not isinstance(asked, dict):
        return asked.encode("utf-8")
    value = read_env(name).get(asked["variable"], "")
    return value.encode("utf-8") if len(value) >= SHORTEST_KEY else None


def cmd_shown(args):
    """Which of the given texts visitors of a site can read, by their numbers."""
    check_name(args.name)
    texts = [sought_text(args.name, asked) for asked in json.loads(sys.stdin.buffer.read().decode("utf-8"))]
    site = os.path.realpath(site_path(args.name, "current"))
    shown = set()
    for path in (os.path.join(site, path) for path in files_below(site)):
        if os.path.getsize(path) <= LONGEST_TEXT and not (args.no_maps and path.endswith(".map")):
            with open(path, "rb") as file:
                content = file.read()
            # Pictures and films may be most of a site.
            if b"\0" not in content[:8000]:
                shown.update(number for number, text in enumerate(texts) if text and number not in shown and text in content)
    return {"shown": sorted(shown)}


def switch_static(name, release):
    """In one step: every request finds a whole site."""
    current = site_path(name, "current")
    if release is None:
        return os.unlink(current)
    fresh = "{}.{}".format(current, secrets.token_hex(4))
    os.symlink(release, fresh)
    os.replace(fresh, current)
