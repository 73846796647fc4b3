# Makes a Django project fit for a server. Unlike other frameworks it has the developer's computer in its settings: by those
# that `startproject` writes it refuses every visitor, sends no styles and no uploaded pictures, and keeps these and its
# database where the next publication begins others.

import re
import shlex

# Ends the image's copy of the project's settings.
FOR_SERVER = '''

def uploaded_files(respond):
    import functools
    import os
    from django.conf import settings
    from django.urls import get_resolver, re_path
    from django.views.static import serve

    def place(request):
        return request.path_info[len(settings.MEDIA_URL) :]

    def show(request):
        return serve(request, place(request), settings.MEDIA_ROOT)

    # A site that asks everybody to log in does so only at its routes. Known later, as the site's own may take long to load.
    @functools.lru_cache(None)
    def routes():
        return (re_path("", show), *get_resolver().url_patterns)

    def answer(request):
        is_inside = request.path_info.startswith(settings.MEDIA_URL)
        if is_inside and os.path.isfile(os.path.join(settings.MEDIA_ROOT, place(request))):
            request.urlconf = routes()
        return respond(request)

    return answer


def for_server(settings):
    import os
    import re
    import shutil
    import sqlite3

    own = settings.get

    def places(name):
        """Where the project keeps its data, and where that outlives a publication if it is the project's own folder."""
        path = os.path.normpath(os.path.join("/app", str(name)))
        if not path.startswith("/app/") or ":" in path or "DATA_DIR" not in os.environ:
            return path, ""
        return path, os.path.join(os.environ["DATA_DIR"], path[len("/app/") :].replace("/", "-"))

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
        path, kept = places(database.get("NAME") or ":memory:")
        if not kept or "sqlite3" not in database.get("ENGINE", ""):
            continue
        database["NAME"] = kept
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
    path, kept = places(own("MEDIA_ROOT") or "")
    if kept and not os.path.islink(path):
        begun = "{}.{}".format(kept, os.getpid())
        try:
            os.makedirs(kept, exist_ok=True)
            for folder, _, names in os.walk(path):
                copies = os.path.join(kept, os.path.relpath(folder, path))
                os.makedirs(copies, exist_ok=True)
                for name in names:
                    if not os.path.exists(os.path.join(copies, name)):
                        shutil.copyfile(os.path.join(folder, name), begun)
                        os.replace(begun, os.path.join(copies, name))
            # Many programs open an uploaded file by its place in the project, such as "./media/photo.jpg".
            shutil.rmtree(path, ignore_errors=True)
            os.makedirs(os.path.dirname(path), exist_ok=True)
            os.symlink(kept, path)
        except OSError:
            pass  # another process of the server was first, or the disk is full
    routes = os.path.join("/app", (own("ROOT_URLCONF") or "").replace(".", "/") + ".py")
    if os.path.exists(routes):
        with open(routes, encoding="utf-8", errors="replace") as file:
            # Django's own route for uploaded files works only while DEBUG is on. Without one they may not be for everybody.
            if re.search("(?m)^[^#]*static[(][^)]*MEDIA_", file.read()):
                settings["MIDDLEWARE"] = [*(own("MIDDLEWARE") or ()), settings["__name__"] + ".uploaded_files"]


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
