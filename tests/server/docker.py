"""Plays Docker on a test server: containers are small web servers of this program, and Caddy is one that reads the
first lines of what its file says. README.md lists what an application's start command can ask for."""

# A deploy makes a dozen calls, and most of their time goes into starting Python: what few of them need is imported there.
import fcntl
import marshal
import os
import sys
import time

HOME = "/run/docker-stand-in"
WITH_VALUE = "--name --network --restart --label --env-file -e -v -w -p --log-driver --log-opt --add-host --filter"
WITH_VALUE = set((WITH_VALUE + " --format -t -f --tail --build-arg").split())


def path(kind, name):
    return "{}/{}/{}".format(HOME, kind, name.replace("/", "%"))


def load(kind, name):
    try:
        with open(path(kind, name), "rb") as file:
            return marshal.load(file)
    except FileNotFoundError:
        return None


def save(kind, name, content):
    os.makedirs(HOME + "/" + kind, exist_ok=True)
    fresh = "{}/{}.{}".format(HOME, os.getpid(), time.monotonic_ns())
    with open(fresh, "wb") as file:
        marshal.dump(content, file)
    os.replace(fresh, path(kind, name))


def forget(kind, name):
    try:
        os.unlink(path(kind, name))
    except FileNotFoundError:
        pass


def every(kind):
    names = os.listdir(HOME + "/" + kind) if os.path.isdir(HOME + "/" + kind) else []
    return filter(None, (load(kind, name.replace("%", "/")) for name in sorted(names)))


def fail(text, status=1):
    sys.stderr.write(text + "\n")
    sys.exit(status)


def options_of(args, several=("-e", "-v", "-p", "--label", "--log-opt")):
    """Options up to the first plain word, and what follows."""
    options = {name: [] for name in several}
    while args and args[0].startswith("-"):
        name = args.pop(0)
        value = args.pop(0) if name in WITH_VALUE else True
        if name in several:
            options[name].append(value)
        else:
            options[name] = value
    return options, args


# What containers do


def listen(address, port):
    import socket

    server = socket.socket()
    server.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    server.bind((address, port))
    server.listen(128)
    return server


def in_background(server, answer):
    """Serves on a socket that already listens, so that the caller finds it open."""
    pid = os.fork()
    if pid:
        server.close()
        return pid
    import http.server

    os.setsid()
    quiet = os.open(os.devnull, os.O_RDWR)
    for stream in range(3):
        os.dup2(quiet, stream)

    class Handler(http.server.BaseHTTPRequestHandler):
        def do_GET(self):
            status, text = answer(self.headers.get("host", "").split(":")[0], self.path)
            self.send_response(status)
            self.send_header("content-length", str(len(text)))
            self.end_headers()
            self.wfile.write(text)

    web = http.server.ThreadingHTTPServer(("", 0), Handler, bind_and_activate=False)
    web.socket.close()
    web.socket = server
    web.serve_forever()


def sites(text):
    """The blocks of a Caddyfile, by host."""
    import re

    found = {}
    for addresses, block in re.findall(r"(?m)^([^\s{][^{\n]*) \{\n((?:\t.*\n)*)\}", text):
        for address in addresses.split(", "):
            host = re.sub("^https?://", "", address)
            if host in found:
                fail("Error: adapting config using caddyfile: ambiguous site definition: " + host)
            found[host] = block
    return found


def caddyfile():
    with open("/srv/yelto/caddy/etc/Caddyfile") as file:
        text = file.read()
    for folder in ("global.d", "sites.d"):
        folder = "/srv/yelto/caddy/etc/" + folder
        for name in sorted(os.listdir(folder)):
            with open(os.path.join(folder, name)) as file:
                text += "\n" + file.read()
    return sites(text)


