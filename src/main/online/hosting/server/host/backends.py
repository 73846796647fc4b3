# The server part of a project that is published as a site. Nothing here runs it, and visitors would read it: programs with
# the passwords in them, and their databases.

import os
import re

from .named import CODE_RE, PAGE_RE, SERVER, named_by_pages
from .output import Failure
from .projects import BOT_NODE, PYTHON_NEEDS, SERVER_NODE, WEB_NODE, files_below, members, read_package, read_text

# A page may load such a file, and then it names it. Visitors are given an install.sh to run it on their own computers.
BACKEND_RE = re.compile(
    r"(?i)(?!install\.sh$).+\.(?:pyw?|rb|go|sh|sql|bak|(?:db3?|sqlite3?)(?:-(?:wal|shm|journal))?)|" + SERVER
)

# Other hostings run what lies there.
FUNCTIONS = ("api", "netlify/functions")
FUNCTION_RE = re.compile(r"\(\s*_?(?:req|request|event)\b")
# Nobody expects the programs in them to run with the site: samples, and what visitors download.
SAMPLES = ("examples", "example", "docs", "demo", "tests", "test", "public", "static", "dist", "build", "out")
SERVER_PYTHON_RE = re.compile(r"(?i)\b(?:fastapi|flask|django|aiohttp|uvicorn|gunicorn)\b")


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
    # These are a part of the site.
    with_page = {os.path.dirname(path) for path in filter(PAGE_RE.fullmatch, files)}
    found = {place for place in FUNCTIONS if holds_functions(folder, place, files)}
    for place, name in map(os.path.split, files):
        inner = os.path.join(folder, place)
        needs = name in (*PYTHON_NEEDS, "manage.py")
        needs = needs or (name == "package.json" and used_packages(inner) & (WEB_NODE | BOT_NODE))
        if place and needs and place not in with_page:
            found.add(place)
    return {place for place in found if not lies_below(place, found)}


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
    hidden = [path for path in suspects if not named.has_file(path)]
    for program in programs:
        loaded = named.loaded_from(program, files)
        hidden += [path for path in files if lies_below(path, [program]) and path not in loaded] if loaded else [program]
    return sorted(hidden)


def idle_backends(project):
    """What would answer the requests of a site that a build has made."""

    def answers(folder):
        needs = " ".join(read_text(folder, name) for name in PYTHON_NEEDS)
        return used_packages(folder) & SERVER_NODE or SERVER_PYTHON_RE.search(needs)

    files = [path for path in files_below(project) if not lies_below(path, SAMPLES)]
    programs = programs_below(project, files)
    found = {place for place in programs if place in FUNCTIONS or answers(os.path.join(project, place))}
    if not found and answers(project):
        names = ("server.js", "server.mjs", "server.ts", "server", "backend")
        found.update([name for name in names if os.path.exists(os.path.join(project, name))][:1])
    return sorted(found)
