# Starts a release in its container and waits until it does its work.

import os
import re
import socket
import time
from contextlib import contextmanager
from http.client import HTTPConnection, HTTPException

from .apps import container_name
from .commands import ok, run
from .containers import LOG_OPTIONS, NETWORK, containers, inner_address, inspect, logs_tail, remove_container
from .django import NOT_UPDATED
from .output import Failure, reader_left, say
from .proxy import apply_routes, default_host
from .state import APPS, app_path, config, find_app, save_app
from .variables import container_variables, drop_unpublished, note_before, set_here, take_variables_back
from .written import MOST_LINES, UNFINISHED, clear_away, give_back, put_away, written_archive

DEFAULT_PORT = 3000
LISTENING = "0A"
ESTABLISHED = "01"
SOCKET_RE = re.compile(r"([0-9A-F]{8}|[0-9A-F]{32}):(?!0000)([0-9A-F]{4})")

POLL = 2
# A worker opens no port, so all that speaks for it is that it goes on running.
WORKER_RUNS = 12
WORKER_WAIT = 15
WAIT = 90
# Until then the application may still open the port that it was given.
OTHER_PORT_AFTER = 10
AUTO_IS_WORKER_AFTER = 45
# Some pages take long, and a server of web sockets alone answers none.
SILENT = 20
# A program that asks who its visitor is may fail without it.
VISITOR = "X-Forwarded-For"
FIRST_QUESTION = "GET / HTTP/1.1\r\nHost: {}\r\n" + VISITOR + ": 127.0.0.1\r\nConnection: close\r\n\r\n"
# A page or a file comes at once. Other programs may leave a question without an answer, and the publication waits.
ANSWERS = 5
# So some answer until all their parts run.
NOT_YET = (502, 503)
WARM_UP = 30
# How long requests of the former release may take to end.
DRAIN = 10

# The last words of nodemon and of `node --watch` once their program has ended.
WATCHER_WAITS_RE = re.compile(r"(?:[Ww]aiting for (?:file )?changes before (?:re)?start|Failed running ').*\s*$")
# Telegram says so to each of two copies of a bot in turn. Often the developer has just tried his own.
RIVAL = "terminated by other getUpdates"
RIVAL_NOTICE = (
    "Этот бот работает и в другом месте, например на вашем компьютере: сообщения достаются то одному, то другому."
    " Остановите его там."
)
NOT_UPDATED_NOTICE = (
    NOT_UPDATED + ": новая версия может не найти в базе своих таблиц и полей. Причина в журнале приложения."
)

FRONT_PAGE_FAILS = "Главная страница отвечает посетителям ошибкой {}. Причину ищите в журнале приложения."


def data_folder(name):
    """The application's own data. Its program may not be root, and other users of this server get no further than the
    folder of all applications."""
    folder = app_path(name, "data")
    os.makedirs(folder, exist_ok=True)
    os.chmod(APPS, 0o700)
    # Programs that have made it their own may insist on its mode.
    if os.stat(folder).st_uid == 0:
        os.chmod(folder, 0o777)
    return folder


def start_container(record, release):
    name = record["name"]
    container = container_name(name, release)
    try:
        put_away(name, container)
    except BaseException:
        ok(["docker", "start", container])
        raise
    archive = written_archive(name, release)
    is_back = os.path.exists(archive)
    # It gets its name once it has its files: whatever comes between, nobody starts it without them.
    unfinished = container + UNFINISHED
    if is_back:
        remove_container(unfinished)
    command = ["docker", "create", "--name", unfinished] if is_back else ["docker", "run", "-d", "--name", container]
    command += ["--network", NETWORK, "--restart", "unless-stopped"]
    command += ["--label", "yelto.app=" + name, "--label", "yelto.release=" + release]
    variables, env = container_variables(name)
    command += [*variables, "-e", "PORT={}".format(record.get("port") or DEFAULT_PORT)]
    command += ["-e", "YELTO_SET_HERE=" + " ".join(set_here(name))]
    command += ["-e", "DATA_DIR=/data", "-v", data_folder(name) + ":/data", *LOG_OPTIONS]
    # Python's servers and Auth.js believe a proxy only when told to. Else their links begin with http://, which a page by
    # HTTPS may not load, and they refuse its forms and logins.
    command += ["-e", "FORWARDED_ALLOW_IPS=*", "-e", "AUTH_TRUST_HOST=true"]
    # Angular's server refuses every visitor until it is told so. Our proxy hands it only requests to its own addresses.
    command += ["-e", "NG_ALLOWED_HOSTS=*", "-e", "NG_TRUST_PROXY_HEADERS=x-forwarded-host,x-forwarded-proto"]
    # An image that is gone would be fetched from the public registry, where our name may belong to anybody.
    run(command + ["--pull=never", "yelto/{}:{}".format(name, release)], env=env)
    if is_back:
        try:
            give_back(unfinished, archive)
            run(["docker", "rename", unfinished, container])
        except BaseException:
            remove_container(unfinished)
            raise
        run(["docker", "start", container])
    return container


