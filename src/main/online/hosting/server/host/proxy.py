# One Caddy container takes all web traffic. Its whole configuration is written anew after every change.

import os
import re
import socket
import ssl
import time

from .apps import hosted_app
from .commands import ok, run, run_streamed
from .containers import LOG_OPTIONS, NETWORK, container_state, inner_address, inspect, remove_container
from .output import Failure, reader_left, say
from .state import ROOT, SITES, Lock, app_lock, check_name, config, load_app, published_apps, save_app, write_file

CADDY = ROOT + "/caddy"
CADDY_NAME = "yelto-caddy"
CADDY_IMAGE = "caddy:2.10-alpine"
CADDYFILE = CADDY + "/etc/Caddyfile"
# Other tools of the server put their own options and sites there.
CADDY_GLOBAL_D = CADDY + "/etc/global.d"
CADDY_SITES_D = CADDY + "/etc/sites.d"
CADDY_LOCK = ROOT + "/.caddy.lock"
RELOAD = ["docker", "exec", CADDY_NAME, "caddy", "reload"]
RELOAD += ["--config", "/etc/caddy/Caddyfile", "--adapter", "caddyfile"]

LABEL = r"[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?"
DOMAIN_RE = re.compile(r"(?=.{4,253}$)(?:" + LABEL + r"\.)+(?:[a-z]{2,63}|xn--[a-z0-9-]{2,59})")
MOST_DOMAINS = 20
# Every usual hosting runs these. Of a site without a server visitors would read them, with the passwords in them.
PHP_FILES = ("*.php", "*.php?", "*.phtml")
# What the developer tells his agents and sets up for them, often with passwords and keys. In other spellings it may be a page
# of the site.
INSTRUCTIONS = ("CLAUDE.md", "CLAUDE.local.md", "AGENTS.md", "AGENTS.override.md", "GEMINI.md")
AGENT_FILES = (*INSTRUCTIONS, "opencode.json", "opencode.jsonc")
# Games made with Unity leave it to the browser to unpack their files, which it only does when told how they are packed. Not
# so with such files elsewhere: Blazor's pages unpack theirs by themselves.
UNITY = r"/Build/[^/]+\.(?:js|json|wasm|data)\."
PACKED = {"gz": "gzip", "br": "br"}
# The authority first looks at the server from outside.
CERTIFICATE_WAIT = 60


def tidy_domain(text):
    return text.lower().strip(".")


def is_default_address(domain, server):
    return domain == server or domain.endswith("." + server)


def own_domain(text, server):
    domain = tidy_domain(text)
    if not DOMAIN_RE.fullmatch(domain) or is_default_address(domain, server):
        raise Failure("INVALID_DOMAIN", "Некорректный домен: " + domain)
    return domain


def default_host(record, settings):
    return record["name"] + "." + settings["domain"]


def site_block(record, addresses):
    lines = [", ".join(addresses) + " {", "\tencode zstd gzip"]
    if record.get("stopped"):
        lines += ['\trespond "Приложение остановлено" 503']
    elif record["kind"] == "static":
        lines += ["\troot * /srv/sites/{}/current".format(record["name"])]
        # Unasked, browsers keep a page for a tenth of its age: for days they would show the former site.
        lines += ["\theader Cache-Control no-cache"]
        if record.get("ownCharset"):
            # Caddy calls every text UTF-8, and browsers believe that more than what the page says.
            lines += ["\theader {", '\t\tContent-Type "^(.*); charset=utf-8$" "$1"', "\t\tdefer", "\t}"]
        for ending, encoding in PACKED.items():
            lines += ["\t@{0} path_regexp {1}{0}$".format(ending, UNITY)]
            lines += ["\theader @{} Content-Encoding {}".format(ending, encoding)]
        # By these files others test whose domain it is; a page in place of a missing one would be a wrong answer.
        lines += ["\thandle /.well-known/* {", "\t\tfile_server", "\t}", "\thandle {"]
        if record.get("spa", True):
            lines += ["\t\ttry_files {path} {path}.html {path}/ /index.html"]
        lines += ["\t\tfile_server {", "\t\t\thide .* " + " ".join(PHP_FILES + AGENT_FILES), "\t\t}", "\t}"]
    else:
        if record.get("closed"):
            lines += ["\t@closed {", "\t\tpath " + " ".join(record["closed"]), "\t\tnot path /.well-known/*", "\t}"]
            lines += ["\trespond @closed 404"]
        lines += ["\treverse_proxy yelto-{name}-{release}:{port}".format(**record)]
    return lines + ["}", ""]


