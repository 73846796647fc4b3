# Changes the variables that an application runs with.

import json
import sys

from .addons import owned_variables
from .output import Failure, say
from .starting import recreate
from .state import app_lock, check_name, find_app
from .variables import check_variable, read_env, write_env


def read_change():
    try:
        change = json.loads(sys.stdin.buffer.read().decode("utf-8") or "{}")
        wanted, unwanted = change.get("set", {}), change.get("unset", [])
        if isinstance(wanted, dict) and isinstance(unwanted, list):
            return wanted, list(map(str, unwanted))
    except (ValueError, AttributeError):
        pass
    raise Failure("INVALID_ENV", "Изменения переменных должны быть JSON")


def change_env(name, variables, wanted, unwanted):
    """Answers the names that stayed as they were. The project's own file usually names the developer's database,
    and without this each deploy would cut the application off from the one beside it."""
    owned = owned_variables(name)
    kept = {key for key in unwanted if key in owned}
    for key, value in wanted.items():
        check_variable(key, value)
        if key not in owned:
            variables[key] = value
        elif value != owned[key]:
            kept.add(key)
    for key in unwanted:
        if key not in owned:
            variables.pop(key, None)
    if kept:
        text = "Переменные подключённой базы оставлены как есть (их задаёт hosting_db): "
        say(text + ", ".join(sorted(kept)))
    write_env(name, variables)
    return sorted(kept)


def cmd_env(args):
    name = args.name
    check_name(name)
    change = read_change() if args.change else None
    with app_lock(name):
        # Variables may come before the first deploy, so that the first start already sees them.
        record = find_app(name)
        variables = read_env(name)
        kept = []
        if change:
            kept = change_env(name, variables, *change)
            if record.get("release") and not args.no_restart:
                recreate(record)
        return {"name": name, "keys": sorted(variables), "kept": kept}
