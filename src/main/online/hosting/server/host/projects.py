# Decides from the files of a project alone how it is built and run.

import codecs
import json
import os
import re
import shlex

from .django import COLLECT, MIGRATE, fit_settings, settings_module
from .output import Failure

MANIFEST_KEYS = ("type", "build", "start", "install", "port", "root", "spa", "name", "node", "python")
TYPES = ("static", "node", "python", "docker", "worker", "web")

BOT_NODE = {"telegraf", "grammy", "node-telegram-bot-api", "discord.js", "vk-io", "@slack/bolt"}
WEB_NODE = {
    "express",
    "fastify",
    "koa",
    "hono",
    "next",
    "nuxt",
    "@nestjs/core",
    "@sveltejs/kit",
    "astro",
    "@remix-run/serve",
    "http-server",
    "serve",
    "socket.io",
    "h3",
    "polka",
}
# These only answer requests. Other packages of WEB_NODE may make the pages of a site.
SERVER_NODE = {"express", "fastify", "koa", "hono", "@nestjs/core", "socket.io", "polka"}
BEFORE_COMMAND = r"\s*(?:(?:cross-env|npx)\s+|\w+=\S*\s+)*"
DEV_SERVER_RE = re.compile(
    BEFORE_COMMAND + r"(?:(?:vite|parcel|webpack-dev-server)(?:\s|$)"
    r"|(?:react-scripts|craco|react-app-rewired|docusaurus)(?:\s+--\S+)* start"
    r"|(?:vue-cli-service|webpack|ng) serve|(?:astro|vitepress|vuepress) dev|gatsby develop"
    r"|(?:@11ty/)?eleventy\s.*--serve|hugo\s(?:.*\s)?serve)"
)
# The first two contain BrowserSync: what one visitor types and presses, it repeats in the pages of all others.
PREVIEW_RE = re.compile(r"\b(?:browser-sync|lite-server|live-server)(?![\w.-])")
# For a site the first two mostly start BrowserSync too, and Expo answers all others with an empty page. With "&" a program
# of the project's own may run beside it.
TASKS_RE = re.compile(BEFORE_COMMAND + r"(?:gulp|grunt|expo start)(?:\s[^&]*)?$")
TOOL_SETTINGS_RE = re.compile(r"(?i)\.config\.|gulpfile|gruntfile")
QUOTED_RE = re.compile(r""""(?:\\.|[^"\\])*"|'[^']*'""")
OTHER_SCRIPT_RE = re.compile(r"\s*(?:npm|pnpm|yarn)(?:\s+run)?\s+([\w:-]+)\s*")
# Next.js refuses to serve pages that it has exported.
NEXT_SERVER_RE = re.compile(r"\bnext start\b")
NEXT_EXPORT_RE = re.compile(r"""(?m)^(?:(?!//|/\*).)*\boutput["']?\s*:\s*["'`]export["'`]""")
# It starts a crashed program again only when a file changes, and here none does.
WATCHER_RE = re.compile(
    r"\s*(nodemon|(?:node{0}\s+--watch|tsx\s+watch){0})\s+([\w./-]+\.[cm]?[jt]s)\s*".format(r"(?:\s+--env-file\S*=\S+)*")
)
BOT_PY = re.compile(
    r"^[ \t]*(?:aiogram|python-telegram-bot|pytelegrambotapi|telebot|pyrogram|telethon|discord\.py|vkbottle)(?!\w)",
    re.IGNORECASE | re.MULTILINE,
)
BOT_WORDS = ("aiogram", "telegram.ext", "telebot", "pyrogram", "telethon", "discord", "vkbottle")
# How a bot waits for messages, and with what a file begins that has a page too.
BOT_WAITS = re.compile(r"polling|(?:bot|client)\.run\(")
BOT_BEGINS = re.compile(r"polling|Thread\(|(?:asyncio|bot|client)\.run\(")
BEGINS_AT_ONCE = re.compile(r"(?m)^(?:while True|[\w.]*polling\(|[\w.]+\.run\()")
BOT_BEGINS_NODE = re.compile(r"polling|\b(?:launch|start|login|run)\(")

# Programs that work beside a site, for its queue or as its bot. The group is what whoever starts them names.
BESIDE_SITE_RE = re.compile(
    r"\b(celery)\s.*\bworker\b|\b(rq ?worker|queue:work|sidekiq)\b"
    r"|(?<![\w=-])(?:python3?|node|nodemon|tsx|ts-node|bun)\s(?:.*[\s/.])?(worker|queue|bot)(?:\.(?:py|[cm]?[jt]s))?(?!\S)"
)
SCRIPT_BESIDE_RE = re.compile(r"(?:start:)?(?:worker|queue|bot)(?::start)?")
COMPOSE = ("compose.yaml", "compose.yml", "docker-compose.yaml", "docker-compose.yml")
# In a Procfile or a Compose file, without a remark behind it.
COMMAND_RE = re.compile(r"(?m)^(?:[\w-]+|[ \t]+command):[ \t]*(\S.*?)[ \t]*(?:[ \t]#.*)?$")
CELERY_RE = re.compile(r"(?m)^\w+[ \t]*(?::[^=\n]+)?=[ \t]*(?:celery\.)?Celery\(")
# In the settings of a site that does the work of its queue itself.
EAGER = r"(?m)^CELERY_(?:TASK_)?ALWAYS_EAGER *= *True"
# These start several programs, by settings of their own.
STARTS_SEVERAL_RE = re.compile(r"supervisor|s6-|honcho|foreman|overmind|pm2|concurrently|npm-run-all|run-p\b")
# How a program's own code names another file of it, by the file's name without its ending. Not `from loader import bot`,
# "bot" or "bot.db".
NAMED = (
    r"""(?m)^[ \t]*(?:from[ \t]+[\w.]*|import[ \t]+[\w., \t]*)\b{0}\b"""
    r"""|["'`/]{0}\.(?:py|[cm]?[jt]sx?)["'`]|[\w@~.]/{0}["'`]"""
)
NOT_STARTED = "Из программ проекта запущена одна, а эти не работают: {}."
# From a Dockerfile nobody can tell whether another application does their work.
IN_DOCKER = " Если они не опубликованы отдельно, запускайте их той же командой (CMD в Dockerfile)."
# The container only ends with the last program, so one beside it has to be started again here.
BESIDE = "while sleep 5; do {}; done & "
HOW_TO_START = "Чтобы исправить это, впишите в файл yelto.json в корне проекта {} и опубликуйте снова."