def caddyfile(settings, records):
    def address(host):
        return "http://" + host if settings["tls"] == "off" else host

    server = settings["domain"]
    lines = ["{"]
    if settings.get("email"):
        lines += ["\temail " + settings["email"]]
    if settings["tls"] == "internal":
        lines += ["\tlocal_certs"]
    lines += ["\timport /etc/caddy/global.d/*.caddy", "}", ""]
    lines += [address(server) + " {", '\trespond "YeltoCode: сервер приложений работает" 200', "}", ""]
    # Caddy refuses a file that names a host twice, which would stop every application's changes.
    taken = set()
    for record in records:
        if record["kind"] == "worker":
            continue
        own = [host for host in record["domains"] if host not in taken and not is_default_address(host, server)]
        taken.update(own)
        lines += site_block(record, map(address, [default_host(record, settings)] + own))
    return "\n".join(lines + ["import /etc/caddy/sites.d/*.caddy", ""])


def write_caddyfile(changed=None):
    """`changed` is a record that is not saved yet."""
    records = [changed if changed and changed["name"] == record["name"] else record for record in published_apps()]
    text = caddyfile(config(), records)
    os.makedirs(os.path.dirname(CADDYFILE), exist_ok=True)
    if os.path.exists(CADDYFILE):
        copy_text(CADDYFILE, CADDYFILE + ".prev")
    write_file(CADDYFILE, text)


def copy_text(source, target):
    with open(source, encoding="utf-8", newline="\n") as file:
        write_file(target, file.read())


def reload_caddy():
    try:
        run(RELOAD, limit=60)
    except Failure as refusal:
        # A proxy that doesn't run reads the file when it starts.
        if not ok(["docker", "exec", CADDY_NAME, "true"]):
            return
        if os.path.exists(CADDYFILE + ".prev"):
            copy_text(CADDYFILE + ".prev", CADDYFILE)
            ok(RELOAD)
        raise Failure("PROXY_FAILED", "Caddy не принял новую настройку, вернул прежнюю", refusal.log) from None


def apply_routes():
    with Lock(CADDY_LOCK):
        write_caddyfile()
        reload_caddy()


def caddy_reaches_host():
    """Fragments may lead to services of the server itself."""
    return "host.docker.internal" in str(inspect(CADDY_NAME).get("HostConfig", {}).get("ExtraHosts"))


