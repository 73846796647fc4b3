# The file with an application's environment variables. Their values never leave the server.

import os
import re
import time

from .output import Failure
from .state import app_path, find_app, read_json, write_file, write_json

ENV_KEY_RE = re.compile(r"[A-Za-z_][A-Za-z0-9_]{0,127}")
LONGEST_VALUE = 32_768
# Docker refuses a file with a longer line, and then no container of the application starts any more.
LONGEST_LINE_BYTES = 65_535
# In their file each variable has one line, and this stands for a line feed within a value, such as those of private keys.
LINE_BREAK = "\u2028"
# The variables as publications of the project have set them: one with another value by now was changed on the server.
PUBLISHED = "env.published"
# Before the name of one of them that somebody has deleted on the server since. No variable's own name begins so.
DELETED = "-"
# Both as they were before the publication that is under way, and the release that runs with them: when the publication
# fails, that one runs on with them.
BEFORE = "env.before"
# What was replaced or deleted last, the newest at the end: nobody else may have a key that was made for this server.
FORMER = "env.former"
MOST_FORMER = 100
# The files of a publication follow its variables at once, or wait for another operation on the application.
NEVER_CAME = 600


def read_lines(name, which):
    try:
        # Only a line feed ends a line: a value may hold a carriage return.
        with open(app_path(name, which), encoding="utf-8", newline="\n") as file:
            return [line for line in file.read().split("\n") if "=" in line]
    except FileNotFoundError:
        return []


def write_lines(name, which, lines):
    write_file(app_path(name, which), "".join(line + "\n" for line in lines), 0o600)


def read_env(name, which="env"):
    return dict(line.split("=", 1) for line in read_lines(name, which))


def keep_former(name, variables):
    lost = ["=".join(variable) for variable in read_env(name).items() if variables.get(variable[0]) != variable[1]]
    if lost:
        kept = [line for line in read_lines(name, FORMER) if line not in lost]
        write_lines(name, FORMER, (kept + lost)[-MOST_FORMER:])


def write_env(name, variables, which="env"):
    os.makedirs(app_path(name), exist_ok=True)
    if which == "env":
        keep_former(name, variables)
    write_lines(name, which, map("=".join, sorted(variables.items())))


def noted_before(name):
    """None without a publication under way, also when one was cut off just after its version had gone live."""
    before = read_json(app_path(name, BEFORE))
    release = find_app(name).get("release")
    # Earlier scripts noted no release.
    return before if before is not None and before.get("release", release) == release else None


def variables_before(name):
    """Those of the version that runs: an earlier publication may have been cut off before it came to an end."""
    before = noted_before(name)
    if before is not None:
        return before
    return {which: read_env(name, which) for which in ("env", PUBLISHED) if os.path.exists(app_path(name, which))}


def note_before(name, variables):
    write_json(app_path(name, BEFORE), dict(variables, release=find_app(name).get("release")), 0o600)


def keep_variables(name):
    if os.path.exists(app_path(name, BEFORE)):
        os.unlink(app_path(name, BEFORE))


def take_variables_back(name):
    before = noted_before(name)
    if before is None:
        return
    for which in ("env", PUBLISHED):
        if which in before:
            write_env(name, before[which], which)
        elif os.path.exists(app_path(name, which)):
            os.unlink(app_path(name, which))
    keep_variables(name)


def drop_unpublished(name):
    """A publication was cut off after it had sent its variables: the version that runs must not start with them."""
    path = app_path(name, BEFORE)
    if os.path.exists(path) and time.time() - os.path.getmtime(path) > NEVER_CAME:
        take_variables_back(name)


def ensure_env_file(name):
    path = app_path(name, "env")
    if not os.path.exists(path):
        write_env(name, {})
    return path


def from_environment(option, name):
    """The options by which Docker takes the variables with line feeds from its environment, and that environment. Neither
    its own file of variables nor a Dockerfile can hold them, and in the options everybody on the server could read them."""
    broken = {key: value.replace(LINE_BREAK, "\n") for key, value in read_env(name).items() if LINE_BREAK in value}
    return [part for key in sorted(broken) for part in (option, key)], dict(os.environ, **broken)


def container_variables(name):
    """The options of `docker run` that give a container its variables, and the environment for that command."""
    options, env = from_environment("-e", name)
    return ["--env-file", ensure_env_file(name), *options], env


def set_here(name):
    """Names of the variables that somebody has set on this server: all others come from the project's own file."""
    return sorted(set(read_env(name)) - set(read_env(name, PUBLISHED)))


def published_variables(name):
    """Names of the variables that are still as a publication has set them."""
    published = read_env(name, PUBLISHED)
    return sorted(key for key, value in read_env(name).items() if published.get(key) == value)


def check_variable(key, value):
    fits = (
        ENV_KEY_RE.fullmatch(key)
        and isinstance(value, str)
        and len(value) <= LONGEST_VALUE
        and not set("\n\0") & set(value)
        and len("{}={}".format(key, value).encode("utf-8", "replace")) <= LONGEST_LINE_BYTES
    )
    if not fits:
        raise Failure("INVALID_ENV", "Некорректная переменная: " + key[:64])