# Where a program in Python names its packages.
PYTHON_NEEDS = ("requirements.txt", "pyproject.toml", "Pipfile")
STARTS_PYTHON = re.compile(
    r"\s*(?:exec\s+|\w+=\S*\s+)*(?:python|gunicorn|uvicorn|hypercorn|daphne|flask|fastapi|streamlit)"
)

# By itself it has a single thread: a slow page holds up all others, and is cut off after 30 seconds.
GUNICORN = "gunicorn --threads 100 -b 0.0.0.0:$PORT "
PAGE_SERVERS = {"fastapi": "uvicorn {} --host 0.0.0.0 --port $PORT", "flask": GUNICORN + "{}"}
FRAMEWORK_RE = re.compile(r"(?i)\b(?:fastapi|flask)\b")
# The module that they load in place of starting a program.
LOADED_RE = re.compile(r"\b(?:gunicorn|uvicorn) .*?\b([A-Za-z_][\w.]*):[A-Za-z_]")
# What a program does before it serves: it makes its tables and folders, and starts timers and threads.
PREPARES_RE = re.compile(
    r"(?m)^[ \t]+(?!.*(?:browser|logg))"
    r"((?:\w+\.)*(?:create_(?!app)|init|setup_|seed|makedirs|mkdir)\w*\(.*\)|\w.*\.start\(\))"
)
MAKES_TABLES_RE = re.compile(r"\bcreate_|\binit_?(?:db|data|tables)")
# What runs only when somebody calls it.
DEFINITION_RE = re.compile(r"(?m)^(?:async )?def .*(?:\n(?:[ \t)].*)?)*")
NOT_PREPARED = (
    "В {}.py не выполняются строки под «if __name__»: {}. Перенесите их выше, перед этим if, и опубликуйте снова."
)
# Nobody but the project knows what to give one that must be given something.
FACTORY_RE = re.compile(r"(?m)^def ((?:create|make)_app)\(\s*(?:\w[^,()=]*=[^,()]*(?:,\s*|(?=\))))*\)")

# Programs that serve visitors by themselves mostly ask for Flask's debugger, which shows everybody the code at each error.
PYTHON_FILE_RE = re.compile(r"""\bpython[\d.]*(?:["', ]+-\w+)*["', ]+(?:\./)?(\w[\w./-]*\.py)\b""")
# Either among what the program's start is given, whose values may have brackets, or for the whole application before that.
DEBUG_ON_RE = re.compile(
    r"(?m)^[^#\n]*(?<!asyncio)[.]run(?:_server)?(\()(?:[^()#]|#.*\n|\((?:[^()]|\([^()]*\))*\))*?\bdebug *= *True\b"
    r"""|^[ \t]*app[.](?:debug|config\[["']DEBUG["']\]) *= *True\b(?=[\s\S]*\bapp[.]run\()"""
)
DEBUG_OFF = r"{}s/((debug|DEBUG).{{0,2}} *= *)True/\1{}/"
# Some start their timers only in the process that the reloader begins, which otherwise comes with the debugger. Those that
# also ask for `app.debug` start them without it, and with it twice.
RELOADED_RE = re.compile(r"(?mi)^(?!.*debug).*WERKZEUG_RUN_MAIN")
IN_DEBUG = (
    "Сайт запускается в режиме отладки, и при ошибке посетители видят его код. Уберите debug=True из {} и опубликуйте снова."
)

# Our proxy names each visitor's address in X-Forwarded-For, and drops what he writes there himself. These take him for the
# proxy instead, so that limits on requests and logins hold for all visitors together. Each with the change that mends its
# copy in the image. It only sets what they begin with: Express's 'trust proxy' and ProxyFix of the project's own still count.
VISITORS_NAMED = {
    "node": {
        "express/lib/application.js": "s/'trust proxy', false/'trust proxy', 1/",
        # It also takes each site for one without HTTPS, and refuses all forms. The build that follows notes the change.
        "astro/dist/core/config/schemas/*.js": r"s/allowedDomains: \[\]/allowedDomains: [Object()]/",
    },
    "python": {
        # By its exact name: X_Forwarded_For, which a visitor may send too, would look the same later.
        "gunicorn/http/wsgi.py": r"s/(.REMOTE_ADDR.\] = )(client\[0\])$/"
        r"\1dict(req.headers).get('X-FORWARDED-FOR', \2).split(',')[-1].strip()/",
        "werkzeug/serving.py": r"s/(.REMOTE_ADDR.: )(self\.address_string\(\)),$/"
        r"\1self.headers.get('X-Forwarded-For', \2).split(',')[-1].strip(),/",
    },
}
# The same in an image of the project's own, where nothing is changed: what limits requests by address, how a project knows
# the proxy or tells visitors apart in its own way, and what lets it know.
LIMITS = (
    ("express-rate-limit", re.compile("trust proxy|keyGenerator"), "app.set('trust proxy', 1)"),
    ("flask_limiter.util", re.compile("(?i)ProxyFix|X-Forwarded-For"), "app.wsgi_app = ProxyFix(app.wsgi_app)"),
)
LIMITED_TOGETHER = (
    "Сайт принимает всех посетителей за одного, и ограничение запросов действует на всех вместе: добавьте {}"
    " и опубликуйте снова."
)

# Our proxy asks the application without HTTPS, and each of these lets Laravel know that its visitors don't.
KNOWS_HTTPS_RE = re.compile(r"trustProxies\(|forceScheme\(|forceHttps\(|\$proxies *= *\S")
NO_STYLES = (
    "Страницы Laravel могут открыться без стилей: добавьте trustProxies(at: '*') в bootstrap/app.php и опубликуйте снова."
)
# Without --force it asks, and nobody answers. Some images migrate by themselves.
MIGRATES_LARAVEL_RE = re.compile(r"\bmigrate\b.*--force|AUTORUN_")

# Its server refuses files of more than half a megabyte, which its developer's own takes, and sees our proxy in each visitor.
FOR_SVELTEKIT = " BODY_SIZE_LIMIT=100000000 ADDRESS_HEADER=X-Forwarded-For"