def proxy(host, wanted):
    import http.client
    import re

    block = load("routes", "caddy").get(host)
    if block is None:
        return 404, b""
    respond = re.search(r'respond "(.*)" (\d+)', block)
    if respond:
        return int(respond.group(2)), respond.group(1).encode()
    root = re.search(r"root \* /srv/sites/(.*)", block)
    if root:
        folder = "/srv/yelto/sites/" + root.group(1)
        for name in (wanted.lstrip("/") or "index.html", "index.html"):
            if os.path.isfile(os.path.join(folder, name)) and "/." not in "/" + name.replace(".well-known/", ""):
                with open(os.path.join(folder, name), "rb") as file:
                    return 200, file.read()
        return 404, b""
    closed = re.search(r"@closed \{\n\t\tpath (.*)", block)
    if closed and not wanted.startswith("/.well-known/"):
        import fnmatch
        import shlex

        if any(fnmatch.fnmatchcase(wanted, pattern) for pattern in shlex.split(closed.group(1))):
            return 404, b""
    name, port = re.search(r"reverse_proxy (.*):(\d+)", block).groups()
    target = load("containers", name)
    try:
        connection = http.client.HTTPConnection(target["address"], int(port), timeout=30)
        connection.request("GET", wanted)
        answer = connection.getresponse()
        return answer.status, answer.read()
    except (OSError, TypeError, http.client.HTTPException):
        return 502, b""


