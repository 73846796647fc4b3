# Turns uploads into releases. Until a release is saved as the current one the former serves, whatever happens.

import os
import re
import secrets
import shlex
import shutil
import time

from .apps import container_name, hosted_app
from .backends import backends_beside, idle_backends
from .commands import ok, run_streamed
from .containers import container_state, remove_container, stop_container
from .exposed import closed_addresses, gives_own_folder, hidden_in, told_accounts
from .output import Failure, say
from .projects import BUILD_VARIABLES, PHP_ADVICE, detect, manifest, node_install, read_text, told_clock
from .proxy import apply_routes, await_certificate
from .sites import HANDLER, built_server, copy_site, has_own_charset, holds_keys, lost_parts
from .sites import run_build, served_release, site_folder, site_path, switch_static, unsent_parts
from .starting import clear_cut_off, drain, end_leftovers, known_kind, start_ready, told_fault, wake
from .state import app_lock, app_path, check_name, find_app, load_app, published_apps, save_app, write_file
from .upload import receive_project
from .variables import LINE_BREAK, from_environment, keep_variables, read_env, take_variables_back
from .written import build_fills_disk, clear_away, not_kept, set_aside, told_set_aside

KEEP_RELEASES = 3
MOST_NAMED = 5
GIB = 1024**3
RUNTIMES = {"static": "сайт без сервера", "node": "Node.js", "python": "Python", "docker": "Dockerfile"}

# What differs between the releases of one application, so that a rollback finds the former as it was.
SHAPE = ("kind", "runtime", "port", "spa", "ownCharset", "source", "closed")

# Its own default value is for builds elsewhere.
ARGUMENT_RE = re.compile(r"(?im)^[ \t]*ARG[ \t]+([a-z_][a-z0-9_]*)[ \t]*(?:=[^\n\\]*)?$")
# Docker prints the lines of a Dockerfile one by one, or those around the one that failed.
GIVEN_RE = re.compile(r"(?i)(\bARG[ \t]+\w+)=.*")
# Docker refuses a Dockerfile with a longer line.
LONGEST_ARGUMENT = 65_000
# The image with which a stage begins, and the stage's own name.
STAGE_RE = re.compile(r"(?im)^[ \t]*FROM[ \t]+(?:--\S+[ \t]+)*(\S+)(?:[ \t]+AS[ \t]+(\S+))?")
# Such an image runs no program of the project that could need keys, and shows all files that it is given.
SHOWS_FILES_RE = re.compile(r"(?:\S+/)?(?:nginx|httpd|caddy)\b")
# This one shows them too, but its pages are programs that may need keys.
PHP_APACHE_RE = re.compile(r"(?:\S+/)?php:\S*apache\b")
# What programs and their libraries say when another copy has their database or their bot. Not the names of files.
TAKEN_RE = re.compile(r"(?i)(?<![\w.-])(?:lock(?:ed)?|conflict)(?![\w-])")


def shape_of(record):
    # Earlier scripts noted none of these, and a rollback to their release must not keep those of the later one.
    return {"source": None, "closed": [], "ownCharset": False, **{key: record[key] for key in SHAPE if key in record}}


def image_name(name, release):
    return "yelto/{}:{}".format(name, release)


def new_release(name):
    moment = time.strftime("r%Y%m%d%H%M%S", time.gmtime())
    # The names sort in the order of the releases, also within one second.
    same = [release for release in known_releases(name) if release.startswith(moment)]
    number = int(same[-1][-4:], 16) + 1 if same else secrets.randbelow(0xF000)
    return "{}{:04x}".format(moment, number)


def known_releases(name):
    folder = app_path(name, "releases")
    return sorted(os.listdir(folder)) if os.path.isdir(folder) else []


def out_of_reach(record):
    """The releases to which no rollback leads any more. One that is just being published is newer than these."""
    known = known_releases(record["name"])
    return [release for release in known if release < record["release"] and release != record.get("previous")]