# Up to these versions they build with hashes that Node.js has refused since version 17, unless it is told otherwise. Later ones
# may start threads that refuse the option.
OLD_TOOLS = {"react-scripts": 4, "next": 11, "nuxt": 2, "@vue/cli-service": 4, "@angular/cli": 12, "gatsby": 3, "webpack": 4}
# Node.js 16 and older would refuse the option, and there it answers nothing.
ALLOW_OLD_HASHES = (
    'export NODE_OPTIONS="$NODE_OPTIONS $(node --openssl-legacy-provider -p process.execArgv[0] 2>/dev/null)"'
)

# Where the build gets the application's variables. No Dockerfile of a project has such a line by chance.
BUILD_VARIABLES = "# yelto-host: variables\n"

# Later versions of pnpm fail on install scripts that nobody has approved, and don't read its settings in package.json.
# A project may still name a version of its own. All scripts run, as up to version 9; when the project has approved some
# itself, pnpm refuses that, and the second try runs those. Where CI is set, it would refuse an outdated lock file.
INSTALL_PNPM = (
    "corepack enable && corepack install -g pnpm@10"
    " && (pnpm install --no-frozen-lockfile --config.dangerously-allow-all-builds=true"
    " || pnpm install --no-frozen-lockfile)"
)

# pip refuses a project that is no package, such as `uv init` makes. Then it gets what the project needs, which Poetry 1
# writes in its own way.
NEEDS = (
    "import tomllib; print(*tomllib.load(open(\"pyproject.toml\", \"rb\"))[\"project\"][\"dependencies\"], sep=\"\\n\")"
)
POETRY_NEEDS = (
    "from poetry.core.factory import Factory; needs = Factory().create_poetry().package.requires;"
    " print(*(each.to_pep_508() for each in needs if not each.is_optional()), sep=\"\\n\")"
)
INSTALL_PYPROJECT = (
    "pip install . || { { python -c '" + NEEDS + "' 2>/dev/null"
    " || { pip install poetry-core >&2 && python -c '" + POETRY_NEEDS + "'; }; } > /tmp/needed"
    " && pip install -r /tmp/needed; }"
)

# What the developer's computer has, or never needed as on Windows, and Python's image lacks: by the names of the packages
# that are compiled on the server, or load or call it.
PACKAGES_OF_DEBIAN = (
    (r"git\+|\bgit *= *[\"']", "git"),
    (r"(?:psycopg2|mysqlclient|uwsgi)(?![\w-])", "gcc libc6-dev pkg-config libpq-dev default-libmysqlclient-dev"),
    (r"(?:opencv[-_](?:contrib[-_])?python|ultralytics)(?![\w-])", "libgl1 libglib2.0-0"),
    (r"(?:pydub|ffmpeg[-_]python|openai[-_]whisper|yt[-_]dlp)(?![\w-])", "ffmpeg"),
    # With psycopg-binary it needs none of the system.
    (r"psycopg(?![\w-]|[\s\S]*binary)", "libpq5"),
    (r"weasyprint(?![\w-])", "libpango-1.0-0 libpangoft2-1.0-0 libharfbuzz-subset0"),
    (r"python[-_]magic(?![\w-])", "libmagic1"),
    (r"pytesseract(?![\w-])", "tesseract-ocr tesseract-ocr-rus"),
    (r"pdf2image(?![\w-])", "poppler-utils"),
)

# A script of the shell may migrate without saying so.
MIGRATES_RE = re.compile(r"migrat|\bdb[ :]|deploy|\.sh\b")
NOT_MIGRATED = "При запуске миграции {} не выполняются: новая версия может не найти в базе своих таблиц и полей."
HOW_TO_MIGRATE = " Выполните их сейчас, а чтобы дальше это делалось само, начните команду запуска ({}) с «{} &&»."
MIGRATOR_RE = re.compile(r"""\bdrizzle-orm/[\w/-]*migrator["']""")
GENERATES_RE = re.compile(r"\bprisma\b[^&;|]*\bgenerate\b")
# In a command, or in a program that calls Alembic itself.
UPGRADES_RE = re.compile(r"(?s)\bupgrade\b.{0,80}\bheads?\b|\bdb upgrade\b|\bflask_migrate import[^\n]*\bupgrade\b")
CODE_ENDING_RE = re.compile(r"\.(?:py|[cm]?[jt]sx?)$")
TESTS_RE = re.compile(r"(?:^|/)(?:tests?/|test_|conftest)")

# How a program asks for the hour of the place where it runs, and how it names a time zone of its own.
LOCAL_HOUR_RE = re.compile(
    r"\b(?:datetime|date)\.(?:now|today)\(\)|\bschedule\.every\b|Scheduler\(\)|\bcron\.schedule\(|\.[gs]etHours\("
)
ZONE_RE = re.compile(r"(?i)zoneinfo|pytz|time_?zone|\btz\b")
IN_UTC = (
    "Часы на сервере идут по UTC. Чтобы напоминания и расписание шли по вашему времени, добавьте приложению"
    " в «Переменные» TZ, например Europe/Moscow."
)

# More than any file holds that a person wrote.
LONGEST_FILE = 400_000


def read_text(folder, name):
    """A file of the project, empty when there is none."""
    path = os.path.join(folder, name)
    if not os.path.isfile(path):
        return ""
    with open(path, "rb") as file:
        # So Windows' PowerShell writes the output of `pip freeze`.
        is_wide = file.read(2) in (codecs.BOM_UTF16_LE, codecs.BOM_UTF16_BE)
    # Editors of Windows put a mark at the start, which would make valid JSON unreadable.
    with open(path, encoding="utf-16" if is_wide else "utf-8-sig", errors="replace") as file:
        return file.read(LONGEST_FILE)


def has(folder, *names):
    return any(os.path.isfile(os.path.join(folder, name)) for name in names)


def files_below(folder):
    """Without hidden files and installed packages, which no visitor gets."""
    found = []
    for place, folders, names in os.walk(folder):
        folders[:] = [name for name in folders if name[0] != "." and name != "node_modules"]
        found += [os.path.relpath(os.path.join(place, name), folder) for name in names if name[0] != "."]
    return found


def invalid(message):
    return Failure("INVALID_MANIFEST", message)


