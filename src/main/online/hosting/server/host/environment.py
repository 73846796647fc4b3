# Changes the variables that an application runs with.

import json
import os
import sys

from .addons import owned_variables
from .output import Failure, say
from .starting import clear_cut_off, recreate
from .state import app_lock, app_path, check_name, find_app
from .variables import DELETED, PUBLISHED, check_variable, keep_variables, note_before, read_env
from .variables import variables_before, write_env


def read_change():
    try:
        change = json.loads(sys.stdin.buffer.read().decode("utf-8") or "{}")
        wanted, unwanted = change.get("set", {}), change.get("unset", [])
        if isinstance(wanted, dict) and isinstance(unwanted, list):
            return wanted, list(map(str, unwanted))
    except (ValueError, AttributeError):
        pass
    raise Failure("INVALID_ENV", "Изменения переменных должны быть JSON")


def tell_kept(reason, names, advice=""):
    if names:
        say("{}: {}{}".format(reason, ", ".join(sorted(names)), advice))


def change_env(name, variables, wanted, unwanted, published):
    """Answers the names that stayed as they were, and those that stay deleted. The project's own file usually names the
    developer's database, and without this each deploy would cut the application off from the one beside it. In the same way
    his test keys would take the place of live ones that were set here, which nobody could get back."""
    # A database that has never started has given it none.
    owned = {key: value for key, value in owned_variables(name).items() if variables.get(key) == value}
    former = read_env(name, PUBLISHED)
    # Applications of earlier scripts: what the project has too is taken for its own.
    is_first = not os.path.exists(app_path(name, PUBLISHED))
    of_database = {key for key in unwanted if key in owned}
    of_server = set()
    deleted = set()
    for key, value in wanted.items():
        check_variable(key, value)
        now = variables.get(key)
        if key in owned:
            if value != owned[key]:
                of_database.add(key)
        elif not published:
            variables[key] = value
            for mark in (key, DELETED + key):
                former.pop(mark, None)
        elif now is None and former.get(DELETED + key) == value:
            deleted.add(key)
        elif now is None or now == former.get(key) or (is_first and now == value):
            variables[key] = former[key] = value
        elif now != value:
            of_server.add(key)
    for key in unwanted:
        if key not in owned:
            value = former.pop(key, None)
            if variables.pop(key, None) == value and value is not None:
                former[DELETED + key] = value
    tell_kept("Переменные подключённой базы оставлены как есть (их задаёт hosting_db)", of_database)
    advice = ". Чтобы взять их из .env, удалите их у приложения и опубликуйте его снова"
    tell_kept("На сервере другие значения переменных, и они оставлены", of_server, advice)
    if published:
        # One that the project gives up as well, or gives another value, may come again.
        former = {key: former[key] for key in former if key[0] != DELETED or key[1:] in deleted}
    write_env(name, variables)
    if published or not is_first:
        write_env(name, former, PUBLISHED)
    if not published:
        keep_variables(name)
    return sorted(of_database | of_server), sorted(deleted)


def cmd_env(args):
    name = args.name
    check_name(name)
    if not args.change:
        # Without the lock, which a publication holds for as long as it builds.
        return {"name": name, "keys": sorted(read_env(name)), "kept": [], "restarted": False}
    change = read_change()
    with app_lock(name):
        # Variables may come before the first deploy, so that the first start already sees them.
        record = find_app(name)
        if record and not args.published:
            clear_cut_off(name)
        variables = read_env(name)
        before = variables_before(name)
        if args.published:
            # First: whatever cuts this off, the version that runs gets its own back.
            note_before(name, before)
        kept, deleted = change_env(name, variables, *change, args.published)
        restarts = bool(record.get("release")) and not args.no_restart
        if restarts:
            recreate(record, before)
        # A site is only built with its variables, and an application that is stopped gets them when it starts.
        restarted = restarts and record["kind"] != "static" and not record["stopped"]
        return {"name": name, "keys": sorted(variables), "kept": kept, "deleted": deleted, "restarted": restarted}