def delete_built(name, release):
    shutil.rmtree(site_path(name, release), ignore_errors=True)
    ok(["docker", "rmi", "-f", image_name(name, release)])


def make_room():
    """Also after a publication: the databases of all applications stop on a full disk."""
    if shutil.disk_usage("/").free < 2 * GIB:
        for record in published_apps():
            for release in out_of_reach(record):
                delete_built(record["name"], release)
        # Not `system prune`: it would also delete stopped containers that are none of ours.
        ok(["docker", "image", "prune", "-f"])
        ok(["docker", "builder", "prune", "-f"])


def ensure_space():
    if shutil.disk_usage("/").free < 2 * GIB:
        say("Мало места на диске - чищу неиспользуемые образы Docker")
        make_room()
    if shutil.disk_usage("/").free < GIB:
        raise Failure("NO_SPACE", "На сервере меньше 1 ГБ свободного места" + told_set_aside())


def start_alone(record, release, kind):
    """Two copies of one bot would take each other's messages, and the services of messengers refuse the second."""
    served = find_app(record["name"])
    runs_beside = served and served["kind"] != "static" and not served["stopped"]
    if served.get("kind") == "worker" and kind != "web":
        stop_container(container_name(served["name"], served["release"]), grace=5)
        runs_beside = False
    try:
        return start_ready(record, release, kind)
    except Failure as failure:
        if runs_beside and failure.code == "CRASHED" and TAKEN_RE.search(failure.log):
            failure.message += (
                ". Похоже, новой версии помешала прежняя, которая ещё работала: остановите приложение и повторите"
            )
        raise


def with_variables(dockerfile, variables):
    """Gives the arguments of a Dockerfile their values, but for those with line feeds (`from_environment`). Not by options
    of `docker build`: those everybody on the server could read, and in the environment of that program a variable might
    change what it does."""

    def filled(match):
        key = match.group(1)
        line = 'ARG {}="{}"'.format(key, re.sub(r'(["$\\])', r"\\\1", variables.get(key, "")))
        # What follows a carriage return would stand in the log as a line of its own.
        fits = not {"\r", LINE_BREAK} & set(line) and len(line.encode("utf-8")) < LONGEST_ARGUMENT
        return line if key in variables and fits else match.group()

    arguments = "".join("ARG {}\n".format(key) for key in sorted(variables))
    return ARGUMENT_RE.sub(filled, dockerfile.replace(BUILD_VARIABLES, arguments))


def build_image(name, release, source, plan):
    given = plan["dockerfile"] or read_text(source, "Dockerfile")
    # The developer's own value would make a version for development.
    variables = {key: value for key, value in read_env(name).items() if key != "NODE_ENV"}
    text = with_variables(given, variables)
    own = os.path.join(source, "Dockerfile")
    # Beside the project, or else the application would have the file with the values and might serve it.
    path = own if text == given and not plan["dockerfile"] else app_path(name, "Dockerfile")
    if path != own:
        write_file(path, text, 0o600)
    try:
        options, env = from_environment("--build-arg", name)
        command = ["docker", "build", *options, "-t", image_name(name, release), "-f", path, source]
        run_streamed(command, 1800, lambda line: GIVEN_RE.sub(r"\1", line), build_fills_disk, env)
    finally:
        if path != own:
            os.unlink(path)


def deny(path):
    """Adds to the rules that Apache reads in the file's own folder. A question mark stands there for any character."""
    folder, name = os.path.split(path)
    pattern = re.sub(r'["\\\[\x00-\x1f]', "?", name)
    with open(os.path.join(folder, ".htaccess"), "a", encoding="utf-8", errors="surrogateescape") as rules:
        rules.write('\n<Files "{}">\nRequire all denied\n</Files>\n'.format(pattern))


def images_in(dockerfile):
    """One for each stage. A stage may go on from an earlier one, by its name."""
    images = []
    stages = {}
    for image, stage in STAGE_RE.findall(dockerfile):
        images.append(stages.get(image.lower(), image))
        stages[stage.lower()] = images[-1]
    return images