def manifest(folder):
    if not has(folder, "yelto.json"):
        return {}
    try:
        content = json.loads(read_text(folder, "yelto.json"))
    except ValueError as error:
        raise invalid("yelto.json не читается как JSON: {}".format(error)) from None
    if not content:
        return {}
    if not isinstance(content, dict):
        raise invalid("yelto.json должен быть объектом")
    unknown = sorted(set(content) - set(MANIFEST_KEYS))
    if unknown:
        raise invalid("Неизвестные поля yelto.json: " + ", ".join(unknown))
    if content.get("type", "web") not in TYPES:
        raise invalid("type: static, node, python, docker, worker или web")
    port = content.get("port", 1)
    if type(port) is not int or not 1 <= port <= 65535:
        raise invalid("port должен быть числом 1-65535")
    for key in ("build", "start", "install", "root", "node", "python"):
        text = content.get(key, "")
        if not isinstance(text, str) or len(text) > 1000 or "\n" in text:
            raise invalid(key + " должен быть строкой в одну строку")
    root = content.get("root", "")
    if os.path.isabs(root) or ".." in root.split("/"):
        raise invalid("root должен быть папкой внутри проекта")
    return content


def read_package(folder):
    try:
        package = json.loads(read_text(folder, "package.json") or "null")
    except ValueError:
        package = "damaged"
    if package and not isinstance(package, dict):
        raise Failure("INVALID_PACKAGE", "package.json не читается как JSON")
    return package or {}


def members(package, key):
    content = package.get(key)
    return content if isinstance(content, dict) else {}


def static_plan(wishes, **build):
    return {"runtime": "static", "kind": "static", "spa": wishes.get("spa", True), **build}


PHP_ADVICE = "PHP работает здесь только из Dockerfile: добавьте его в проект, например с образом php:8-apache"
RUBY_ADVICE = "Ruby работает здесь только из Dockerfile: добавьте его в проект, например с образом ruby:3"
# Their package.json only builds scripts and styles for the pages that such a program makes.
ONLY_IN_DOCKER = (
    (("composer.json", "public/index.php"), PHP_ADVICE),
    (("Gemfile", "config.ru"), RUBY_ADVICE),
)
ONLY_PREVIEW = (
    'Скрипт "start" запускает сервер для разработки, посетителям его показывать нельзя. Добавьте в package.json скрипт'
    ' "build", который собирает сайт, или опубликуйте папку с уже собранным'
)
# What a project lacks that has such files and is still not recognised.
MISSING = {
    ".py": "В проекте на Python нет requirements.txt, и сервер не знает, какие пакеты ставить."
    " Создайте его в окружении проекта: pip freeze > requirements.txt",
    ".php": PHP_ADVICE,
}


def detect(folder, wishes):
    """The build plan. `wishes` is the manifest."""
    wanted = wishes.get("type")
    package = read_package(folder)
    python = has(folder, *PYTHON_NEEDS)
    index = has(folder, os.path.join(wishes.get("root", ""), "index.html"))

    if wanted == "docker" or (wanted in (None, "web", "worker") and has(folder, "Dockerfile")):
        return docker_plan(folder, wishes)
    for files, advice in ONLY_IN_DOCKER:
        if not wishes and all(has(folder, file) for file in files):
            raise Failure("UNKNOWN_PROJECT", advice)
    if wanted == "static" or (not wanted and not package and not python and index):
        if not wishes.get("build"):
            return static_plan(wishes, build=None, install=None, root=wishes.get("root", ""))
        install = wishes.get("install") or (node_install(folder) if package else None)
        build = build_steps(folder, package, wishes["build"])
        return static_plan(wishes, build=build, install=install, root=wishes.get("root", "dist"))
    is_node = package and not (python and only_makes_styles(folder, wishes, package))
    if package and (wanted == "node" or (is_node and wanted in (None, "web", "worker"))):
        return node_plan(folder, wishes, package)
    if python and wanted in (None, "python", "web", "worker"):
        return python_plan(folder, wishes)
    if index:
        return static_plan(wishes, build=None, install=None, root=wishes.get("root", ""))
    names = os.listdir(folder)
    for ending, advice in MISSING.items():
        if any(name.endswith(ending) for name in names):
            raise Failure("UNKNOWN_PROJECT", advice)
    raise Failure(
        "UNKNOWN_PROJECT",
        "Не понял, что это за проект: нет index.html, package.json, requirements.txt или Dockerfile."
        " Если они лежат во вложенной папке, опубликуйте её",
    )


def run_in_debug(folder, commands):
    """The programs that ask for the debugger, each with its text."""
    texts = {path: read_text(folder, path) for path in sorted(set(PYTHON_FILE_RE.findall(commands)))}
    return {path: text for path, text in texts.items() if DEBUG_ON_RE.search(text)}


def without_debugger(folder, start):
    """Lines of a Dockerfile."""
    own = (path for path in files_below(folder) if path.endswith(".py"))
    is_reloaded = any(RELOADED_RE.search(read_text(folder, path)) for path in own)
    lines = []
    for path, text in run_in_debug(folder, start).items():
        steps = []
        for asked in DEBUG_ON_RE.finditer(text):
            adds_reloader = asked.group(1) and is_reloaded and "use_reloader" not in text
            given = "False, use_reloader=True" if adds_reloader else "False"
            steps.append(DEBUG_OFF.format(text.count("\n", 0, asked.end()) + 1, given))
        lines.append("RUN sed -i -E '{}' {}".format("; ".join(steps), path))
    return lines


def naming_visitors(runtime):
    """A line of a Dockerfile. Another version may have another text, and then stays as it is."""
    change = "find /usr/local/lib /app -path '*/{}' -exec sed -i -E {} {{}} +"
    steps = [change.format(file, shlex.quote(text)) for file, text in VISITORS_NAMED[runtime].items()]
    return "RUN {} || true".format("; ".join(steps))


def own_code(folder):
    """The files of the project's programs, without their tests."""
    return [path for path in files_below(folder) if CODE_ENDING_RE.search(path) and not TESTS_RE.search(path)]


def told_limits(folder):
    own = own_code(folder)
    text = "\n".join(read_text(folder, path) for path in own)
    return [LIMITED_TOGETHER.format(change) for limit, knows, change in LIMITS if limit in text and not knows.search(text)]


def told_laravel(folder, commands):
    if not has(folder, "artisan"):
        return []
    own = (path for path in files_below(folder) if path.startswith(("app/", "bootstrap/")))
    told = [] if any(KNOWS_HTTPS_RE.search(read_text(folder, path)) for path in own) else [NO_STYLES]
    if not MIGRATES_LARAVEL_RE.search(commands):
        told.append(told_migrations("Laravel", "CMD", "php artisan migrate --force"))
    return told


