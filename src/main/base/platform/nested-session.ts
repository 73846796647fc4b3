import { isInside } from '#shared/platform'
import { globalPath, profilesDir } from './data-roots.ts'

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
const HOMES = ['CLAUDE_CONFIG_DIR', 'CODEX_HOME', 'XDG_DATA_HOME']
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
  for (const name of HOMES) {
    const home = env[name]
    if (home && given.some((folder) => isInside(folder, home))) delete env[name]
  }
  if (EMPTIED_KEYS.every((name) => env[name] === '')) {
    for (const name of [...EMPTIED_KEYS, 'CLAUDE_CODE_OAUTH_TOKEN']) delete env[name]
  }
}
