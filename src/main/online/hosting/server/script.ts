// The program that runs on the user's servers. It arrives there as one file, and is written here as modules in `host`.
import { sha256 } from '#shared/platform'
import addons from './host/addons.py?raw'
import apps from './host/apps.py?raw'
import backends from './host/backends.py?raw'
import commands from './host/commands.py?raw'
import containers from './host/containers.py?raw'
import django from './host/django.py?raw'
import environment from './host/environment.py?raw'
import execute from './host/execute.py?raw'
import exposed from './host/exposed.py?raw'
import main from './host/main.py?raw'
import named from './host/named.py?raw'
import output from './host/output.py?raw'
import power from './host/power.py?raw'
import projects from './host/projects.py?raw'
import proxy from './host/proxy.py?raw'
import releases from './host/releases.py?raw'
import reports from './host/reports.py?raw'
import setup from './host/setup.py?raw'
import sites from './host/sites.py?raw'
import starting from './host/starting.py?raw'
import state from './host/state.py?raw'
import upload from './host/upload.py?raw'
import variables from './host/variables.py?raw'
import written from './host/written.py?raw'

/** Lowest first: a constant of one module may be made from those before it. */
const MODULES = [
  output,
  state,
  variables,
  commands,
  containers,
  apps,
  proxy,
  written,
  django,
  starting,
  addons,
  environment,
  projects,
  named,
  backends,
  upload,
  sites,
  exposed,
  releases,
  power,
  reports,
  setup,
  execute,
  main,
]

const OWN_IMPORT = /^from \.\w+ import .+\n/gm
const IMPORT = /^import \w+\n/gm

/** In one file all names are at hand, so the modules' imports of each other fall away. */
function join(modules: string[]) {
  const imports = new Set(modules.flatMap((module) => module.match(IMPORT) ?? []))
  const bodies = modules.map((module) =>
    module
      .replace(OWN_IMPORT, '')
      .replace(IMPORT, '')
      .replace(/\n{4,}/g, '\n\n\n'),
  )
  return ['#!/usr/bin/env python3\n', ...[...imports].sort(), '\n', bodies.join('\n\n')].join('')
}

export const RUNTIME_SCRIPT = join(MODULES)
/** Programs on servers are replaced when theirs is another one. */
export const RUNTIME_VERSION = Number(/^VERSION = (\d+)$/m.exec(RUNTIME_SCRIPT)?.[1])

const FOLDER = '/usr/local/lib/yelto-host'

/**
 * Installs the script, which arrives at the standard input, and answers YELTO_INSTALLED. Half a script, after a broken
 * connection, never gets into place: its version would be right, and no later run would replace it.
 */
export const INSTALL_COMMAND = [
  'set -e',
  `command -v python3 >/dev/null 2>&1 || { apt-get update -q </dev/null >/dev/null && DEBIAN_FRONTEND=noninteractive apt-get install -y -q python3 </dev/null >/dev/null; }`,
  // The line above fails without ending the command.
  'command -v python3 >/dev/null',
  `install -d -m 755 ${FOLDER}`,
  `script=$(mktemp ${FOLDER}/.yelto-host.XXXXXX)`,
  `trap 'rm -f "$script"' EXIT`,
  'cat > "$script"',
  `echo "${sha256(RUNTIME_SCRIPT)}  $script" | sha256sum -c --status`,
  'chmod 755 "$script"',
  `mv -f "$script" ${FOLDER}/yelto-host.py`,
  `printf %s ${RUNTIME_VERSION} > ${FOLDER}/VERSION`,
  `ln -sf ${FOLDER}/yelto-host.py /usr/local/bin/yelto-host`,
  'echo YELTO_INSTALLED',
].join('\n')