def parse_sockets(text):
    """State, local address and local port of each socket. A program of the application's own image prints the text,
    and a port that is none would make the proxy refuse everybody's routes."""
    for fields in map(str.split, text.splitlines()):
        local = len(fields) >= 4 and SOCKET_RE.fullmatch(fields[1])
        if local:
            yield fields[3], local.group(1), int(local.group(2), 16)


def sockets(container):
    command = ["docker", "exec", container, "cat", "/proc/net/tcp", "/proc/net/tcp6"]
    try:
        return list(parse_sockets(run(command, limit=20, check=False)))
    except Failure:
        return []


def is_loopback(address):
    """Docker's own name server in each container listens on 127.0.0.11, so that this also sorts it out."""
    if len(address) == 8 or address.startswith("0000000000000000FFFF0000"):
        return address.endswith("7F")
    return address == "00000000000000000000000001000000"


def listening(container):
    """The ports that others reach, and those that only the container itself does."""
    public, local = set(), set()
    for state, address, port in sockets(container):
        if state == LISTENING:
            (local if is_loopback(address) else public).add(port)
    return public, local


def answers(address, port, host):
    """gunicorn opens its port before it loads the application, which may still fail. Then the connection is cut off."""
    try:
        with socket.create_connection((address, port), timeout=2) as connection:
            connection.sendall(FIRST_QUESTION.format(host).encode())
            connection.settimeout(SILENT)
            try:
                return bool(connection.recv(1))
            except socket.timeout:
                return True
    except OSError:
        return False


@contextmanager
def answer_to_visitor(address, port, host, path):
    """What a program answers when our proxy hands it a visitor's request."""
    connection = HTTPConnection(address, port, timeout=ANSWERS)
    try:
        # Without the second the program might lead to HTTPS. By the last, GraphQL servers know a browser.
        headers = {"Host": host, VISITOR: "127.0.0.1", "X-Forwarded-Proto": "https", "Accept": "text/html,*/*"}
        connection.request("GET", path, headers=headers)
        yield connection.getresponse()
    finally:
        connection.close()


def runs(facts):
    return facts.get("State", {}).get("Status") == "running"


def crashed(container):
    message = "Приложение упало при запуске. Последние строки журнала ниже"
    return Failure("CRASHED", message, logs_tail(container))


def keeps_running(facts):
    """Docker starts a crashed container again, which at a glance looks as if it had always been running."""
    return facts.get("RestartCount", 0) <= 1


def front_page_error(record, address):
    """The status with which the front page turns visitors away, if it does. An API may have none, or ask for a login."""

    def refusal(host):
        with answer_to_visitor(address, record["port"], host, "/") as answer:
            return answer.status if answer.status >= 500 or answer.status in (400, 403) else None

    status = None
    try:
        # Programs may know only the domain of their own.
        for host in [default_host(record, config()), *record["domains"]]:
            status = refusal(host)
            if not status:
                return None
        # Many an API, and a bot that waits for its messenger's calls, gives 403 to everybody. A development server that
        # doesn't know its address lets its own computer in.
        return None if status == 403 and refusal("localhost") else status
    except (OSError, HTTPException):
        return None


def has_crashed(container, facts):
    """A watcher goes on running without the program, and would start it again only once its files change."""
    return not keeps_running(facts) or WATCHER_WAITS_RE.search(logs_tail(container))


def told_fault(record):
    """A site may open its port first, and give up when it doesn't reach its database or its messenger. Or it runs, and fails
    at each page."""
    if record["kind"] != "web":
        return ""
    facts = inspect(container_name(record["name"], record["release"]))
    if not (runs(facts) and keeps_running(facts)):
        return "После запуска приложение упало и запускается снова: сайт может не открываться. Причина в журнале приложения."
    address = inner_address(facts)
    status = front_page_error(record, address)
    deadline = time.monotonic() + WARM_UP
    while status in NOT_YET and time.monotonic() < deadline:
        time.sleep(POLL)
        status = front_page_error(record, address)
    if not status:
        return ""
    return FRONT_PAGE_FAILS.format(status) + (" Прежнюю версию вернёт откат." if record["previous"] else "")


