# Published applications, as the user sees them.

from .containers import containers
from .state import CONFIG, app_path, published_apps, read_json
from .variables import published_variables


def container_name(name, release):
    return "yelto-{}-{}".format(name, release)


def state_of(record, states):
    if record.get("stopped"):
        return "stopped"
    if record["kind"] == "static":
        return "running"
    return states.get(container_name(record["name"], record["release"]), "missing")


def address_of(record, settings):
    domain = settings.get("domain")
    if record["kind"] == "worker" or not domain:
        return None
    return "{}://{}.{}".format("http" if settings.get("tls") == "off" else "https", record["name"], domain)


def hosted_apps(records):
    states = containers("label=yelto.app")
    settings = read_json(CONFIG, {})
    return [
        {
            "name": record["name"],
            "kind": record["kind"],
            "runtime": record["runtime"],
            "state": state_of(record, states),
            "url": address_of(record, settings),
            "domains": record["domains"],
            "release": record["release"],
            "port": record.get("port"),
            "updatedAt": record["updatedAt"],
            "previous": record.get("previous"),
            "source": record.get("source"),
            "publishedVariables": published_variables(record["name"]),
            "addons": sorted(read_json(app_path(record["name"], "addons.json"), {})),
        }
        for record in records
    ]


def hosted_app(record):
    return hosted_apps([record])[0]


def list_apps():
    return hosted_apps(published_apps())