def hide_from_visitors(source, secret):
    """Secret files that the image of a site would otherwise show. Answers what the developer has to know of it."""
    images = images_in(read_text(source, "Dockerfile"))
    # Of several images the last one gets what the others have built.
    if len(images) == 1 and SHOWS_FILES_RE.match(images[0]):
        hide, notice = os.unlink, NO_KEYS
    elif images and PHP_APACHE_RE.match(images[-1]):
        hide, notice = deny, KEYS_FOR_PHP
    else:
        return ""
    for path in secret:
        hide(path)
    return told_left([os.path.relpath(path, source) for path in secret], notice)


def expected_kind(name, plan, wishes):
    """A site may get the packages of a bot, or a version that takes longer to open its port. Taken for a background
    process it would lose its address, so that needs more proof than for a new application."""
    if wishes.get("type") == "worker" or find_app(name).get("kind", "worker") == "worker":
        return plan["kind"]
    return "auto" if plan["kind"] == "worker" else "web"


def start_release(record, release, plan, wishes):
    """Builds and starts an application that is more than files."""
    name = record["name"]
    source = app_path(name, "releases", release, "src")
    say("Собираю приложение (первый раз дольше: скачиваются базовые образы)...")
    build_image(name, release, source, plan)
    say("Запускаю...")
    record["port"] = plan["port"]
    try:
        return start_alone(record, release, expected_kind(name, plan, wishes))
    except Failure as failure:
        if failure.code == "NO_PORT" and plan["kind"] == "auto":
            failure.message += '. Если это больше не сайт, а фоновый процесс, укажите в yelto.json {"type": "worker"}'
        raise


def go_live(record):
    """Until the proxy has its new routes, the container of the former release goes on serving. Answers the files that its
    program had written beside itself."""
    name = record["name"]
    served = find_app(name)
    if record["kind"] == "static":
        switch_static(name, record["release"])
    save_app(record)
    # From here on they are those of the version that runs, whatever fails below.
    keep_variables(name)
    apply_routes()
    if served and served["kind"] != "static":
        former = container_name(name, served["release"])
        if served["kind"] == "web":
            drain(former, served["port"])
        return clear_away(name, former)
    return set()


LEFT_BEHIND = (
    "Прежняя версия хранила файлы не в папке из переменной DATA_DIR, и новая начала без них: {}."
    " Если откатить публикацию, они вернутся: скопируйте их в эту папку и только потом публикуйте снова."
)
ROLLED_BACK = (
    "Отменённая версия хранила файлы не в папке из переменной DATA_DIR, и они остались у неё: {}."
    " Если откатить ещё раз, они вернутся."
)

OUT_OF_REACH = (
    "Файлы, которые записала более ранняя версия, откат уже не вернёт. Они остаются на сервере, пока вы их не удалите: {}."
)

NO_PHP = "Файлы PHP не опубликованы: {}. Формы, которые их вызывают, ничего не отправят. " + PHP_ADVICE + "."

NO_KEYS = (
    "Посетителям не показаны файлы, в которых обычно лежат пароли и ключи: {}. Если такой файл нужен странице, назовите"
    " его иначе."
)

KEYS_FOR_PHP = "Посетителям не показаны файлы, в которых обычно лежат пароли и ключи: {}. Страницы на PHP могут их читать."

NOT_SHOWN = (
    "Не опубликованы программы и базы данных, которые не загружает ни одна страница: {}. На этом сайте они не работают."
    " Серверную часть опубликуйте отдельно, из её папки. Если такой файл всё же нужен странице, укажите в ней его полное имя."
)

OWN_FOLDER = (
    "Сайт отдаёт посетителям всю папку проекта. Базы данных, ключи и код в ней закрыты: {}. Остальные файлы открыты"
    " всем: перенесите страницы в отдельную папку и отдавайте только её."
)

NOT_RUN = (
    "Опубликованы только страницы, а серверная часть не работает: {}. Формы и запросы, которым она нужна, не сработают."
    " Если она запускается вместе с сайтом, укажите её команду в yelto.json в поле start. Отдельную программу опубликуйте"
    " из её папки."
)

