import { readFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { isInside, namesIn } from '#shared/platform'
import { isHarnessId } from '#shared/programs/harness'
import { globalPath, profilesDir } from './data-roots.ts'
import { HOME_VARIABLES } from './shell-homes.ts'

/** Set by agent programs for what they start; a program that finds them takes itself for a part of that session. */
const MARKERS = [
  'CLAUDECODE',
  'CLAUDE_CODE_CHILD_SESSION',
  'CLAUDE_CODE_SESSION_ID',
  'CLAUDE_PID',
  'CLAUDE_CODE_ENTRYPOINT',
  'CLAUDE_EFFORT',
  'AI_AGENT',
]

/** Removes the markers from the environment and answers which there were. */
export function stripNestedSessionMarkers(env: Record<string, string | undefined>): string[] {
  const found = Object.keys(env).filter((name) => MARKERS.includes(name.toUpperCase()))
  for (const name of found) delete env[name]
  return found
}

/** By these a pane's program is known. */
const OF_PANES = [
  'YELTO_PANE_ID',
  'YELTO_WORKSPACE_ID',
  'YELTO_CONTROL_FILE',
  'YELTO_TITLE_CMD',
  'YELTO_BROWSER_TOKEN',
  'YELTO_SPAWN_ID',
]
/** A further account of Claude Code is a token, with the keys emptied. */
const EMPTIED_KEYS = ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN']

/**
 * The application may be started in a pane, or in a tmux or an editor that was begun in one and has outlived it. Its main
 * profile would work in that pane's homes and account, and what it starts would be ended as left over from the pane.
 */
export function leavePane(env: Record<string, string | undefined>): void {
  if (!env.YELTO_PANE_ID) return
  for (const name of OF_PANES) delete env[name]
  const given = [profilesDir(), globalPath('accounts')]
  for (const name of HOME_VARIABLES) {
    const home = env[name]
    if (home && given.some((folder) => isInside(folder, home))) delete env[name]
  }
  if (EMPTIED_KEYS.every((name) => env[name] === '')) {
    for (const name of [...EMPTIED_KEYS, 'CLAUDE_CODE_OAUTH_TOKEN']) delete env[name]
  }
}

/** What npm sets for each script that it runs, whatever the user has chosen. */
const OF_SCRIPTS =
  /^(?:npm_(?!config_)|INIT_CWD$|npm_config_(?:(?:global_|local_)?prefix|globalconfig|node_gyp|npm_version|user_agent)$)/

/** The variables in which npm hands on what stands in this file. */
function settingsIn(npmrc: string): string[] {
  try {
    const names = readFileSync(npmrc, 'utf8').matchAll(/^\s*([\w-]+)\s*=/gm)
    return [...names].map(([, name = '']) => `npm_config_${name.replaceAll('-', '_').toLowerCase()}`)
  } catch {
    return [] // there is none
  }
}

/**
 * `npm start` leaves its own settings and the programs of our folder in the environment. In a pane they would count more
 * than what the user's project says.
 */
export function leaveNpm(env: Record<string, string | undefined>): void {
  const { npm_package_json: ours, npm_node_execpath: node } = env
  if (!ours) return
  const isOurs = (folder: string) =>
    /[\\/]node-gyp-bin$/.test(folder) ||
    (/[\\/]node_modules[\\/]\.bin$/.test(folder) && isInside(dirname(dirname(folder)), ours))
  const withoutOurs = (path = '') => path.split(delimiter).filter((folder) => !isOurs(folder))
  const { npm_config_userconfig: ofUser = '', npm_config_globalconfig: ofAll = '' } = env
  const usual = join(env.npm_config_global_prefix ?? '', 'etc', 'npmrc')
  // The user's own, and those that a company has set for the whole computer.
  const settings = new Set([ofUser, ofAll].flatMap(settingsIn))
  if (env.NODE === node) delete env.NODE
  // Npm's word for a user who has chosen none: git would open his system's editor, and not this one.
  if (env.EDITOR === 'vi') delete env.EDITOR
  for (const name of Object.keys(env)) {
    if (/^path$/i.test(name)) env[name] = withoutOurs(env[name]).join(delimiter)
    else if (OF_SCRIPTS.test(name) || settings.has(name)) delete env[name]
  }
  // The company has put them elsewhere, where npm finds them only by this variable.
  if (ofAll && ofAll !== usual) env.npm_config_globalconfig = ofAll
}

/**
 * A new shell of an nvm user goes on with the Node.js that it finds in its PATH. So the one that he has chosen to start the
 * application, which needs a new one, would take the place of his default one in every project. It stays where he has
 * installed agent programs with it. Otherwise `prepareEnvironment` adds it behind that of his shells, if they have any.
 */
export function leaveNvm(env: Record<string, string | undefined>): void {
  const { NVM_BIN: chosen, PATH: path = '' } = env
  if (!chosen || namesIn(chosen).some(isHarnessId)) return
  env.PATH = path
    .split(delimiter)
    .filter((folder) => folder !== chosen)
    .join(delimiter)
}

/**
 * By these a program knows the terminal that it runs in, and Claude Code the editor whose open file it is to read. Not so
 * tmux and its like: the start files of some users open one wherever they find none, which would take in every agent.
 */
const OF_TERMINALS = new RegExp(
  `^(?:${[
    'TERM_(?:PROGRAM|PROGRAM_VERSION|SESSION_ID)',
    'LC_TERMINAL(?:_VERSION)?',
    '(?:VTE|XTERM|KONSOLE)_VERSION',
    '(?:ITERM|KONSOLE_DBUS|GNOME_TERMINAL|ALACRITTY|GHOSTTY)_\\w+',
    'KITTY_(?:WINDOW_ID|PID|LISTEN_ON|PUBLIC_KEY|INSTALLATION_DIR)',
    'WEZTERM_(?:PANE|UNIX_SOCKET)',
    'TERMINAL_EMULATOR|TERMINATOR_UUID|TILIX_ID|WINDOWID',
    'CLAUDE_CODE_SSE_PORT|ENABLE_IDE_INTEGRATION|CURSOR_TRACE_ID',
    'GPG_TTY', // there the password of a key for signatures would be asked for
  ].join('|')})$`,
)

/** A pane is another terminal than the one from which the application was started. */
export function leaveTerminal(env: Record<string, string | undefined>): void {
  for (const name of Object.keys(env)) if (OF_TERMINALS.test(name)) delete env[name]
}
