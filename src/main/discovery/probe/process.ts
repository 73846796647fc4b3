import { fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { settledWithin } from '#shared/async'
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
    const leave = () => child.connected && child.disconnect()
    const late = AbortSignal.timeout(LONGEST_MS)
    const either = AbortSignal.any([signal, late])
    either.addEventListener('abort', leave, { once: true })
    try {
      child.send(request)
      const answered = once(child, 'message') as Promise<[ProbeAnswer]>
      const [answer] = await Promise.race([answered, exited.then(() => [{ error: 'probe_exit' }] as const)])
      if ('error' in answer) throw new Error(answer.error)
      return answer.result
    } finally {
      either.removeEventListener('abort', leave)
      await settledWithin(exited, END_MS)
      if (child.exitCode === null && child.pid) await platform.killProcessTree(child.pid)
    }
  }