def docker_plan(folder, wishes):
    if not has(folder, "Dockerfile"):
        raise Failure("NO_DOCKERFILE", "type=docker, но Dockerfile в проекте нет")
    text = read_text(folder, "Dockerfile")
    exposed = re.search(r"(?im)^[ \t]*EXPOSE[ \t]+([0-9]{1,5})", text)
    port = int(exposed.group(1)) if exposed else 0
    kind = "web" if "port" in wishes else "auto"
    kind = kind if wishes.get("type", "docker") == "docker" else wishes["type"]
    scripts = (read_text(folder, path) for path in files_below(folder) if path.endswith(".sh"))
    commands = "\n".join([text, *scripts])
    idle = idle_programs(folder, kind, commands)
    upgrade = lacking_upgrade(folder, text)
    told = [told_migrations("Alembic", "CMD", upgrade)] if upgrade else []
    told += [NOT_STARTED.format(", ".join(idle)) + IN_DOCKER] if idle else []
    told += [IN_DEBUG.format(path) for path in run_in_debug(folder, text)]
    told += told_limits(folder) + told_laravel(folder, commands)
    return {
        "runtime": "docker",
        "kind": kind,
        "port": wishes.get("port") or (port if 1 <= port <= 65535 else 3000),
        "dockerfile": None,
        "notice": " ".join(told),
    }


def in_place(start):
    """With `exec` the application itself gets the container's signals. Of several commands it would run only the first,
    and variables before a command it would take for the command."""
    several = re.search(r"[;&|]", start) or re.match(r"\s*(?:\w+=|exec\s)", start)
    return start if several else "exec " + start


def start_line(start):
    """The shell expands $PORT."""
    return "CMD " + json.dumps(["sh", "-c", start], ensure_ascii=False)


def node_runner(folder):
    return "pnpm" if has(folder, "pnpm-lock.yaml") else "yarn" if has(folder, "yarn.lock") else "npm"


def node_install(folder):
    if has(folder, "pnpm-lock.yaml"):
        return INSTALL_PNPM
    if has(folder, "yarn.lock"):
        # Unlike the others, its first version refuses a project that names another Node.js, also when it runs a script of it.
        return "corepack enable && echo ignore-engines true > ~/.yarnrc && yarn install"
    if has(folder, "bun.lockb", "bun.lock"):
        return "npm install -g bun && bun install"
    # Last as many a developer has had to install: packages that ask for an older React, say, would otherwise end it here.
    install = "npm install --no-audit --no-fund || npm install --no-audit --no-fund --legacy-peer-deps"
    return "npm ci --no-audit --no-fund || " + install if has(folder, "package-lock.json") else install


def dependencies(package):
    return {*members(package, "dependencies"), *members(package, "devDependencies")}


def prisma_client(folder, package, build):
    """Git ignores what Prisma has made of the schema, and since version 7 no installation makes it anew. Answers the command
    that does, unless the project's own do."""
    scripts = members(package, "scripts")
    # Many keep it in several files, or beside their own code.
    is_used = "prisma" in dependencies(package) and any(path.endswith(".prisma") for path in files_below(folder))
    if not is_used or GENERATES_RE.search(with_scripts([build, "install start"], scripts)):
        return ""
    # Its settings mostly name the variable, and without one it refuses this too. Some projects have the client in git.
    return '(DATABASE_URL="${DATABASE_URL:-postgresql://a}" npx prisma generate || true)'


def build_steps(folder, package, build):
    """The command by which the project builds itself, if it does, after those that it needs here."""
    # The pages may lie in a folder with a package of its own, which the command builds too.
    packages = "".join(read_text(folder, path) for path in files_below(folder) if os.path.basename(path) == "package.json")
    majors = re.findall(r'"([\w@/-]+)"\s*:\s*"[~^=v]?(\d+)[."]', packages)
    is_old = any(int(major) <= OLD_TOOLS.get(name, 0) for name, major in majors)
    steps = [prisma_client(folder, package, build or ""), build and is_old and ALLOW_OLD_HASHES, build]
    return " && ".join(filter(None, steps))


def node_kind(wishes, package):
    wanted = wishes.get("type")
    used = dependencies(package)
    if wanted == "worker" or (not wanted and used & BOT_NODE and not used & WEB_NODE):
        return "worker"
    return "web" if wanted == "web" or "port" in wishes or used & WEB_NODE else "auto"


def runs_in_page(folder, script):
    """`npm init` also names a script that only the page runs."""
    named = r"""\ssrc=["']?(?:\./|/)?{}(?=["'\s>?])""".format(re.escape(script))
    # The latter is how an Expo application begins.
    return re.search(named, read_text(folder, "index.html")) or "registerRootComponent(" in read_text(folder, script)


def last_command(script):
    """The one that serves, without what it has in quotes. Those before it build the site, or set variables as Windows
    does."""
    # What stands in quotes is a value, or a command of some `concurrently`.
    plain = QUOTED_RE.sub("_", str(script))
    # With a lone "&" several run side by side.
    return plain if re.search("(?<!&)&(?!&)", plain) else re.split("&&|;", plain)[-1]


def serving_command(scripts):
    start = last_command(scripts["start"])
    other = OTHER_SCRIPT_RE.fullmatch(start)
    return last_command(scripts.get(other.group(1), start)) if other else start


def only_previews(package):
    """Whether the start script serves the pages to nobody but their developer."""
    scripts = members(package, "scripts")
    # With a server of its own, the project may start that in the same way.
    if not scripts.get("start") or dependencies(package) & (SERVER_NODE | BOT_NODE):
        return False
    # It may run others side by side.
    words = re.split(r"""npm:|[\s"'&;|]+""", str(scripts["start"]))
    commands = words + [str(scripts[word]) for word in words if word in scripts]
    return TASKS_RE.match(serving_command(scripts)) or any(map(PREVIEW_RE.search, commands))


def serves_no_visitors(folder, scripts):
    """Whether the start script is of no use for a site that has been built."""
    start = serving_command(scripts)
    settings = (read_text(folder, "next.config" + ending) for ending in (".js", ".mjs", ".ts"))
    exports = NEXT_SERVER_RE.search(start) and any(map(NEXT_EXPORT_RE.search, settings))
    return exports or DEV_SERVER_RE.match(start)


