/** An application started from inside Claude Code must not pass its session on to the agents that it starts. */
const SESSION_MARKERS = new Set([
  'CLAUDECODE',
  'CLAUDE_CODE_CHILD_SESSION',
  'CLAUDE_CODE_SESSION_ID',
  'CLAUDE_PID',
  'CLAUDE_CODE_ENTRYPOINT',
  'CLAUDE_EFFORT',
  'AI_AGENT',
])

export function stripSessionMarkers(env: NodeJS.ProcessEnv = process.env) {
  const found = Object.keys(env).filter((name) => SESSION_MARKERS.has(name.toUpperCase()))
  for (const name of found) delete env[name]
  if (found.length > 0) {
    console.error(`[env] YeltoCode запущен из-под Claude Code — сняты маркеры вложенной сессии: ${found.join(', ')}`)
  }
}