LOST_PARTS = (
    "Страница может открыться пустой: на сайте нет файлов, которые она называет: {}. Обычно это значит, что он собран для"
    " другого адреса: уберите base из настроек Vite или homepage из package.json и опубликуйте снова."
)

UNSENT_PARTS = (
    "На сайте нет файлов, которые называет страница: {}. Папка node_modules и то, что игнорирует git, не публикуются:"
    " скопируйте эти файлы в другую папку проекта или подключите их с CDN, и опубликуйте снова."
)


def told_left(paths, text):
    if not paths:
        return ""
    named = ", ".join(sorted(paths)[:MOST_NAMED]) + (" и др." if len(paths) > MOST_NAMED else "")
    return text.format(named)


class Attempt:
    """Takes a release back that doesn't become the current one."""

    def __init__(self, name, release):
        self.name = name
        self.release = release

    def __enter__(self):
        self.served = served_release(self.name)

    def __exit__(self, failure, *details):
        current = find_app(self.name)
        if not failure or current.get("release") == self.release:
            return
        remove_container(container_name(self.name, self.release))
        wake(current)
        if served_release(self.name) != self.served:
            switch_static(self.name, self.served)


def delete_release(name, release):
    shutil.rmtree(app_path(name, "releases", release), ignore_errors=True)
    delete_built(name, release)


def prune_releases(record):
    """Answers where the written files are now that no rollback brings back any more."""
    name = record["name"]
    kept = {set_aside(name, release) for release in out_of_reach(record)} - {None}
    releases = known_releases(name)
    for release in releases[:-KEEP_RELEASES]:
        if release not in (record["release"], record["previous"]):
            delete_release(name, release)
    for release in releases[-KEEP_RELEASES:]:
        # A rollback needs only the image or the site.
        if release != record["release"]:
            shutil.rmtree(app_path(name, "releases", release, "src"), ignore_errors=True)
    # Without BuildKit the steps of a build that another user has just begun are such images too.
    ok(["docker", "image", "prune", "-f", "--filter", "until=1h"])
    make_room()
    return kept


def built_plan(name, source, wishes):
    """What becomes of a project. Whether it is a site may show only after its build."""
    plan = detect(source, wishes)
    say("Проект: " + RUNTIMES[plan["runtime"]])
    if not plan.get("build"):
        return plan
    run_build(name, source, plan)
    server = built_server(source, plan)
    if not server:
        return plan
    say("Сборка сделала программу {}: собираю приложение с ней".format(server))
    # The application's image gets packages of its own.
    for packages in ("node_modules", ".pnpm-store"):
        shutil.rmtree(os.path.join(source, packages), ignore_errors=True)
    wishes = {**wishes, "start": "node " + shlex.quote(server)}
    if server == HANDLER:
        wishes["install"] = (wishes.get("install") or node_install(source)) + " && npm install -g srvx"
        wishes["start"] = "srvx --prod -s ../client " + server
    return detect(source, wishes)


