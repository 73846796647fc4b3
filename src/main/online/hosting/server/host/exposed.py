# What strangers get that was only meant for the developer. Programs may give visitors the whole folder in which they lie, as
# `express.static('.')` does: everybody could read their databases and keys there.

import os
import re
from http.client import HTTPException

from .apps import container_name
from .backends import BACKEND_RE, backends_beside, lies_below
from .containers import inner_address, inspect
from .named import CODE_RE, named_by_pages
from .projects import PYTHON_NEEDS, files_below, package_entry, read_package, read_text
from .proxy import AGENT_FILES, default_host
from .sites import PRIVATE, holds_keys, is_one_of
from .starting import answer_to_visitor
from .state import config

# Every project with a program has one of them, and nobody shows it on purpose.
SIGNS = ("package.json", *PYTHON_NEEDS, "Dockerfile", "main.py", "app.py", "server.py")
# Also the pages that a program makes of its own texts name their scripts.
PAGES_RE = re.compile(r"(?i).+\.(?:x?html?|php|phtml|ejs|hbs|handlebars|mustache|pug|njk|twig|jinja2?|j2|tpl|erb)")
# Many appear only once the program runs.
DATABASES = ["*." + kind + part for kind in ("db", "sqlite", "sqlite3") for part in ("", "-wal", "-shm", "-journal")]
# How Django's databases keep passwords.
PASSWORD = b"pbkdf2_sha256$"
ACCOUNTS_PUBLISHED = (
    "Учётные записи из вашей базы действуют и на сайте. Если у администратора простой пароль, например admin, смените его"
    " сейчас на странице /admin/password_change/."
)


def told_accounts(data):
    """Of a new site, which begins with its developer's database. Those made for trials have the passwords that strangers try
    first."""
    for path in filter(os.path.isfile, (os.path.join(data, name) for name in os.listdir(data))):
        try:
            with open(path, "rb") as file:
                if any(PASSWORD in line for line in file):
                    return ACCOUNTS_PUBLISHED
        except FileNotFoundError:
            pass  # the site runs already, and its database removes the files that lie beside it
    return ""


def beginning(path):
    if not os.path.isfile(path):
        return b""
    with open(path, "rb") as file:
        # Package managers may add a line at the end of package.json.
        return file.read(1000).rstrip(b"} \r\n")


def gives(address, record, path, text):
    with answer_to_visitor(address, record["port"], default_host(record, config()), "/" + path) as answer:
        # Some answer with a stream that never ends: its first byte tells.
        return answer.status == 200 and all(answer.read(1) == bytes([byte]) for byte in text)


def gives_own_folder(record, release, source):
    """Asks the program itself: there are too many ways to write one that does."""
    address = inner_address(inspect(container_name(record["name"], release)))
    known = {sign: beginning(os.path.join(source, sign)) for sign in SIGNS}
    try:
        return bool(address) and any(text and gives(address, record, sign, text) for sign, text in known.items())
    except (OSError, HTTPException):
        return False


def hidden_in(source, secret):
    """The files that no visitor would get if the folder were published as a site without a server."""
    files = files_below(source)
    beside = backends_beside(source)
    entry = package_entry(source, read_package(source))
    # It may also be a script of pages that the program writes itself.
    program = entry if entry and ".listen(" in read_text(source, entry) else None
    loaded = named_by_pages(source, files, PAGES_RE)

    def is_hidden(path):
        name = os.path.basename(path)
        # Of a folder with a program only these: at its other addresses the program itself may answer.
        is_backend = BACKEND_RE.fullmatch(name) and lies_below(path + "/", beside)
        # Of databases such pages also name those that only they themselves read.
        is_script = CODE_RE.fullmatch(name) and loaded.has_file(path)
        is_private = holds_keys(name) or is_one_of(name, PRIVATE) or name in AGENT_FILES
        return (is_backend and not is_script) or is_private or path == program or os.path.join(source, path) in secret

    return list(filter(is_hidden, files))


def closed_addresses(source, hidden):
    """For Caddy, in which a question mark stands for any character."""
    shown = set(files_below(source)).difference(hidden)
    # A page may load one.
    databases = [pattern for pattern in DATABASES if not any(is_one_of(path, [pattern]) for path in shown)]
    return ["*/.*", *databases, *('"/{}"'.format(re.sub(r"[^\w./ -]", "?", path)) for path in sorted(hidden))]
