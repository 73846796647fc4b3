import { fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { settledWithin, timeLimit } from '#shared/base'
import { platform } from '#shared/platform'
import type { ProbeRequest, ProbeResult } from './probe.ts'
import type { ProbeAnswer } from './program.ts'

/** The program's own time limit, and as much again for a server that holds it up. */
const LONGEST_MS = 60_000
const END_MS = 5000

export type Probe = (request: ProbeRequest, signal: AbortSignal) => Promise<ProbeResult>

/** `dist`: where the built programs are. The signal ends the server too. */
export const createProbe =
  (dist: string): Probe =>
  async (request, signal) => {
    signal.throwIfAborted()
    const child = fork(join(dist, 'mcp-probe.js'), [], { execArgv: [], stdio: ['ignore', 'ignore', 'ignore', 'ipc'] })
    const exited = once(child, 'exit')
    const late = timeLimit(LONGEST_MS)
    // Once disconnected, the probe ends by itself, unless the server holds it up.
    const left = once(AbortSignal.any([signal, late]), 'abort').then(() => child.connected && child.disconnect())
    try {
      child.send(request)
      const answered = once(child, 'message') as Promise<[ProbeAnswer]>
      const unanswered = Promise.race([exited, left]).then(() => [{ error: 'probe_exit' }] as const)
      const [answer] = await Promise.race([answered, unanswered])
      if ('error' in answer) throw new Error(answer.error)
      return answer.result
    } finally {
      await settledWithin(exited, END_MS)
      if (child.exitCode === null && child.pid) await platform.killProcessTree(child.pid)
    }
  }
