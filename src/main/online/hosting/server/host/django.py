# Makes a Django project fit for a server. Unlike other frameworks it has the developer's computer in its settings: by those
# that `startproject` writes it refuses every visitor, sends no styles, and keeps its database where the next publication
# begins another.

import re
import shlex

# Ends the image's copy of the project's settings.
FOR_SERVER = '''

def for_server(settings):
    import os
    import shutil
    import sqlite3

    own = settings.get
    if not set(own("ALLOWED_HOSTS") or ()) - {"", "localhost", "127.0.0.1", "0.0.0.0", "[::1]"}:
        # Only requests to the addresses of this application get here.
        settings["ALLOWED_HOSTS"] = ["*"]
    asked = [os.environ.get(key, "") for key in os.environ.get("YELTO_SET_HERE", "").split() if "DEBUG" in key.upper()]
    if not {"1", "true", "yes", "on"} & set(map(str.lower, asked)):
        # Strangers must not read its code and settings in its errors.
        settings["DEBUG"] = False
        console = {"version": 1, "disable_existing_loggers": False, "root": {"handlers": ["console"]}}
        console["handlers"] = {"console": {"class": "logging.StreamHandler"}}
        settings["LOGGING"] = own("LOGGING") or console
    if "django.contrib.staticfiles" in (own("INSTALLED_APPS") or ()):
        settings["STATIC_ROOT"] = own("STATIC_ROOT") or "/app/.static"
        middleware = list(own("MIDDLEWARE") or ())
        if not any("whitenoise" in name for name in middleware):
            middleware.insert(1, "whitenoise.middleware.WhiteNoiseMiddleware")
        settings["MIDDLEWARE"] = middleware
    for database in (own("DATABASES") or {}).values():
        path = os.path.normpath(os.path.join("/app", str(database.get("NAME") or ":memory:")))
        is_file = "sqlite3" in database.get("ENGINE", "") and path.startswith("/app/") and ":" not in path
        if not is_file or "DATA_DIR" not in os.environ:
            continue
        database["NAME"] = kept = os.path.join(os.environ["DATA_DIR"], path[len("/app/") :].replace("/", "-"))
        if os.path.exists(kept) or not os.path.exists(path):
            continue
        # The site begins with the records that were published with it. Later ones would replace those of its visitors.
        begun = "{}.{}".format(kept, os.getpid())
        for end in ("", "-wal", "-journal"):
            if os.path.exists(path + end):
                shutil.copyfile(path + end, begun + end)
        # Puts into the file what lies beside it.
        records = sqlite3.connect(begun)
        records.execute("SELECT count(*) FROM sqlite_master")
        records.close()
        try:
            os.link(begun, kept)
        except FileExistsError:
            pass  # another process of the server was first
        os.unlink(begun)


for_server(globals())
'''

# A site without its database may still show something, so that it starts all the same.
NOT_UPDATED = "Миграции Django не выполнились"
MIGRATE = "python manage.py migrate --noinput || echo '{}'; ".format(NOT_UPDATED)
# Its own settings may need what only the server has, and the application then works without.
COLLECT = "python manage.py collectstatic --noinput || true"


def settings_module(text):
    """The one that a `wsgi.py` or `manage.py` names."""
    named = re.search(r"""DJANGO_SETTINGS_MODULE["'],\s*["']([\w.]+)["']""", text)
    return named.group(1) if named else ""


def fit_settings(module, path):
    """Lines of a Dockerfile. The commands of `manage.py` may name other settings than the site."""
    text = " ".join(map(shlex.quote, FOR_SERVER.splitlines()))
    return ["ENV DJANGO_SETTINGS_MODULE=" + module, "RUN printf '%s\\n' {} >> {}".format(text, path)]
