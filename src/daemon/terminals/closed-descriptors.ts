import { existsSync } from 'node:fs'
import type { PtySpawnSpec } from './spec.ts'

const BASH = '/bin/bash'

// The wrapper shell must neither read the user's start-up files nor warn about the locale.
const START = `for fd in /proc/self/fd/*; do fd=\${fd##*/}; ((fd > 2)) && eval "exec $fd>&-"; done
{ if [[ $1 ]]; then LC_ALL=$1; else unset LC_ALL; fi; } 2>/dev/null
shift
exec -- "$@"`

/**
 * On Linux node-pty lets every program inherit the terminals of all panes before it. They would stay open after the
 * death of this process, and with them the programs of those panes. A shell closes them and then execs the program.
 */
export function withClosedDescriptors(spec: PtySpawnSpec): PtySpawnSpec {
  if (process.platform !== 'linux' || !existsSync(BASH)) return spec
  const { file, args, env } = spec
  return {
    ...spec,
    file: BASH,
    args: ['-pc', START, 'start', env.LC_ALL ?? '', file, ...args],
    env: { ...env, LC_ALL: 'C' },
  }
}
