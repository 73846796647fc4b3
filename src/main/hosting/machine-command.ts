import { PassThrough } from 'node:stream'
import { shellWord } from '#shared/platform'
import type { SshResult } from './ssh/run.ts'

// A command on the machine itself. Its own exit status travels in the output, because ssh has one status for its own
// failures; and it ends when the connection does, because ssh would leave it running.

const MARK = 'YELTO_EXIT'

export const machineCommand = (command: string, seconds: number): string =>
  [
    `timeout -k 5 ${seconds} sh -c ${shellWord(command)} </dev/null 2>&1 &`,
    'run=$!',
    'exec 3<&0',
    '( cat <&3; kill $run ) >/dev/null 2>&1 &',
    'watch=$!',
    'wait $run',
    'status=$?',
    'kill $watch 2>/dev/null',
    `printf '\\n${MARK} %s' $status`,
  ].join('\n')

/** Kept open for as long as the command may run. */
export const openInput = () => new PassThrough()

/** The command's own output and status; no status when the connection's other end did not tell it. */
export function machineOutcome({ stdout, stderr, code }: SshResult): { output: string; exitCode: number } {
  const at = stdout.lastIndexOf(`\n${MARK} `)
  if (at < 0) return { output: stdout + stderr, exitCode: code }
  return { output: stdout.slice(0, at) + stderr, exitCode: Number(stdout.slice(at + MARK.length + 2)) }
}