def package_entry(folder, package):
    """The program that Node.js would start where no script says how."""
    main = package.get("main")
    # `npm init` names whatever script it finds, also a tool's settings.
    candidates = [main] if isinstance(main, str) and not TOOL_SETTINGS_RE.search(main) else []
    candidates += ["server.js", "index.js", "app.js", "bot.js", "main.js"]
    return next((name for name in candidates if has(folder, name) and not runs_in_page(folder, name)), None)


def only_makes_styles(folder, wishes, package):
    """Whether a project with files of both is a program in Python, and its package holds tools for its pages."""
    scripts = members(package, "scripts")
    start = wishes.get("start") or scripts.get("start")
    if has(folder, "manage.py"):
        return True
    if start:
        return STARTS_PYTHON.match(last_command(start))
    if package_entry(folder, package) or dependencies(package) & WEB_NODE:
        return False
    try:
        _, kind = python_entry(folder)
    except Failure:
        return False
    # A site without a server may come with some script in Python, which has prepared its texts, or with a bot. Vue and
    # Angular have the page that they build in a folder.
    page = has(folder, "index.html", "public/index.html", "src/index.html")
    signs_of_site = [page, bool(scripts.get("build"))]
    return not any(signs_of_site) or (kind == "web" and not all(signs_of_site))


def with_scripts(commands, scripts):
    """The text of the commands and of all scripts that run with them: those they name, and what npm runs around these."""
    text = " ".join(commands)
    left = dict(scripts)
    while True:
        words = set(re.findall(r"[\w:.-]+", text))
        named = [name for name in left if {name, re.sub("^(?:pre|post)", "", name)} & words]
        if not named:
            return text
        text = " ".join([text, *(str(left.pop(name)) for name in named)])


def told_migrations(tool, place, command):
    return NOT_MIGRATED.format(tool) + HOW_TO_MIGRATE.format(place, command)


def told_tables(folder, commands, scripts):
    """Visitors would get a version whose tables are not there yet."""
    if has(folder, "prisma/migrations/migration_lock.toml"):
        tool, command = "Prisma", "npx prisma migrate deploy"
    elif any(path.endswith("meta/_journal.json") for path in files_below(folder)):
        tool, command = "Drizzle", "npx drizzle-kit migrate"
    else:
        return ""
    if MIGRATES_RE.search(with_scripts(commands, scripts)):
        return ""
    # Drizzle's are often carried out by the program itself.
    if any(MIGRATOR_RE.search(read_text(folder, path)) for path in own_code(folder)):
        return ""
    return told_migrations(tool, "start", command)


def lacking_upgrade(folder, commands):
    """The same for programs in Python, which may also migrate from within: the command that nobody carries out."""
    # Flask-Migrate keeps its settings beside the migrations.
    is_flask = "flask" in read_text(folder, "migrations/env.py")
    if not (is_flask or has(folder, "alembic.ini")) or UPGRADES_RE.search(commands):
        return ""
    own = [path for path in files_below(folder) if path.endswith((".py", ".sh")) and not TESTS_RE.search(path)]
    if any(UPGRADES_RE.search(read_text(folder, path)) for path in own):
        return ""
    loaded = LOADED_RE.search(commands)
    app = "--app {} ".format(loaded.group(1)) if loaded else ""
    return "flask {}db upgrade".format(app) if is_flask else "alembic upgrade head"


def without_watcher(watcher, program):
    """The same start, but for the watcher. nodemon leaves TypeScript to ts-node."""
    if watcher == "nodemon":
        return ("npx ts-node " if program.endswith(".ts") else "node ") + program
    runner = re.sub(r"\s+(?:--)?watch\b", "", watcher, count=1)
    return ("npx " if runner.startswith("tsx") else "") + runner + " " + program


def node_plan(folder, wishes, package):
    scripts = members(package, "scripts")
    install = wishes.get("install") or node_install(folder)
    build = wishes.get("build") or (node_runner(folder) + " run build" if scripts.get("build") else None)
    start = wishes.get("start")
    is_preview = not start and only_previews(package)
    if not (start or is_preview) and scripts.get("start") and not (build and serves_no_visitors(folder, scripts)):
        watched = WATCHER_RE.fullmatch(str(scripts["start"]))
        # The watcher may have the program's variables in its settings, and yarn may keep packages where only it finds them.
        is_more = "prestart" in scripts or "nodemonConfig" in package or has(folder, "nodemon.json", "yarn.lock")
        start = without_watcher(*watched.groups()) if watched and not is_more else node_runner(folder) + " start"
    if not start and not wishes.get("type") and build:
        build = build_steps(folder, package, build)
        return static_plan(wishes, build=build, install=install, root=wishes.get("root"))
    if not start:
        entry = package_entry(folder, package)
        start = entry and "node " + shlex.quote(entry)
    # Its package holds only the developer's tools. One that is developed on a server of its own may need to be built.
    may_need_build = scripts.get("dev") and not is_preview
    is_page = has(folder, "index.html") and not may_need_build and node_kind(wishes, package) == "auto"
    if not start and not wishes.get("type") and is_page:
        return static_plan(wishes, build=None, install=None, root=wishes.get("root", ""))
    if is_preview and not start:
        raise Failure("NO_ENTRY", ONLY_PREVIEW)
    if not start:
        raise Failure(
            "NO_ENTRY",
            'Не нашёл, как запускать проект: добавьте в package.json скрипт "start" или поле start в yelto.json',
        )
    tag = wishes.get("node", "22")
    if not re.fullmatch(r"[0-9]{2}(?:-slim|-alpine)?", tag):
        raise invalid('node: версия вида "22"')
    lines = ["FROM node:" + (tag if "-" in tag else tag + "-slim")]
    if "-" not in tag and {"prisma", "@prisma/client"} & dependencies(package):
        # Without it the application starts, and fails at its first question to the database.
        lines += ["RUN apt-get update && apt-get install -y openssl"]
    lines += ["WORKDIR /app", "COPY . .", "RUN " + install, naming_visitors("node")]
    steps = build_steps(folder, package, build)
    if steps:
        lines += [BUILD_VARIABLES + "RUN " + steps]
    # Its variables come from the server, but `node --env-file=.env` doesn't start without the file. Only now: the project
    # may make one where it finds none.
    own_settings = FOR_SVELTEKIT if "@sveltejs/kit" in dependencies(package) else ""
    lines += ["RUN touch .env", "ENV NODE_ENV=production HOST=0.0.0.0 HOSTNAME=0.0.0.0" + own_settings]
    lines += [start_line(in_place(start)), ""]
    kind = node_kind(wishes, package)
    port = wishes.get("port", 3000)
    idle = [] if wishes.get("start") else idle_programs(folder, kind, start)
    undone = told_undone("node", kind, port, in_place(start), idle)
    return {
        "runtime": "node",
        "kind": kind,
        "port": port,
        "dockerfile": "\n".join(lines),
        "notice": " ".join(filter(None, [told_tables(folder, [install, build or "", start], scripts), undone])),
    }