def publish(record, release, folder):
    name = record["name"]
    source = app_path(name, "releases", release, "src")
    say("Принимаю проект...")
    secret = receive_project(source)
    wishes = manifest(source)
    plan = built_plan(name, source, wishes)
    former = {"previous": record.get("release"), "previousShape": shape_of(record)}
    notice = ""
    if plan["runtime"] == "static":
        site = site_path(name, release)
        pages = site_folder(source, plan)
        is_made = plan["build"] and pages != os.path.realpath(source)
        hidden = [] if is_made else backends_beside(pages)
        idle = idle_backends(source) if is_made and not wishes.get("type") else []
        secret_names = {os.path.basename(path) for path in secret}

        def is_secret(file):
            # A build names its pages' data as it likes.
            return file in secret_names or (not is_made and holds_keys(file))

        left = copy_site(pages, site, is_secret, {os.path.join(pages, path) for path in hidden})
        keys = [path for path in left if is_secret(os.path.basename(path))]
        php = set(left).difference(keys)
        unsent = [] if is_made else unsent_parts(site)
        lacks = (
            *((php, NO_PHP), (keys, NO_KEYS), (hidden, NOT_SHOWN), (idle, NOT_RUN)),
            *((lost_parts(site), LOST_PARTS), (unsent, UNSENT_PARTS)),
        )
        notice = " ".join(filter(None, (told_left(paths, text) for paths, text in lacks)))
        record.update(kind="static", spa=plan["spa"], ownCharset=has_own_charset(site), port=None)
    else:
        keys = hide_from_visitors(source, secret) if plan["runtime"] == "docker" else ""
        started = start_release(record, release, plan, wishes)
        is_open = record["kind"] == "web" and gives_own_folder(record, release, source)
        hidden = hidden_in(source, secret) if is_open else []
        record["closed"] = closed_addresses(source, hidden) if is_open else []
        # `keys` names the secret files already.
        others = [path for path in hidden if not keys or os.path.join(source, path) not in secret]
        accounts = "" if former["previous"] else told_accounts(app_path(name, "data"))
        clock = told_clock(source, read_env(name)) if record["kind"] == "worker" else ""
        shown = told_left(others, OWN_FOLDER)
        notice = " ".join(filter(None, [started, plan.get("notice"), clock, keys, shown, accounts]))
    record.update(former, runtime=plan["runtime"], release=release, stopped=False, source=folder)
    left = go_live(record)
    return " ".join(filter(None, [notice, told_left(left, LEFT_BEHIND)]))


def discard(name, release):
    """Also what killed attempts have left, when there is no release yet that a later deploy could sort them out by."""
    current = find_app(name).get("release")
    for left in [release] if current else known_releases(name):
        # On a full disk the site may not have been switched back.
        if left not in (current, served_release(name)):
            delete_release(name, left)
    if not current:
        shutil.rmtree(app_path(name, "releases"), ignore_errors=True)


def cmd_deploy(args):
    name = args.name
    check_name(name)
    # The umask of a hardened server would hide the project's folders from an application that doesn't run as root.
    os.umask(0o022)
    with app_lock(name):
        release = new_release(name)
        try:
            ensure_space()
            end_leftovers(name)
            record = find_app(name) or {"name": name, "domains": [], "createdAt": int(time.time())}
            with Attempt(name, release):
                notice = publish(record, release, args.source)
        except BaseException:
            discard(name, release)
            # First: on a full disk the variables couldn't be written.
            make_room()
            take_variables_back(name)
            raise
        kept = prune_releases(record)
    late = await_certificate(record)
    notice = " ".join(filter(None, [told_fault(record), notice, told_left(kept, OUT_OF_REACH), late]))
    result = dict(hosted_app(record), notice=notice)
    say("Готово: " + (result["url"] or "фоновый процесс запущен"))
    return result


def cmd_rollback(args):
    name = args.name
    check_name(name)
    with app_lock(name):
        record = load_app(name)
        clear_cut_off(name)
        release = record.get("previous")
        if not release:
            raise Failure("NO_PREVIOUS", "Предыдущего выпуска нет")
        if container_state(container_name(name, release)):
            # What its program has written is only there, and a failed start would remove it.
            raise not_kept()
        former = {"previous": record["release"], "previousShape": shape_of(record)}
        record.update(record.get("previousShape", {}))
        with Attempt(name, release):
            if record["kind"] == "static":
                if not os.path.isdir(site_path(name, release)):
                    raise Failure("NO_PREVIOUS", "Файлы предыдущего выпуска уже удалены")
            else:
                if not ok(["docker", "image", "inspect", image_name(name, release)]):
                    raise Failure("NO_PREVIOUS", "Образ предыдущего выпуска уже удалён")
                start_alone(record, release, known_kind(record))
            record.update(former, release=release, stopped=False)
            left = go_live(record)
    return dict(hosted_app(record), notice=told_left(left, ROLLED_BACK))
