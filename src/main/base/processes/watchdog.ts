import { spawn } from 'node:child_process'
import type { Socket } from 'node:net'

/**
 * Waits for a line. When its input ends without one, the application is gone: the program and all below it are asked
 * to end, and killed a moment later. The tree is listed first, because tools run in sessions of their own.
 */
const SCRIPT = `read -r line && exit
tree=$(ps -A -o pid=,ppid= | awk -v root="$1" '
  { parent[$1] = $2 }
  END { for (pid in parent) { up = pid; for (n = 0; n < 99 && up != root; n++) up = parent[up]; if (up == root) print pid } }')
kill -s TERM -- "-$1" $tree
sleep 1
kill -s KILL -- "-$1" $tree`

/**
 * Sees to it that the leader of a process group does not outlive this process, however that ends. Closed pipes are not
 * enough: Claude Code finishes its turn without them, and OpenCode's server runs for ever. Answers the release.
 */
export function endWithApplication(pid: number): () => void {
  const watchdog = spawn('/bin/sh', ['-c', SCRIPT, 'yelto-watchdog', String(pid)], {
    cwd: '/',
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  watchdog.on('error', (error) => console.warn('[programs] сторож процесса не запустился:', error))
  // Absent when the start has failed for lack of file handles.
  const input = watchdog.stdin as Socket | null
  input?.on('error', () => {}).unref() // somebody has ended it; the program works without it
  watchdog.unref()
  return () => input?.end('\n')
}
