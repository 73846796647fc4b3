import { randomUUID } from 'node:crypto'
import { type Exit, type Place, startProgram } from '#main/base/processes'
import { objectOrEmpty, withDeadline } from '#shared/base'
import type { KillReason } from '../../engine.ts'
import type { Fields } from '../fields.ts'
import { notFoundText } from '../program.ts'

const CONTROL_TIMEOUT_MS = 5000
/** The time between closing its input and the kill, in which the program finishes its transcript. */
const EXIT_GRACE_MS = 3000
const SHORTER_GRACE_MS = new Map([
  ['stop', 0],
  ['shutdown', 1000],
])
const EXIT_TEXT_LENGTH = 400

interface Reply {
  /** The program has done it, and said so in time. */
  confirmed: boolean
  /** the code of a refusal; older versions give none */
  error?: unknown
  /** what the program was asked for */
  answer?: unknown
}
const UNCONFIRMED: Reply = { confirmed: false }

export type ClaudeProcess = ReturnType<typeof startClaude>

/** One run of Claude Code. The answers to control requests end here; every other message goes to `onMessage`. */
export function startClaude(path: string, args: string[], place: Place, onMessage: (message: Fields) => void) {
  const program = startProgram(path, args, place)
  const waiting = new Map<unknown, (reply: Reply) => void>()
  let killed = false

  program.onMessage((message) => {
    if (message.type !== 'control_response') return onMessage(message)
    const { request_id, subtype, error_code, response } = objectOrEmpty(message.response)
    waiting.get(request_id)?.({ confirmed: subtype !== 'error', error: error_code, answer: response })
  })
  void program.exited.then(() => {
    for (const answer of waiting.values()) answer(UNCONFIRMED)
  })

  async function control(
    subtype: 'initialize' | 'interrupt' | 'set_model' | 'set_permission_mode' | 'get_settings',
    parameters?: Fields,
    timeoutMs = CONTROL_TIMEOUT_MS,
  ): Promise<Reply> {
    const request_id = `yelto-${randomUUID()}`
    if (!program.write({ type: 'control_request', request_id, request: { subtype, ...parameters } })) return UNCONFIRMED
    const answer = new Promise<Reply>((resolve) => waiting.set(request_id, resolve))
    return withDeadline(answer, timeoutMs, () => UNCONFIRMED).finally(() => waiting.delete(request_id))
  }

  return {
    exited: program.exited,
    write: program.write,
    /** The program was told to end and takes no more turns. */
    killed: () => killed,
    control,

    kill(reason: KillReason, inTurn: boolean) {
      killed = true
      // It takes a closed input for a refusal of what it asks, and goes on with its turn.
      if (inTurn) void control('interrupt').then(() => program.closeInput())
      else program.closeInput()
      program.kill(SHORTER_GRACE_MS.get(reason) ?? EXIT_GRACE_MS)
    },
  }
}

export function exitError({ code, stderr }: Exit): string {
  const lines = stderr.split('\n').map((line) => line.trim())
  const tail = lines.filter(Boolean).slice(-3).join(' ').slice(0, EXIT_TEXT_LENGTH)
  const silent = code === null ? 'процесс claude завершился' : `claude завершился с кодом ${code}`
  return notFoundText('claude', code, tail) ?? (tail || silent)
}
