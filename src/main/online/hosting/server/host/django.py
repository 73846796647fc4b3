# Makes a Django project fit for a server. Unlike other frameworks it has the developer's computer in its settings: by those
# that `startproject` writes it refuses every visitor, sends no styles, and keeps its database where the next publication
# begins another.

import re
import shlex

# Ends the image's copy of the project's settings.
FOR_SERVER = '''

def for_server(settings):
    import os

    own = settings.get
    if not set(own("ALLOWED_HOSTS") or ()) - {"", "localhost", "127.0.0.1", "0.0.0.0", "[::1]"}:
        # Only requests to the addresses of this application get here. Strangers must not read its code in its errors.
        settings.update(ALLOWED_HOSTS=["*"], DEBUG=False)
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
        path = os.path.join("/app", str(database.get("NAME") or ":memory:"))
        is_file = "sqlite3" in database.get("ENGINE", "") and path.startswith("/app/") and ":" not in path
        # One that was published with the project is replaced with it, as all its files are.
        if is_file and "DATA_DIR" in os.environ and not (os.path.exists(path) and os.path.getsize(path)):
            database["NAME"] = os.path.join(os.environ["DATA_DIR"], os.path.basename(path))


for_server(globals())
'''

MIGRATE = "python manage.py migrate --noinput; "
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
