import { type Place, startProgram } from '#main/base/processes'
import { codexMayEnd, codexTakesSessionsIn } from '#main/programs/sessions'
import { objectOrEmpty, withDeadline } from '#shared/base'
import { type Fields, firstText } from '../fields.ts'
import { startupErrorText } from '../program.ts'

const REQUEST_TIMEOUT_MS = 30_000

/** The server may have done what it was asked. */
export class NoAnswer extends Error {}

/** A notification of the server, or with an id its request. The id goes back as it came: a number or a text. */
export interface ServerMessage {
  id?: unknown
  method: string
  params: Fields
}

interface Listeners {
  onMessage(message: ServerMessage): void
  /** Not after `kill`. */
  onExit(reason: string): void
}

export type Connection = ReturnType<typeof connect>

/** One run of `codex app-server`: requests and their answers as lines of JSON. */
export function connect(path: string, args: string[], place: Place, { onMessage, onExit }: Listeners) {
  const program = startProgram(path, args, place)
  const waiting = new Map<unknown, { resolve(result: Fields): void; reject(error: Error): void }>()
  let lastId = 0
  let closedBy: string | undefined
  let hasSpoken = false

  function close(reason: string) {
    closedBy = reason
    for (const { reject } of waiting.values()) reject(new Error(reason))
  }

  program.onMessage(({ id, method, params, result, error }) => {
    hasSpoken = true
    if (closedBy) return
    if (typeof method === 'string') onMessage({ id: id ?? undefined, method, params: objectOrEmpty(params) })
    else if (error) waiting.get(id)?.reject(new Error(firstText(objectOrEmpty(error).message, JSON.stringify(error))))
    else waiting.get(id)?.resolve(objectOrEmpty(result))
  })
  void program.exited.then(({ code, stderr }) => {
    if (closedBy) return
    const reason = startupErrorText(code, stderr, 'Codex')
    close(reason)
    onExit(reason)
  })

  return {
    exited: program.exited,
    open: () => !closedBy,
    write: (message: object) => !closedBy && program.write(message),

    async request(method: string, params: object): Promise<Fields> {
      if (closedBy) throw new Error(closedBy)
      const id = ++lastId
      const answer = new Promise<Fields>((resolve, reject) => waiting.set(id, { resolve, reject }))
      // A program whose input is closed is about to end, and its exit tells the reason.
      const written = program.write({ id, method, params })
      return withDeadline(answer, REQUEST_TIMEOUT_MS, () => {
        throw new NoAnswer(written ? `Codex: таймаут ${method}` : 'Codex: канал ввода закрыт')
      }).finally(() => waiting.delete(id))
    },

    kill() {
      close('Codex остановлен')
      // Once it has spoken it may be at work, which has to stop now.
      if (!hasSpoken && codexTakesSessionsIn(place.env)) void codexMayEnd(place.env).then(() => program.kill())
      else program.kill()
    },
  }
}
