# Which files the pages of a site load, by the names in them and in their scripts and data.

import os
import re
from html import unescape
from urllib.parse import unquote

from .projects import has

# Parts of a server are called so, and sometimes scripts and data of the pages.
SERVER = r"(?:server|bot)\.[cm]?[jt]s|mcp\.json"
# A page that loads `${language}.json` means none of these, and they would name the databases of the server.
NOT_MEANT_RE = re.compile(r"(?i)package\.json|" + SERVER)
CODE_RE = re.compile(r".+\.(?:py|[cm]?[jt]s)")
PAGE_RE = re.compile(r"(?i).+\.x?html?")
# Files that may name others which a page loads: the pages, their scripts and their data.
TEXT_RE = re.compile(r"(?i).*\.(?:x?html?|[cm]?[jt]sx?|vue|css|json|webmanifest|toml|ya?ml|xml|svg|md|txt|csv|py)")
# No page, script or data file that a browser could load is longer.
LONGEST_TEXT = 20_000_000

# Texts in which names stand without quotes.
LIST_RE = re.compile(r"(?i).*\.(?:toml|ya?ml|xml|md|txt|csv)")
BETWEEN_RE = re.compile(r"[\n\t,;|<>]|[:-]\s|\]\(")
ESCAPED_RE = re.compile(r"""\\(?:u([0-9a-fA-F]{4})|(["'/]))""")

# What a page loads stands in quotes, in a style or behind an equals sign, or it is a whole address. A page that only says
# "python server.py" loads nothing.
OUTSIDE = r"""\s"'`(){}<>=?#&;"""
# Its greatest length keeps the search short in long texts without names.
PLAIN_NAME = "[^" + OUTSIDE + r"]{0,300}\.\w{1,11}"
FILE_RES = [
    re.compile(r""""(?=([^"\n<>?#]{0,300}\.\w{1,11})\s*["?#)])"""),
    re.compile(r"""'(?=([^'\n<>?#]{0,300}\.\w{1,11})\s*['?#)])"""),
    re.compile(r"""`(?=([^`\n<>?#]{0,300}\.\w{1,11})\s*[`?#)])"""),
    re.compile(r"(?:[=}]|url\(|https?://)(?=(" + PLAIN_NAME + ")(?![^" + OUTSIDE + "]))"),
]
PLACE_RE = re.compile(r"""(?:["'`=}]|url\()([^$""" + OUTSIDE + "]{0,300}/[^$" + OUTSIDE + "]+)")
# The end of a name that a script puts together: `base + ".db"`, `${year}.db`, `"".concat(year, ".db")`.
END_RES = [
    re.compile(r"""(?:\+\s*["'`]|\})(?=(""" + PLAIN_NAME + """)["'`?#])"""),
    re.compile(r""",\s*["'`](?=(""" + PLAIN_NAME + r""")["'`]\s*[)\]])"""),
]
# The folder and the end of such a name: `"days/" + day + ".json"`.
BOTH_RE = re.compile(
    r"""["'`]([^$""" + OUTSIDE + r"""]{0,300}/)(?:["'`]\s*(?:\+|\.concat\()|\$\{)[^;\n]{0,100}?"""
    r"""(?:[+,]\s*["'`]|\})(""" + PLAIN_NAME + """)["'`?#]"""
)
# What these scripts load in a page, by names that stand nowhere in full.
LOADERS = {
    ".py": ("pyscript", "pyodide", "brython", "skulpt", "jupyterlite", "jupyter-lite"),
    ".md": ("docsify",),
}


def leads_to_file(folder, address):
    """Perhaps to one whose name a script completes. What only a program answers may be called like a folder with its code."""
    path = os.path.join(folder, address)
    place = os.path.dirname(path) if "/" in address and not os.path.isdir(path) else path
    names = os.listdir(place) if os.path.isdir(place) else []
    return os.path.isfile(path) or any(has(place, name) and not CODE_RE.fullmatch(name) for name in names)


def read_names(folder, path):
    """A text as `Named` reads it."""
    place = os.path.join(folder, path)
    if not os.path.isfile(place):
        return ""
    with open(place, "rb") as file:
        data = file.read(min(LONGEST_TEXT, os.path.getsize(place)))
    try:
        text = data.decode("utf-16" if data[:2] in (b"\xff\xfe", b"\xfe\xff") else "utf-8")
    except ValueError:
        # As older Russian pages are written.
        text = data.decode("cp1251", "replace")
    if PAGE_RE.fullmatch(path):
        text = unescape(text)
    if LIST_RE.fullmatch(path):
        text = BETWEEN_RE.sub('"', '"' + text + '"')
    return ESCAPED_RE.sub(lambda match: match.group(2) or chr(int(match.group(1), 16)), text)


class Named:
    """The files that texts name."""

    def __init__(self):
        self.read_before = set()
        self.files = set()
        self.places = set()
        # The ends of names that a script puts together, and their folders with their ends.
        self.ends = set()
        self.both = set()

    def read(self, text):
        self.places.update(map(unquote, PLACE_RE.findall(text)))
        names = {name for pattern in FILE_RES for name in pattern.findall(text)} - self.read_before
        self.read_before |= names
        for name in names:
            parts = name.strip().replace("%2F", "/").split("/")
            # The site may lie elsewhere than the address says.
            for at, part in enumerate(parts):
                self.files.add(unquote("/".join(parts[at:])))
                if re.search(r"\s", part):
                    break
        self.ends.update(os.path.basename(unquote(end)) for pattern in END_RES for end in pattern.findall(text))
        self.both.update(BOTH_RE.findall(text))
        lower = text.lower()
        self.ends.update(end for end, loaders in LOADERS.items() if any(loader in lower for loader in loaders))

    def may_complete(self, path):
        """Whether a script may put its name together."""
        name = os.path.basename(path)
        return any(name[at:] in self.ends for at in range(len(name))) and not NOT_MEANT_RE.fullmatch(path)

    def has_file(self, path):
        parts = path.split("/")
        return any("/".join(parts[at:]) in self.files for at in range(len(parts))) or self.may_complete(path)

    def loaded_from(self, program, files):
        """The data in its folder that a script loads by names that it puts together."""
        place = "/" + os.path.basename(program) + "/"
        ends = tuple(os.path.basename(end) for start, end in self.both if ("/" + start).endswith(place))
        inner = (path for path in files if path.startswith(program + "/") and path.endswith(ends))
        return {path for path in inner if not CODE_RE.fullmatch(path)}

    def has_folder(self, path):
        """Whether they name something in it."""
        inner = (("/" + place).partition("/" + os.path.basename(path) + "/")[2] for place in self.places)
        return any(leads_to_file(path, address) for address in inner if address)


def named_by_pages(folder, files, pages=PAGE_RE):
    """Begins with the pages, and goes on with the scripts and data that they load."""
    named = Named()
    found = set(filter(pages.fullmatch, files))
    left = set(filter(TEXT_RE.fullmatch, files))
    while found:
        left -= found
        for path in found:
            named.read(read_names(folder, path))
        found = set(filter(named.has_file, left))
    return named
