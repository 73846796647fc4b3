# One subcommand a run.

import argparse
import json
import re
import sys

from .addons import cmd_db
from .environment import cmd_env
from .execute import cmd_exec
from .output import Failure, write_line
from .power import cmd_power, cmd_remove
from .proxy import cmd_domain
from .releases import cmd_deploy, cmd_rollback
from .reports import cmd_apps, cmd_info, cmd_logs, cmd_version
from .setup import cmd_setup
from .sites import cmd_shown
from .state import config


def fitting(pattern):
    """For values that become a line of somebody else's configuration."""

    def check(text):
        if not re.fullmatch(pattern, text):
            raise argparse.ArgumentTypeError("недопустимое значение")
        return text

    return check


def parse(arguments):
    parser = argparse.ArgumentParser(prog="yelto-host")
    commands = parser.add_subparsers(dest="command", required=True)

    def add(command, handler, *names, configured=True):
        added = commands.add_parser(command, allow_abbrev=False)
        added.set_defaults(handler=handler, configured=configured)
        for name in names:
            added.add_argument(name)
        return added

    setup = add("setup", cmd_setup, configured=False)
    setup.add_argument("--domain", required=True)
    setup.add_argument("--email", type=fitting(r"[\w.+-]+@[\w.-]+"))
    setup.add_argument("--tls", default="auto")
    setup.add_argument("--mirror", type=fitting(r"https://\S+"), help="зеркало образов Docker")
    add("info", cmd_info, configured=False)
    add("version", cmd_version, configured=False)
    add("apps", cmd_apps)
    add("deploy", cmd_deploy, "name").add_argument("--source", help="папка проекта у разработчика")
    add("rollback", cmd_rollback, "name")
    shown = add("shown", cmd_shown, "name")
    shown.add_argument("--no-maps", action="store_true", help="без исходного кода, который сборка кладёт рядом (*.map)")
    domain = add("domain", cmd_domain)
    domain.add_argument("action", choices=["add", "remove"])
    domain.add_argument("name")
    domain.add_argument("domain")
    add("logs", cmd_logs, "name").add_argument("--lines", type=int, default=200)
    for command in ("start", "stop", "restart"):
        add(command, cmd_power, "name")
    add("remove", cmd_remove, "name")
    env = add("env", cmd_env, "name")
    env.add_argument("--change", action="store_true")
    env.add_argument("--no-restart", action="store_true")
    env.add_argument("--published", action="store_true", help="изменения пришли с публикацией проекта")
    db = add("db", cmd_db)
    db.add_argument("action", choices=["add", "remove", "list"])
    db.add_argument("name")
    db.add_argument("--kind")
    db.add_argument("--purge", action="store_true")
    execute = add("exec", cmd_exec, configured=False)
    execute.add_argument("--app")
    execute.add_argument("--addon", choices=["postgres", "redis"])
    execute.add_argument("--timeout", type=int, default=120)
    return parser.parse_args(arguments)


def outcome(args):
    """The mark and content of the final line."""
    try:
        if args.configured or getattr(args, "app", None) is not None:
            config()
        return "YELTO_RESULT", args.handler(args)
    except Failure as failure:
        return "YELTO_ERROR", {"code": failure.code, "message": failure.message, "log": failure.log[-6000:]}
    except KeyboardInterrupt:
        return "YELTO_ERROR", {"code": "INTERRUPTED", "message": "Операция прервана"}
    except Exception as failure:
        return "YELTO_ERROR", {"code": "INTERNAL", "message": "Сбой yelto-host: " + str(failure)[:500]}


def main():
    mark, content = outcome(parse(sys.argv[1:]))
    try:
        write_line(mark + " " + json.dumps(content, ensure_ascii=False))
    except OSError:
        # The client has gone and reads no more.
        return 1
    return 0 if mark == "YELTO_RESULT" else 1


if __name__ == "__main__":
    sys.exit(main())