def python_entry(folder):
    """The start command, and the kind as far as it shows."""
    for line in read_text(folder, "Procfile").splitlines():
        for kind, mark in (("web", "web:"), ("worker", "worker:")):
            if line.startswith(mark):
                return line[len(mark) :].strip(), kind
    if has(folder, "manage.py"):
        for name in sorted(os.listdir(folder)):
            if has(folder, os.path.join(name, "wsgi.py")):
                return GUNICORN + shlex.quote(name) + ".wsgi", "web"
    for name in ("main.py", "app.py", "server.py", "bot.py", "run.py", "index.py", "streamlit_app.py"):
        text = read_text(folder, name)
        if text:
            return python_file_entry(folder, name, text)
    raise Failure(
        "NO_ENTRY",
        "Не нашёл, с чего запускать Python-проект. Добавьте в yelto.json поле start, например \"python main.py\"",
    )


def names_bot(text):
    return any(word in text for word in BOT_WORDS)


def begins_bot(text):
    """A server of pages loads the file of its page, and would never start the bot in it."""
    if not names_bot(text):
        return False
    begun = text.partition("\nif __name__")[2]
    begins = BOT_BEGINS.search(begun) if begun else BEGINS_AT_ONCE.search(text)
    return begins and BOT_WAITS.search(text)


def begins_bot_node(text):
    return any(package in text for package in BOT_NODE) and BOT_BEGINS_NODE.search(text)


def commands_beside(folder, own):
    """How its developer may start more than the site, each command with the text that tells what it runs. `own` are the
    project's files with code."""
    scripts = members(read_package(folder), "scripts")
    run = node_runner(folder) + " run "
    found = {run + name: str(text) for name, text in scripts.items() if SCRIPT_BESIDE_RE.fullmatch(name)}
    for command in COMMAND_RE.findall("\n".join(read_text(folder, name) for name in ("Procfile", *COMPOSE))):
        # Compose files may have it in quotes, or as a list.
        if command[0] == "[":
            command = " ".join(shlex.quote(part) for _, part in re.findall(r"""(["'])(.*?)\1""", command))
        command = re.sub(r"""^(["'])(.*)\1$""", r"\2", command)
        found[command] = command
    guessed = ["python bot.py"] if begins_bot(read_text(folder, "bot.py")) else []
    guessed += ["node bot.js"] if begins_bot_node(read_text(folder, "bot.js")) else []
    queue = next((path for path in own if path.endswith(".py") and CELERY_RE.search(read_text(folder, path))), None)
    if queue:
        guessed.append("celery -A {} worker".format(re.sub(r"(?:/__init__)?\.py$", "", queue).replace("/", ".")))
    return {**found, **dict(zip(guessed, guessed))}


def idle_programs(folder, kind, started):
    """A project may have several programs, such as a site and its bot, and here only one of them runs. `started` is the
    text of what starts that one."""
    package = read_package(folder)
    started = with_scripts([started, str(package.get("main"))], members(package, "scripts"))
    if STARTS_SEVERAL_RE.search(started):
        return []
    own = own_code(folder)

    def others(name):
        """The texts of all files but the program's own."""
        return (read_text(folder, path) for path in own if os.path.basename(path).split(".")[0] != name)

    def is_eager():
        return any(re.search(EAGER, read_text(folder, path)) for path in own if path.endswith("settings.py"))

    idle = {}
    for command, text in commands_beside(folder, own).items():
        found = BESIDE_SITE_RE.search(text)
        name = found and next(filter(None, found.groups()))
        if not found or name in idle or re.search(r"\b{}\b".format(name), started):
            continue
        # Beside another bot it would take that one's messages. A bot may have a page too.
        is_double = name == "bot" and (
            kind == "worker" or any(begins_bot(text) or begins_bot_node(text) for text in others(name))
        )
        # The site may start it itself, or do its work.
        if found.group(3):
            # Most files lack the word, which is told much sooner.
            is_used = any(name in text and re.search(NAMED.format(name), text) for text in others(name))
        else:
            is_used = name == "celery" and is_eager()
        if not is_double and not is_used:
            idle[name] = command
    return list(idle.values())


def told_undone(runtime, kind, port, start, idle, upgrade=""):
    """What the start command leaves undone, with one that does it. Given alone, that might be taken for a bot's, which gets
    no visitors, or for that of the tools for its pages."""
    if not idle and not upgrade:
        return ""
    told = [NOT_MIGRATED.format("Alembic")] if upgrade else []
    told += [NOT_STARTED.format(", ".join(idle))] if idle else []
    wishes = {"type": "worker" if kind == "worker" and not idle else runtime}
    if kind == "web":
        wishes["port"] = port
    before = upgrade + " || exit 1; " if upgrade else ""
    wishes["start"] = before + "".join(map(BESIDE.format, idle)) + start
    return " ".join([*told, HOW_TO_START.format(json.dumps(wishes, ensure_ascii=False))])


def told_clock(folder, variables):
    """At home the bot's reminders came at the right hour."""
    own = own_code(folder)
    text = "\n".join(read_text(folder, path) for path in ("Dockerfile", *own))
    return IN_UTC if "TZ" not in variables and LOCAL_HOUR_RE.search(text) and not ZONE_RE.search(text) else ""


def framework_of(folder, text):
    """The one in which a function makes the application, perhaps in another file."""
    needs = (read_text(folder, name) for name in PYTHON_NEEDS)
    named = next(filter(None, map(FRAMEWORK_RE.search, (text, *needs))), None)
    return named and named.group().lower()