def wait_ready(record, container, kind):
    """Answers the kind and port that the application turned out to have, and a notice for the user."""
    port = record.get("port") or DEFAULT_PORT
    host = default_host(record, config())
    began = time.monotonic()
    local_only = False

    while time.monotonic() - began < (WORKER_WAIT if kind == "worker" else WAIT):
        if reader_left():
            # The user has been told that it failed.
            raise BrokenPipeError("соединение закрыто")
        facts = inspect(container)
        if not runs(facts):
            time.sleep(POLL)
            facts = inspect(container)
            if not runs(facts):
                raise crashed(container)
        waited = time.monotonic() - began
        if kind == "worker":
            if waited > WORKER_RUNS:
                if has_crashed(container, facts):
                    raise crashed(container)
                return "worker", port, ""
            time.sleep(POLL)
            continue

        address = inner_address(facts)
        if address and answers(address, port, host):
            return "web", port, ""
        public, local = listening(container)
        if port in public and waited > OTHER_PORT_AFTER and not inspect(container).get("RestartCount"):
            # It goes on and hangs up by its own will, as nginx may for a host that it doesn't know.
            return "web", port, ""
        if len(public) == 1 and port not in public and waited > OTHER_PORT_AFTER:
            other = public.pop()
            say("Приложение слушает порт {} вместо {} - подключаю его".format(other, port))
            return "web", other, ""
        local_only = bool(local and not public)
        if kind == "auto" and waited > AUTO_IS_WORKER_AFTER and not local_only:
            if has_crashed(container, facts):
                raise crashed(container)
            notice = (
                "Приложение работает, но не открыло веб-порт: опубликовано как фоновый процесс (бот)."
                " Если это сайт, пусть он слушает 0.0.0.0:$PORT"
            )
            return "worker", port, notice
        time.sleep(POLL)

    if not keeps_running(facts):
        raise crashed(container)
    if local_only:
        message = (
            "Приложение слушает только 127.0.0.1, поэтому снаружи недоступно."
            " Пусть слушает 0.0.0.0 и порт из переменной PORT"
        )
        raise Failure("LOCALHOST_ONLY", message, logs_tail(container))
    message = (
        "Приложение не открыло порт {} за 90 секунд."
        " Пусть слушает 0.0.0.0 и порт из переменной PORT, или укажите port в yelto.json"
    )
    raise Failure("NO_PORT", message.format(port), logs_tail(container))


def start_ready(record, release, kind):
    """Starts the release and waits for it; the record gets the kind and port that it turned out to have."""
    found, port, notice = wait_ready(record, start_container(record, release), kind)
    if port != record["port"]:
        # Again, so that its variable PORT tells the truth.
        record["port"] = port
        found, port, notice = wait_ready(record, start_container(record, release), "web")
    record.update(kind=found, port=port)
    # The first page that misses a table already writes a hundred lines.
    log = logs_tail(container_name(record["name"], release), MOST_LINES)
    rival = RIVAL_NOTICE if found == "worker" and RIVAL in log else ""
    return " ".join(filter(None, [notice, rival, NOT_UPDATED_NOTICE if NOT_UPDATED in log else ""]))


def known_kind(record):
    return "worker" if record["kind"] == "worker" else "web"


def recreate(record, before=None):
    """A container keeps the variables with which it was made, so new ones need a new container. `before`: those that it
    has, which are the application's again when it has to stay."""
    if record["kind"] == "static":
        return
    port = record["port"]
    try:
        if record["stopped"]:
            # The next start of the application makes a new container.
            put_away(record["name"], container_name(record["name"], record["release"]))
            return
        start_ready(record, record["release"], known_kind(record))
    except BrokenPipeError:
        # Nobody waits for it any more, but this is the version that the user wants, and it runs.
        pass
    except Failure as failure:
        if before is not None and failure.code == "NOT_KEPT":
            note_before(record["name"], before)
            take_variables_back(record["name"])
        raise
    if record["port"] != port:
        save_app(record)
        apply_routes()


def wake(record):
    """A bot rests while its next release is tried."""
    if record and not record["stopped"]:
        ok(["docker", "start", container_name(record["name"], record["release"])])


def end_leftovers(name):
    """A deploy that was killed leaves a container that nobody lists, such as a second copy of a bot."""
    record = find_app(name)
    current = container_name(name, record["release"]) if record else ""
    left = [container for container in containers("label=yelto.app=" + name) if container != current]
    if not left:
        return
    if record:
        # The proxy may still lead to one of them.
        apply_routes()
    for container in left:
        clear_away(name, container)
    wake(record)


def clear_cut_off(name):
    """What a publication has left that was cut off. The next one only ends its program: it has sent other variables."""
    end_leftovers(name)
    drop_unpublished(name)


def drain(container, port):
    """Lets requests end that the proxy handed to the container before it knew of the new release."""
    deadline = time.monotonic() + DRAIN
    while time.monotonic() < deadline:
        if not any(state == ESTABLISHED and local == port for state, _, local in sockets(container)):
            return
        time.sleep(0.2)
