# What a server and its applications are doing. Changes nothing.

import shutil

from .apps import container_name, list_apps
from .commands import ok
from .containers import container_state, logs_tail
from .output import VERSION
from .proxy import CADDY_NAME
from .state import CONFIG, check_name, load_app, read_json
from .written import MOST_LINES, former_log, last_lines


def memory():
    """In kilobytes."""
    sizes = {}
    try:
        with open("/proc/meminfo", encoding="utf-8") as file:
            for line in file:
                key, _, size = line.partition(":")
                sizes[key] = int(size.split()[0])
    except OSError:
        pass
    return sizes


def docker_works():
    return bool(shutil.which("docker")) and ok(["docker", "info"])


def cmd_info(args):
    settings = read_json(CONFIG, {})
    disk = shutil.disk_usage("/")
    docker = docker_works()
    caddy = container_state(CADDY_NAME) if docker else ""
    sizes = memory()
    return {
        "version": VERSION,
        "ready": bool(settings) and docker and caddy == "running",
        "domain": settings.get("domain", ""),
        "tls": settings.get("tls", "auto"),
        "docker": docker,
        "caddy": caddy if caddy in ("running", "restarting", "paused") else "missing",
        "memoryMb": sizes.get("MemTotal", 0) // 1024,
        "memoryFreeMb": sizes.get("MemAvailable", 0) // 1024,
        "diskGb": round(disk.total / 1024**3, 1),
        "diskFreeGb": round(disk.free / 1024**3, 1),
        "apps": list_apps() if docker else [],
    }


def cmd_version(args):
    return {"version": VERSION}


def cmd_apps(args):
    return {"apps": list_apps()}


def cmd_logs(args):
    check_name(args.name)
    record = load_app(args.name)
    if record["kind"] == "static":
        return {"name": args.name, "logs": "У статического сайта нет журнала процесса"}
    lines = min(max(args.lines, 1), MOST_LINES)
    logs = logs_tail(container_name(args.name, record["release"]), lines)
    return {"name": args.name, "logs": last_lines(former_log(args.name) + logs, lines)}