def python_page(folder, name, text):
    """The command that serves the pages of an application, if the file makes one."""

    def made_by(maker):
        made = re.search(r"(?m)^([^\W\d]\w*)[ \t]*(?::[^=\n]+)?=[ \t]*(?:\w+\.)*" + maker + r"\(", text)
        return made and made.group(1)

    module = name[: -len(".py")] + ":"
    for framework in ("FastAPI", "Flask"):
        if made_by(framework):
            return PAGE_SERVERS[framework.lower()].format(module + made_by(framework))
    if "0.0.0.0" in text:
        # It serves visitors by itself, and may do more before that, such as make the tables of its database.
        return None
    made = made_by("(?:create|make)_app")
    factory = FACTORY_RE.search(text)
    framework = framework_of(folder, text) if made or factory else None
    if not framework:
        return None
    if made:
        return PAGE_SERVERS[framework].format(module + made)
    if framework == "fastapi":
        return PAGE_SERVERS[framework].format("--factory " + module + factory.group(1))
    return PAGE_SERVERS[framework].format(shlex.quote(module + factory.group(1) + "()"))


def told_unprepared(folder, start):
    """Visitors might find no tables, and timers would never start."""
    loaded = LOADED_RE.search(start)
    module = loaded.group(1).replace(".", "/") if loaded else ""
    above, _, below = read_text(folder, module + ".py").partition("\nif __name__")
    done = DEFINITION_RE.sub("", above)
    steps = [step for step in PREPARES_RE.findall(below) if step not in done]
    if has(folder, "alembic.ini", "migrations/env.py"):
        # Migrations make the tables, and fail where they find them made.
        steps = [step for step in steps if not MAKES_TABLES_RE.search(step)]
    return NOT_PREPARED.format(module, "; ".join(steps)) if steps else ""


def python_file_entry(folder, name, text):
    page = python_page(folder, name, text)
    if page and begins_bot(text):
        return "python " + name, "web" if "0.0.0.0" in text else "worker"
    if page:
        return page, "web"
    if re.search(r"(?m)^[ \t]*(?:import|from) streamlit", text):
        options = "--server.port $PORT --server.address 0.0.0.0 --server.headless true"
        return "streamlit run {} {}".format(name, options), "web"
    return "python " + name, "worker" if names_bot(text) else "auto"


def django_settings(folder):
    """The module with the settings of a Django project, and its file."""
    if has(folder, "manage.py"):
        places = [os.path.join(name, "wsgi.py") for name in sorted(os.listdir(folder))] + ["manage.py"]
        module = next(filter(None, (settings_module(read_text(folder, place)) for place in places)), "")
        path = module.replace(".", "/")
        for file in (path + ".py", path + "/__init__.py"):
            if module and has(folder, file):
                return module, file
    return None


def packages_of_debian(folder):
    """Lines of a Dockerfile."""
    # Those for the server and for tests may lie in files of their own.
    others = re.findall(r"(?m)^-r[ \t]*(\w[\w/-]*\.txt)", read_text(folder, "requirements.txt"))
    # Without remarks, which may name what the project doesn't use.
    needs = re.sub(r"(?m)(?:^|\s)#.*", "", "\n".join(read_text(folder, name) for name in (*PYTHON_NEEDS, *others)))
    found = [packages for used, packages in PACKAGES_OF_DEBIAN if re.search(r"(?i)(?<![\w-])" + used, needs)]
    command = "RUN apt-get update && apt-get install -y --no-install-recommends "
    return [command + " ".join(found)] if found else []


def python_plan(folder, wishes):
    wanted = wishes.get("type")
    requirements = read_text(folder, "requirements.txt")
    start, kind = (wishes["start"], "auto") if wishes.get("start") else python_entry(folder)
    if wanted == "worker" or (not wanted and kind == "auto" and BOT_PY.search(requirements)):
        kind = "worker"
    elif wanted == "web" or "port" in wishes:
        kind = "web"

    install = "pip install -r requirements.txt"
    if not requirements.strip() and has(folder, "pyproject.toml"):
        install = INSTALL_PYPROJECT
    elif not requirements.strip() and has(folder, "Pipfile"):
        install = "pip install pipenv && pipenv install --system --deploy"
    install = wishes.get("install") or install
    for server in ("uvicorn", "gunicorn"):
        if re.search(r"(?:^|[;&] |\bexec )" + server, start) and not re.search(r"(?im)^[ \t]*" + server, requirements):
            install += " && pip install " + server
    django = django_settings(folder)
    if django:
        install += " && pip install whitenoise"

    tag = wishes.get("python", "3.12")
    if not re.fullmatch(r"3\.[0-9]{1,2}", tag):
        raise invalid('python: версия вида "3.12"')
    lines = [
        "FROM python:{}-slim".format(tag),
        *packages_of_debian(folder),
        "WORKDIR /app",
        "ENV PYTHONUNBUFFERED=1 PIP_NO_CACHE_DIR=1 PIP_DISABLE_PIP_VERSION_CHECK=1 HOST=0.0.0.0"
        # Streamlit shows errors to every visitor, with the addresses and keys that they name.
        " GRADIO_SERVER_NAME=0.0.0.0 STREAMLIT_CLIENT_SHOW_ERROR_DETAILS=false",
        "COPY . .",
        "RUN " + install,
        naming_visitors("python"),
    ]
    lines += without_debugger(folder, start)
    if django:
        lines += fit_settings(*django)
    for command in filter(None, (wishes.get("build"), COLLECT if django else "")):
        lines += [BUILD_VARIABLES + "RUN " + command]
    whole = (MIGRATE if django and not wishes.get("start") else "") + in_place(start)
    lines += [start_line(whole), ""]
    dockerfile = "\n".join(lines)
    listed = re.findall(r"(?m)^(?!release:)[\w-]+:[ \t]*(.*\S)", read_text(folder, "Procfile"))
    idle = [command for command in listed if command != start] or idle_programs(folder, kind, start)
    idle = [] if wishes.get("start") else idle
    port = wishes.get("port", 8000)
    undone = told_undone("python", kind, port, whole, idle, lacking_upgrade(folder, dockerfile))
    return {
        "runtime": "python",
        "kind": kind,
        "port": port,
        "dockerfile": dockerfile,
        "notice": " ".join(filter(None, [told_unprepared(folder, start), undone])),
    }
