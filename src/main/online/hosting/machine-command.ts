import { PassThrough } from 'node:stream'
import { shellWord } from '#shared/platform'
import type { SshResult } from './ssh/run.ts'

// A command on the machine itself. Its own exit status travels in the output, because ssh has one status for its own
// failures; and it ends when the connection does, because ssh would leave it running.

const MARK = 'YELTO_EXIT'
export const LAST_LINE = new RegExp(`^${MARK} \\d+$`)

export const machineCommand = (command: string, seconds: number): string =>
  [
    '{',
    `timeout -k 5 ${seconds} sh -c ${shellWord(command)} </dev/null 2>&1 &`,
    'run=$!',
    'exec 3<&0',
    '( cat <&3; kill $run ) >/dev/null 2>&1 &',
    'guard=$!',
    'wait $run',
    // Root's shell may be zsh, which keeps the names `status` and `watch` for itself.
    'ended=$?',
    'kill $guard 2>/dev/null',
    `printf '\\n${MARK} %s\\n' $ended`,
    // What the command has left running may go on writing when nobody listens any more.
    '} | { cat; cat >/dev/null; }',
  ].join('\n')

/** Kept open for as long as the command may run. */
export const openInput = () => new PassThrough()

/**
 * The command's own output and status; no status when the connection's other end did not tell it. What the command left
 * running may write after that.
 */
export function machineOutcome({ stdout, stderr, code }: SshResult): { output: string; exitCode: number } {
  const [, before, status, after] = new RegExp(`^([^]*)\\n${MARK} (\\d+)\\n([^]*)$`).exec(stdout) ?? []
  if (before === undefined) return { output: stdout + stderr, exitCode: code }
  return { output: before + after + stderr, exitCode: Number(status) }
}
