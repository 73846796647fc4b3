# The server part of a project that is published as a site. Nothing here runs it, and visitors would read it: programs with
# the passwords in them, and their databases.

import os
import re
from urllib.parse import unquote

from .output import Failure
from .projects import BOT_NODE, PYTHON_NEEDS, WEB_NODE, has, members, read_package, read_text

# A page may load such a file too, and then it names it.
BACKEND_RE = re.compile(
    r"(?i).+\.(?:pyw?|rb|go|sh|sql|bak|(?:db3?|sqlite3?)(?:-(?:wal|shm|journal))?)|(?:server|bot)\.[cm]?[jt]s|mcp\.json"
)
CODE_RE = re.compile(r".+\.(?:py|[cm]?[jt]s)")
PAGE_RE = re.compile(r"(?i).+\.x?html?")
# In which pages, and what they load, name further files.
TEXT_RE = re.compile(r"(?i).*\.(?:x?html?|[cm]?[jt]sx?|vue|css|json|webmanifest|toml|ya?ml|xml|svg|md|txt|csv|py)")
# More than anything of these has that a browser could load.
LONGEST_TEXT = 20_000_000

# What a page loads stands in quotes, in a style or behind an equals sign, or it is a whole address. A page that only says
# "python server.py" loads nothing.
BEGINS = r"""(?:["'`=}]|&quot;|url\()"""
ENDS = r"""\n"'`(){}<>=?#&;"""
FILE_RE = re.compile(
    BEGINS + "([^" + ENDS + r"]*\.\w{1,11})(?=[" + ENDS + "])"
    r"|(?:=|https?://)([^\s" + ENDS + r"]+\.\w{1,11})(?![^\s" + ENDS + "])"
)
PLACE_RE = re.compile(BEGINS + r"([^\s$" + ENDS + r"]*/[^\s$" + ENDS + "]+)")
# Their modules are loaded by names without an ending.
PYTHON_IN_PAGE_RE = re.compile(r"(?i)pyscript|pyodide|brython|skulpt|jupyter-?lite")

# Other hostings run what lies there.
FUNCTIONS = ("api", "netlify/functions")
FUNCTION_RE = re.compile(r"\(\s*_?(?:req|request|event)\b")
# Those that only answer requests. Others of WEB_NODE may make the pages of a site.
SERVER_NODE = {"express", "fastify", "koa", "hono", "@nestjs/core", "socket.io", "polka"}
SERVER_PYTHON_RE = re.compile(r"(?i)\b(?:fastapi|flask|django|aiohttp|uvicorn|gunicorn)\b")


def files_below(folder):
    """Without those that no visitor gets."""
    found = []
    for place, folders, names in os.walk(folder):
        folders[:] = [name for name in folders if name[0] != "." and name != "node_modules"]
        found += [os.path.relpath(os.path.join(place, name), folder) for name in names if name[0] != "."]
    return found


def lies_below(path, places):
    return any(path.startswith(place + "/") for place in places)


def used_packages(folder):
    try:
        return set(members(read_package(folder), "dependencies"))
    except Failure:
        return set()


def holds_functions(folder, place, files):
    inner = [path for path in files if lies_below(path, [place])]
    # Also descriptions of programs are published under this name.
    if any(map(PAGE_RE.fullmatch, inner)):
        return False
    return any(FUNCTION_RE.search(read_text(folder, path)) for path in filter(CODE_RE.fullmatch, inner))


def programs_below(folder, files):
    """The folders that are programs of their own."""
    found = {place for place in FUNCTIONS if holds_functions(folder, place, files)}
    for place, name in map(os.path.split, files):
        inner = os.path.join(folder, place)
        needs = name in (*PYTHON_NEEDS, "manage.py")
        needs = needs or (name == "package.json" and used_packages(inner) & (WEB_NODE | BOT_NODE))
        # One with a page is a part of the site.
        if place and needs and not has(inner, "index.html"):
            found.add(place)
    return {place for place in found if not lies_below(place, found)}


def leads_to_file(folder, address):
    """Perhaps to one whose name a script completes. What only a program answers may be called like a folder with its code."""
    path = os.path.join(folder, address)
    place = os.path.dirname(path) if "/" in address and not os.path.isdir(path) else path
    names = os.listdir(place) if os.path.isdir(place) else []
    return os.path.isfile(path) or any(has(place, name) and not CODE_RE.fullmatch(name) for name in names)


class Named:
    """The files that texts name."""

    def __init__(self):
        self.files = set()
        self.places = set()
        # Of names that a script puts together.
        self.ends = set()

    def read(self, text):
        self.places.update(map(unquote, PLACE_RE.findall(text)))
        for match in FILE_RE.finditer(text):
            path = re.sub(r"^(?:\.{0,2}/)+", "", unquote(match.group(1) or match.group(2)))
            self.files.add(path)
            if not re.search(r"\s", path):
                # The site may lie elsewhere than the address says.
                self.files.add(os.path.basename(path))
            is_end = match.group()[0] == "}" or text[max(0, match.start() - 9) : match.start()].rstrip().endswith("+")
            if is_end and "/" not in path and (TEXT_RE.fullmatch(path) or BACKEND_RE.fullmatch("x" + path)):
                self.ends.add(path)
        if PYTHON_IN_PAGE_RE.search(text):
            self.ends.add(".py")

    def has_file(self, path):
        parts = path.split("/")
        return path.endswith(tuple(self.ends)) or any("/".join(parts[at:]) in self.files for at in range(len(parts)))

    def has_folder(self, path):
        """Whether they name something in it."""
        inner = (("/" + place).partition("/" + os.path.basename(path) + "/")[2] for place in self.places)
        return any(leads_to_file(path, address) for address in inner if address)


def named_by_pages(folder, files):
    """Begins with the pages, and goes on with the scripts and data that they load."""
    named = Named()
    left = set(filter(TEXT_RE.fullmatch, files))
    found = set(filter(PAGE_RE.fullmatch, left))
    while found:
        left -= found
        for path in found:
            named.read(read_text(folder, path, LONGEST_TEXT))
        found = set(filter(named.has_file, left))
    return named


def backends_beside(folder):
    """The programs and databases beside the pages of a folder that none of them loads: files, and whole folders."""
    files = files_below(folder)
    programs = programs_below(folder, files)
    if not programs and not any(BACKEND_RE.fullmatch(os.path.basename(path)) for path in files):
        return []
    while True:
        beside = [path for path in files if not lies_below(path, programs)]
        named = named_by_pages(folder, beside)
        used = {place for place in programs if named.has_folder(os.path.join(folder, place))}
        if not used:
            break
        programs -= used
    suspects = [path for path in beside if BACKEND_RE.fullmatch(os.path.basename(path))]
    return sorted([*programs, *(path for path in suspects if not named.has_file(path))])


def idle_backends(project):
    """What would answer the requests of a site that a build has made."""

    def answers(folder):
        needs = " ".join(read_text(folder, name) for name in PYTHON_NEEDS)
        return used_packages(folder) & SERVER_NODE or SERVER_PYTHON_RE.search(needs)

    programs = programs_below(project, files_below(project))
    found = {place for place in programs if place in FUNCTIONS or answers(os.path.join(project, place))}
    if not found and answers(project):
        names = ("server.js", "server.mjs", "server.ts", "server", "backend")
        found.update([name for name in names if os.path.exists(os.path.join(project, name))][:1])
    return sorted(found)