def new_address():
    """Each container has a loopback address of its own: they all listen on the same port."""
    with open(HOME + "/address", "a+") as file:
        fcntl.flock(file, fcntl.LOCK_EX)
        file.write("x")
        file.flush()
        number = file.tell()
    return "127.77.{}.{}".format(number // 250, number % 250 + 1)


def start(container):
    """As the start command of the image says."""
    words = container["does"].split()
    address = container["address"] = container["address"] or new_address()
    port = int(container["env"].get("PORT", 80))
    files = container.setdefault("files", {})
    if "counts" in words:
        files.update({"data/starts.db": files.get("data/starts.db", "") + "x", "node_modules/a.js": "x"})
    if "strays" in words:
        files.update({name: files.get(name, "") + "x" for name in ("/bot.db", "/root/.app/a.db", "/tmp/a")})
    container.update(state="running", restarts=0, pid=None, listens=[])
    container["logs"] += "{} starts\n".format(container["version"])
    others = (other for other in every("containers") if other["name"] != container["name"] and runs(other))
    app = container["labels"].get("yelto.app")
    if "alone" in words and any(other["labels"].get("yelto.app") == app for other in others):
        container.update(state="exited", logs="409: Conflict\n")
    elif "crash" in words:
        container.update(state="exited", logs=container["logs"] + "Error: so the test wants it\n")
    elif "relapse" in words:
        container.update(restarts=5)
    elif "localhost" in words:
        container["listens"] = [["0100007F", port]]
    elif "work" not in words:
        fixed = [int(word) for word in words if word.isdigit()]
        port = fixed[0] if fixed else port
        container["listens"] = [["00000000", port]]
        slow = "slow" in words
        import json

        text = json.dumps({"version": container["version"], "env": container["env"], "files": files}).encode()

        def answer(host, wanted):
            if "unloaded" in words:
                save("containers", container["name"], dict(container, state="exited", pid=None, logs="KeyError\n"))
                os._exit(1)
            if "strict" in words:
                raise ConnectionError
            if slow:
                time.sleep(1)
            if "fails" in words:
                return 500, b""
            file = container["source"] + wanted
            if "shares" in words and os.path.isfile(file):
                with open(file, "rb") as content:
                    return 200, content.read()
            return 200, text

        container["pid"] = in_background(listen(address, port), answer)


def runs(container):
    return container["state"] == "running"


def end(container):
    if container.get("pid"):
        try:
            os.kill(container["pid"], 9)
        except ProcessLookupError:
            pass
    container.update(state="exited", pid=None)


# The subcommands


def docker_run(args, begins=True):
    options, rest = options_of(args)
    image, command = rest[0], rest[1:]
    name = options["--name"]
    variables = [variable for variable in options["-e"]]
    if "--env-file" in options:
        with open(options["--env-file"], newline="\n") as file:
            variables = [line.rstrip("\r") for line in file.read().split("\n") if line] + variables
    # Of those named alone it takes the values from its own environment.
    variables = [each if "=" in each else each + "=" + os.environ[each] for each in variables]
    if "--rm" in options:
        os.chdir(options["-v"][0].split(":")[0])
        env = dict(variable.split("=", 1) for variable in variables)
        os.execvpe(command[0], command, dict(os.environ, **env))
    if load("containers", name):
        fail('Conflict. The container name "/{}" is already in use'.format(name), 125)
    labels = dict(label.split("=", 1) for label in options["--label"])
    container = {"name": name, "image": image, "labels": labels, "hosts": options.get("--add-host"), "logs": ""}
    container.update(env=dict(variable.split("=", 1) for variable in variables), address="")
    built = load("images", image)
    if image.startswith("caddy:"):
        save("routes", "caddy", caddyfile())
        try:
            container.update(pid=in_background(listen("", 80), proxy), state="running")
        except OSError:
            save("containers", name, dict(container, state="created"))
            fail("Bind for 0.0.0.0:80 failed: port is already allocated", 125)
    elif built:
        container.update(does=built["does"], version=built["version"], source=built["source"], state="created")
        if begins:
            start(container)
    elif image.startswith(("postgres:", "redis:")):
        container.update(state="running")
    else:
        fail("Unable to find image '{}' locally".format(image), 125)
    save("containers", name, container)
    print("0123456789ab")


def docker_build(args):
    options, rest = options_of(args)
    with open(options["-f"]) as file:
        steps = file.read().strip().splitlines()
    for number, step in enumerate(steps):
        print("Step {}/{} : {}".format(number + 1, len(steps), step))
    does = steps[-1]
    version = os.path.join(rest[0], "version")
    text = open(version).read().strip() if os.path.exists(version) else ""
    if "unbuildable" in does:
        print("npm error: so the test wants it")
        sys.exit(1)
    does = does.translate(dict.fromkeys(map(ord, '",]'), " "))
    save("images", options["-t"], {"name": options["-t"], "does": does, "version": text, "source": rest[0]})
    print("Successfully built")


def docker_exec(args):
    options, rest = options_of(args)
    container, command = load("containers", rest[0]), rest[1:]
    if not container or not runs(container):
        fail("Error: No such container: " + rest[0])
    if command[0] == "caddy":
        save("routes", "caddy", caddyfile())
    elif command[0] == "cat":
        print("  sl  local_address rem_address   st")
        for address, port in container["listens"]:
            print("   0: {}:{:04X} 00000000:0000 0A".format(address, port))
        own = "".join("{:02X}".format(int(part)) for part in reversed(container["address"].split(".")))
        with open("/proc/net/tcp") as file:
            print("".join(line for line in file if own + ":" in line[:20] and line.split()[3] == "01"))
    elif command[0] == "redis-cli":
        print("PONG")
    elif command[0] == "sh":
        given = {name: os.environ[name] for name in options["-e"]}
        env = dict(container["env"], PATH=os.environ["PATH"], **given)
        # As with the real one, the command outlives its client.
        sys.exit(os.spawnvpe(os.P_WAIT, command[0], command, env))


def docker_ps(args):
    options, _ = options_of(args)
    if "-q" in options:
        return print("".join(container["name"] + "\n" for container in every("containers") if runs(container)), end="")
    key, wanted = options["--filter"].split("=", 1)
    label, _, value = wanted.partition("=")
    for container in every("containers"):
        labels = container["labels"]
        if wanted in container["name"] if key == "name" else labels.get(label, "") == (value or labels.get(label)):
            print("{name}\t{state}".format(**container))


def docker_inspect(args):
    container = load("containers", args[0])
    if not container:
        print("[]")
        sys.exit(1)
    network = {"yelto": {"IPAddress": container["address"]}}
    facts = {
        "State": {"Status": container["state"]},
        "Config": {"WorkingDir": "/app"},
        "RestartCount": container.get("restarts", 0),
        "HostConfig": {"ExtraHosts": [container["hosts"]]},
        "NetworkSettings": {"Networks": network},
    }
    import json

    print(json.dumps([facts]))


def docker_rm(args):
    container = load("containers", args[-1])
    if not container:
        fail("Error: No such container: " + args[-1])
    end(container)
    forget("containers", args[-1])


def docker_again(args):
    container = load("containers", args[-1])
    end(container)
    start(container)
    save("containers", args[-1], container)


def docker_start(args):
    if not runs(load("containers", args[-1])):
        docker_again(args)


def docker_stop(args):
    container = load("containers", args[-1])
    if runs(container) and "counts" in container.get("does", ""):
        container["files"]["data/ends.db"] = container["files"].get("data/ends.db", "") + "x"
    end(container)
    save("containers", args[-1], container)


def docker_rename(args):
    container = load("containers", args[0])
    save("containers", args[1], dict(container, name=args[1]))
    forget("containers", args[0])


def docker_diff(args):
    files = load("containers", args[-1]).get("files", {})
    for name in files:
        print("A " + os.path.join("/app", name))
    # The project came with it, and the program has closed its database.
    if files and "data/starts.db-wal" not in files:
        print("D /app/data/starts.db-wal")


def docker_cp(args):
    import io
    import tarfile

    source, target = args[-2:]
    if target == "-":
        container, place = source.split(":")
        with tarfile.open(fileobj=sys.stdout.buffer, mode="w|") as archive:
            for name, text in load("containers", container)["files"].items():
                path = os.path.join("/app", name)
                if not (path + "/").startswith(place + "/"):
                    continue
                entry = tarfile.TarInfo(os.path.relpath(path, os.path.dirname(place)))
                entry.size = len(text)
                archive.addfile(entry, io.BytesIO(text.encode()))
        return
    name, folder = target.split(":")
    container = load("containers", name)
    with tarfile.open(fileobj=sys.stdin.buffer, mode="r|") as archive:
        texts = {os.path.join(folder, entry.name): archive.extractfile(entry).read().decode() for entry in archive}
    container["files"] = {path[len("/app/") :] if path.startswith("/app/") else path: texts[path] for path in texts}
    save("containers", container["name"], container)


def docker_images(args):
    for image in every("images"):
        if image["name"].startswith(args[0] + ":"):
            print(image["name"])


def docker_image(args):
    if args[0] == "inspect" and not load("images", args[1]):
        fail("Error: No such image: " + args[1])


COMMANDS = {
    "run": docker_run,
    "create": lambda args: docker_run(args, begins=False),
    "rename": docker_rename,
    "diff": docker_diff,
    "cp": docker_cp,
    "build": docker_build,
    "exec": docker_exec,
    "ps": docker_ps,
    "container": lambda args: docker_inspect(args[1:]),
    "rm": docker_rm,
    "restart": docker_again,
    "start": docker_start,
    "stop": docker_stop,
    "images": docker_images,
    "image": docker_image,
    "rmi": lambda args: forget("images", args[-1]),
    "logs": lambda args: print((load("containers", args[-1]) or {}).get("logs", ""), end=""),
    "network": lambda args: None,
    "builder": lambda args: None,
    "info": lambda args: None,
}


def main():
    os.makedirs(HOME, exist_ok=True)
    args = sys.argv[1:]
    line = " ".join(args)
    with open(HOME + "/calls", "a") as file:
        file.write(line.replace("\n", " ") + "\n")
    try:
        with open(HOME + "/fault") as file:
            when, says = file.read().split("\n")
    except FileNotFoundError:
        pass
    else:
        import re

        if re.search(when, line):
            fail(says)
    COMMANDS[args[0]](args[1:])
