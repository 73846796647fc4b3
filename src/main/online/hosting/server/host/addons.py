# Databases beside an application: a container each, which only the application's network reaches.

import os
import secrets
import shutil
import time

from .commands import run, run_streamed
from .containers import LOG_OPTIONS, NETWORK, container_state, logs_tail, remove_container
from .output import Failure, say
from .starting import POLL, WAIT, clear_cut_off, recreate
from .state import app_lock, app_path, check_name, find_app, read_json, write_file, write_json
from .variables import keep_variables, read_env, variables_before, write_env

ADDONS = {
    "postgres": {"image": "postgres:17-alpine", "data": "/var/lib/postgresql/data", "title": "PostgreSQL"},
    "redis": {"image": "redis:7-alpine", "data": "/data", "title": "Redis"},
}


def addon_container(name, kind):
    return "yelto-{}-{}".format(name, kind)


def read_addons(name):
    return read_json(app_path(name, "addons.json"), {})


def write_addons(name, addons):
    os.makedirs(app_path(name), exist_ok=True)
    write_json(app_path(name, "addons.json"), addons, 0o600)


def addon_variables(name, kind, password):
    host = addon_container(name, kind)
    if kind == "redis":
        return {"REDIS_URL": "redis://:{}@{}:6379/0".format(password, host)}
    return {
        "DATABASE_URL": "postgresql://app:{}@{}:5432/app".format(password, host),
        "PGHOST": host,
        "PGPORT": "5432",
        "PGUSER": "app",
        "PGPASSWORD": password,
        "PGDATABASE": "app",
    }


def owned_variables(name):
    """The variables that the application's databases give it."""
    owned = {}
    for kind, entry in read_addons(name).items():
        owned.update(addon_variables(name, kind, entry["password"]))
    return owned


def login_variables(name, kind, password):
    """With them the database's own clients ask for no password."""
    if kind == "redis":
        return {"REDISCLI_AUTH": password}
    variables = addon_variables(name, kind, password)
    return {key: variables[key] for key in ("PGUSER", "PGPASSWORD", "PGDATABASE")}


def docker_exec(container, variables, *options):
    """The command and environment for `docker exec`: only names stand on the command line, where anybody reads them."""
    names = [part for key in variables for part in ("-e", key)]
    return ["docker", "exec", *options, *names, container], dict(os.environ, **variables)


def addon_ready(name, kind, password):
    # By TCP: the server of the first initialisation listens only on its local socket.
    test = ["pg_isready", "-h", "127.0.0.1", "-U", "app", "-d", "app"] if kind == "postgres" else ["redis-cli", "ping"]
    command, env = docker_exec(addon_container(name, kind), login_variables(name, kind, password))
    try:
        answer = run(command + test, limit=20, env=env)
    except Failure:
        return False
    return kind == "postgres" or "PONG" in answer


def addon_answers(name, kind, password):
    """Whether it is ready, if only after a while: it may be busy, or still read its data."""
    deadline = time.monotonic() + WAIT
    while not addon_ready(name, kind, password):
        if container_state(addon_container(name, kind)) != "running" or time.monotonic() > deadline:
            return False
        time.sleep(POLL)
    return True


def postgres_env(name):
    return app_path(name, "addons", "postgres.env")


def kept_password(name, kind):
    """Postgres keeps its password with its data, which may have outlived the former add-on."""
    if kind != "postgres" or not os.path.exists(postgres_env(name)):
        return None
    with open(postgres_env(name), encoding="utf-8") as file:
        return dict(line.rstrip("\n").split("=", 1) for line in file).get("POSTGRES_PASSWORD")


def start_addon(name, kind, password):
    addon = ADDONS[kind]
    container = addon_container(name, kind)
    data = app_path(name, "addons", kind)
    os.makedirs(data, exist_ok=True)
    remove_container(container)
    command = ["docker", "run", "-d", "--name", container, "--network", NETWORK, "--restart", "unless-stopped"]
    command += ["--label", "yelto.addon=" + name, "--label", "yelto.addon.kind=" + kind, *LOG_OPTIONS]
    command += ["-v", data + ":" + addon["data"]]
    if kind == "postgres":
        login = "POSTGRES_USER=app\nPOSTGRES_DB=app\nPOSTGRES_PASSWORD={}\n".format(password)
        write_file(postgres_env(name), login, 0o600)
        command += ["--env-file", postgres_env(name), addon["image"]]
    else:
        command += [addon["image"], "redis-server", "--appendonly", "yes", "--requirepass", password]
    run_streamed(command, limit=900)
    if not addon_answers(name, kind, password):
        raise Failure("ADDON_FAILED", addon["title"] + " не запустился", logs_tail(container))


def add_addon(name, kind, app):
    addons = read_addons(name)
    password = kept_password(name, kind) or secrets.token_hex(24)
    entry = addons.setdefault(kind, {"password": password, "createdAt": int(time.time())})
    write_addons(name, addons)
    title = ADDONS[kind]["title"]
    if addon_answers(name, kind, entry["password"]):
        say(title + " уже работает")
    else:
        say("Запускаю {}...".format(title))
        start_addon(name, kind, entry["password"])
    variables = read_env(name)
    given = addon_variables(name, kind, entry["password"])
    if any(variables.get(key) != value for key, value in given.items()):
        # Whoever has left ends the run here, and not between the two halves of the change.
        if app and not app["stopped"]:
            say("Перезапускаю приложение с переменными базы...")
        before = variables_before(name)
        write_env(name, dict(variables, **given))
        keep_variables(name)
        if app:
            recreate(app, before)


def remove_addon(name, kind, app, purge):
    addons = read_addons(name)
    if kind not in addons:
        raise Failure("NOT_FOUND", "У приложения нет базы " + kind)
    data = app_path(name, "addons", kind)
    if not purge:
        say("Данные базы остались на сервере: " + data)
    remove_container(addon_container(name, kind))
    given = addon_variables(name, kind, addons.pop(kind)["password"])
    # In place of a database that has never started the user may have set another one.
    write_env(name, {key: value for key, value in read_env(name).items() if given.get(key) != value})
    keep_variables(name)
    write_addons(name, addons)
    if purge:
        shutil.rmtree(data, ignore_errors=True)
        if kind == "postgres" and os.path.exists(postgres_env(name)):
            os.unlink(postgres_env(name))
    if app:
        recreate(app)


def hosted_addon(name, kind, entry):
    container = addon_container(name, kind)
    return {
        "kind": kind,
        "state": container_state(container) or "missing",
        "env": sorted(addon_variables(name, kind, entry["password"])),
        "host": container,
        "createdAt": entry["createdAt"],
    }


def cmd_db(args):
    name = args.name
    check_name(name)
    if args.action != "list" and args.kind not in ADDONS:
        raise Failure("INVALID_ADDON", "База: postgres или redis")
    if args.action != "list":
        with app_lock(name):
            app = find_app(name)
            if app:
                clear_cut_off(name)
            if args.action == "add":
                add_addon(name, args.kind, app)
            else:
                remove_addon(name, args.kind, app, args.purge)
    addons = sorted(read_addons(name).items())
    return {"name": name, "addons": [hosted_addon(name, kind, entry) for kind, entry in addons]}
