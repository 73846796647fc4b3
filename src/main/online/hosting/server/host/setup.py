# Prepares a server. Each step does only what is missing, so it may run any number of times.

import os
import re
import shutil
import subprocess
import time

from .commands import ok, run
from .output import VERSION, Failure, say
from .proxy import CADDY_LOCK, DOMAIN_RE, ensure_caddy, tidy_domain
from .reports import cmd_info, docker_works, memory
from .state import APPS, CONFIG, ROOT, SETUP_LOCK, Lock, read_json, write_json

DAEMON_CONFIG = "/etc/docker/daemon.json"
SWAP_FILE = "/swapfile"
GIB_IN_KB = 1024**2
# A fresh server holds the package manager's lock for its own updates, often for minutes.
WAIT_FOR_LOCK = ["-o", "DPkg::Lock::Timeout=300"]
# What apt asks for, in every language, when a restart of the server has cut off an installation: it refuses all others.
FINISH = "dpkg --configure -a"


def system_family():
    fields = {}
    with open("/etc/os-release", encoding="utf-8") as file:
        for line in file:
            key, _, value = line.strip().partition("=")
            fields[key] = value.strip("\"'")
    return fields.get("ID", "") + " " + fields.get("ID_LIKE", "")


def unasked(*command):
    """Runs a program of the package manager, which would otherwise wait for answers."""
    return subprocess.run(
        command,
        stdin=subprocess.DEVNULL,
        stdout=subprocess.PIPE,
        stderr=subprocess.PIPE,
        encoding="utf-8",
        errors="replace",
        env=dict(os.environ, DEBIAN_FRONTEND="noninteractive"),
    )


def apt(*command):
    return unasked("apt-get", *WAIT_FOR_LOCK, *command)


def ensure_docker():
    if docker_works():
        return
    # Docker may be installed and just not run.
    if shutil.which("docker") and ok(["systemctl", "enable", "--now", "docker"]) and docker_works():
        return
    if not re.search("debian|ubuntu", system_family()):
        raise Failure("UNSUPPORTED_OS", "Нужен Ubuntu или Debian: на этом сервере не получится поставить Docker")
    say("Ставлю Docker...")
    for attempt in range(3):
        if attempt:
            time.sleep(20)
        update = apt("update", "-q")
        # The distribution's Docker would push another one out, and all containers with it.
        install = apt("install", "-y", "-q", "--no-remove", "docker.io")
        if install.returncode == 0:
            break
        if FINISH in install.stderr:
            unasked("dpkg", "--force-confold", "--configure", "-a")
    else:
        log = update.stderr + install.stdout + install.stderr
        raise Failure("DOCKER_INSTALL_FAILED", "Не удалось поставить Docker", log[-4000:])
    apt("install", "-y", "-q", "--no-remove", "docker-buildx")
    run(["systemctl", "enable", "--now", "docker"])


def ensure_daemon_config(mirror):
    """Containers may run here that are none of ours. A restart ends them, and Docker starts not all of them again, so
    then it only learns of the mirror, for which a reload is enough."""
    try:
        settings = read_json(DAEMON_CONFIG, {})
    except ValueError:
        # Docker takes an empty file for none.
        return
    idle = not run(["docker", "ps", "-q"])
    wanted = {}
    # Docker doesn't start when its logs go elsewhere and get options of files.
    if idle and settings.get("log-driver", "json-file") == "json-file":
        wanted = {"log-driver": "json-file", "log-opts": {"max-size": "10m", "max-file": "3"}}
    if mirror:
        wanted["registry-mirrors"] = [mirror]
    missing = {key: value for key, value in wanted.items() if key not in settings}
    if not missing:
        return
    os.makedirs(os.path.dirname(DAEMON_CONFIG), exist_ok=True)
    mode = os.stat(DAEMON_CONFIG).st_mode & 0o777 if os.path.exists(DAEMON_CONFIG) else 0o644
    write_json(DAEMON_CONFIG, dict(settings, **missing), mode)
    try:
        run(["systemctl", "restart" if idle else "reload", "docker"])
        names = ["зеркало образов" if key == "registry-mirrors" else "журналы Docker" for key in missing]
        say("Настроил " + " и ".join(dict.fromkeys(names)))
    except Failure:
        # Docker refuses to start with a setting that its service file has as well.
        write_json(DAEMON_CONFIG, settings, mode)
        ok(["systemctl", "reset-failed", "docker"])
        run(["systemctl", "restart", "docker"])
    for _ in range(30):
        if ok(["docker", "info"]):
            break
        time.sleep(1)


def ensure_swap():
    sizes = memory()
    if sizes.get("SwapTotal", 0) > 0 or sizes.get("MemTotal", 0) > 3 * GIB_IN_KB:
        return
    if shutil.disk_usage("/").free < 8 * 1024**3 or os.path.exists(SWAP_FILE):
        return
    say("Добавляю 2 ГБ подкачки: сборка проектов на маленьком сервере без неё падает")
    try:
        run(["fallocate", "-l", "2G", SWAP_FILE])
        os.chmod(SWAP_FILE, 0o600)
        run(["mkswap", SWAP_FILE])
        run(["swapon", SWAP_FILE])
    except (Failure, OSError):
        # Some rented machines are containers themselves and may not swap.
        if os.path.exists(SWAP_FILE):
            os.unlink(SWAP_FILE)
        return
    with open("/etc/fstab", "a", encoding="utf-8") as file:
        # The last line may have no end, and a server with a broken one doesn't start any more.
        file.write("\n" + SWAP_FILE + " none swap sw 0 0\n")


def cmd_setup(args):
    if os.geteuid() != 0:
        raise Failure("NOT_ROOT", "Подготовка сервера требует root")
    domain = tidy_domain(args.domain)
    if not DOMAIN_RE.fullmatch(domain):
        raise Failure("INVALID_DOMAIN", "Некорректный домен сервера: " + domain)
    if args.tls not in ("auto", "internal", "off"):
        raise Failure("INVALID_TLS", "tls: auto, internal или off")
    with Lock(SETUP_LOCK):
        os.chmod(ROOT, 0o755)
        # An application is root in its container, and what it makes in its data must be out of other users' reach here.
        os.makedirs(APPS, exist_ok=True)
        os.chmod(APPS, 0o700)
        former = read_json(CONFIG, {})
        settings = {
            "version": VERSION,
            "domain": domain,
            "tls": args.tls,
            "email": args.email or former.get("email", ""),
            "createdAt": former.get("createdAt") or int(time.time()),
        }
        write_json(CONFIG, settings)
        ensure_docker()
        ensure_daemon_config(args.mirror)
        ensure_swap()
        with Lock(CADDY_LOCK):
            ensure_caddy()
    say("Сервер готов к публикации приложений")
    return cmd_info(args)
