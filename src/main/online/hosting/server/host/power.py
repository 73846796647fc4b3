# Switches applications on and off, and removes them.

import os
import shutil

from .apps import container_name, hosted_app
from .commands import ok, run
from .containers import container_state, containers, inspect, remove_container, stop_container
from .output import Failure
from .proxy import apply_routes
from .sites import SITES
from .starting import clear_cut_off, recreate, runs
from .state import app_lock, app_path, check_name, load_app, save_app
from .written import clear_away


def start_again(record, action):
    container = container_name(record["name"], record["release"])
    facts = inspect(container)
    if not facts:
        try:
            recreate(record)
        except BaseException:
            # The container would be started again and again while the application counts as stopped.
            clear_away(record["name"], container)
            raise
    elif action == "restart" or not runs(facts):
        run(["docker", "restart", "-t", "20", container], limit=90)


def still_runs():
    return Failure("STILL_RUNS", "Docker не смог завершить приложение. Повторите через минуту")


def cmd_power(args):
    check_name(args.name)
    with app_lock(args.name):
        record = load_app(args.name)
        clear_cut_off(args.name)
        record["stopped"] = args.command == "stop"
        if record["kind"] != "static":
            if record["stopped"]:
                container = container_name(args.name, record["release"])
                stop_container(container)
                if container_state(container) in ("running", "restarting"):
                    raise still_runs()
            else:
                start_again(record, args.command)
        save_app(record)
        apply_routes()
        return hosted_app(record)


def remove_files(name):
    """The record goes last but one, so that a removal that was cut off can be repeated, and then the lock."""
    folder = app_path(name)
    kept = [".lock", "app.json"]
    for entry in os.scandir(folder):
        if entry.is_dir(follow_symlinks=False):
            shutil.rmtree(entry.path)
        elif entry.name not in kept:
            os.unlink(entry.path)
    for file in reversed(kept):
        os.unlink(os.path.join(folder, file))
    try:
        os.rmdir(folder)
    except OSError:
        # Somebody who waited for the lock has begun anew.
        pass


def containers_of(name):
    return {**containers("label=yelto.app=" + name), **containers("label=yelto.addon=" + name)}


def cmd_remove(args):
    name = args.name
    check_name(name)
    with app_lock(name):
        load_app(name)
        for container in containers_of(name):
            remove_container(container)
        # Of these only files are left. Any other may run on or start with the server, and no list would show it.
        if set(containers_of(name).values()) - {"removing", "dead"}:
            raise still_runs()
        images = run(["docker", "images", "yelto/" + name, "--format", "{{.Repository}}:{{.Tag}}"], check=False)
        for image in images.split():
            ok(["docker", "rmi", "-f", image])
        shutil.rmtree(os.path.join(SITES, name), ignore_errors=True)
        remove_files(name)
    apply_routes()
    return {"removed": name}