def ensure_caddy():
    for folder in (CADDY + "/data", CADDY + "/config", CADDY_GLOBAL_D, CADDY_SITES_D, SITES):
        os.makedirs(folder, exist_ok=True)
    if not ok(["docker", "network", "inspect", NETWORK]):
        run(["docker", "network", "create", NETWORK])
    write_caddyfile()
    state = container_state(CADDY_NAME)
    if state == "running" and caddy_reaches_host():
        return reload_caddy()
    if state:
        remove_container(CADDY_NAME)
    say("Запускаю Caddy (HTTPS для приложений)...")
    command = ["docker", "run", "-d", "--name", CADDY_NAME, "--restart", "unless-stopped", "--network", NETWORK]
    for port in ("80:80", "443:443", "443:443/udp"):
        command += ["-p", port]
    # Docker hands the proxy of its own configuration to every container, and Caddy would send our requests there.
    for variable in ("HTTP_PROXY", "HTTPS_PROXY", "http_proxy", "https_proxy"):
        command += ["-e", variable + "="]
    command += ["--add-host", "host.docker.internal:host-gateway", *LOG_OPTIONS]
    # Caddy opens its ports anew for each configuration, and visitors who wait at the former ones would be turned away.
    if os.path.exists("/proc/sys/net/ipv4/tcp_migrate_req"):
        command += ["--sysctl=net.ipv4.tcp_migrate_req=1"]
    # The folder, not the file: a file that is replaced would stay the old one inside the container.
    command += ["-v", CADDY + "/etc:/etc/caddy", "-v", CADDY + "/data:/data", "-v", CADDY + "/config:/config"]
    command += ["-v", SITES + ":/srv/sites:ro", CADDY_IMAGE]
    try:
        run_streamed(command, limit=900)
    except Failure as failure:
        if "address already in use" not in failure.log and "port is already allocated" not in failure.log:
            raise
        remove_container(CADDY_NAME)
        raise Failure(
            "PORTS_BUSY",
            "Порты 80 и 443 заняты другим веб-сервером (nginx или apache). Остановите его, чтобы приложения"
            " открывались по HTTPS",
            failure.log,
        ) from None


def has_certificate(host):
    """Without one the proxy breaks off the connection."""
    context = ssl.create_default_context()
    context.check_hostname = False
    context.verify_mode = ssl.CERT_NONE
    try:
        with socket.create_connection((inner_address(inspect(CADDY_NAME)), 443), timeout=5) as connection:
            context.wrap_socket(connection, server_hostname=host).close()
        return True
    except (OSError, Failure):
        return False


def is_worth_waiting(record, settings):
    """Behind closed ports no certificate ever comes: whoever has waited in vain is only told so from then on."""
    if record["previous"]:
        return False
    others = [known for known in published_apps() if known["name"] != record["name"] and known["kind"] != "worker"]
    return not others or any(has_certificate(default_host(known, settings)) for known in others)


def await_certificate(record):
    """Answers what the user should know when his new address doesn't open yet."""
    settings = config()
    host = default_host(record, settings)
    if settings["tls"] != "auto" or record["kind"] == "worker" or has_certificate(host):
        return ""
    if is_worth_waiting(record, settings):
        say("Жду сертификат HTTPS для нового адреса...")
        deadline = time.monotonic() + CERTIFICATE_WAIT
        while time.monotonic() < deadline:
            time.sleep(1)
            if reader_left() or has_certificate(host):
                return ""
    else:
        # Caddy tries ever more rarely, and the ports may be open by now.
        ok([*RELOAD, "--force"])
    return (
        "К концу публикации сертификат HTTPS ещё не выпущен, и без него адрес не откроется. Обычно это минута-другая;"
        " если дольше, откройте у провайдера сервера порты 80 и 443 и опубликуйте снова."
    )


def change_domain(record, action, domain):
    """Under the proxy's lock, so that two applications can't take one domain, and saved only once Caddy accepts it."""
    domains = [known for known in record["domains"] if known != domain]
    if action == "add":
        owner = next((other["name"] for other in published_apps() if domain in other["domains"]), record["name"])
        if owner != record["name"]:
            raise Failure("DOMAIN_TAKEN", "Домен уже привязан к приложению " + owner)
        if len(domains) >= MOST_DOMAINS:
            raise Failure("TOO_MANY_DOMAINS", "Не больше 20 доменов на приложение")
        domains.append(domain)
    record["domains"] = domains
    write_caddyfile(record)
    reload_caddy()
    save_app(record)


def cmd_domain(args):
    check_name(args.name)
    with app_lock(args.name):
        record = load_app(args.name)
        domain = own_domain(args.domain, config()["domain"])
        with Lock(CADDY_LOCK):
            change_domain(record, args.action, domain)
    return hosted_app(record)
