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
