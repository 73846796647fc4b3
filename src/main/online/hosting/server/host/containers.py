# What Docker is asked everywhere.

import json
import subprocess

from .commands import ok, run

NETWORK = "yelto"
# Named, because a server may have chosen another place for its logs, which knows no such options.
LOG_OPTIONS = ["--log-driver", "json-file", "--log-opt", "max-size=10m", "--log-opt", "max-file=3"]


def containers(which):
    """The state words of all containers that a filter lets through, by name."""
    listing = run(["docker", "ps", "-a", "--filter", which, "--format", "{{.Names}}\t{{.State}}"])
    return dict(line.split("\t") for line in listing.splitlines())


def container_state(container):
    return containers("name=" + container).get(container, "")


def inspect(container):
    """All that Docker knows of a container, empty when there is none."""
    found = json.loads(run(["docker", "container", "inspect", container], check=False) or "[]")
    return found[0] if found else {}


def inner_address(facts):
    """Where this server reaches the container."""
    return facts.get("NetworkSettings", {}).get("Networks", {}).get(NETWORK, {}).get("IPAddress")


def remove_container(container):
    """With the volumes that its image declares: nobody would ever find them again."""
    ok(["docker", "rm", "-f", "-v", container])


def stop_container(container, grace=20):
    ok(["docker", "stop", "-t", str(grace), container])


def logs_tail(container, lines=80):
    try:
        return subprocess.run(
            ["docker", "logs", "--tail", str(lines), container],
            stdin=subprocess.DEVNULL,
            stdout=subprocess.PIPE,
            stderr=subprocess.STDOUT,
            encoding="utf-8",
            errors="replace",
            timeout=30,
        ).stdout
    except (OSError, subprocess.SubprocessError):
        return ""
