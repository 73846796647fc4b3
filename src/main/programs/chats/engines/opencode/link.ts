import { isDeepStrictEqual } from 'node:util'
import { idOrNothing, objectOrEmpty, onlyObjects, settledWithin } from '#shared/base'
import { programFailure } from '#shared/programs/harness'
import type { ChatEngineConfig } from '../../engine.ts'
import type { Fields } from '../fields.ts'
import { type Client, Refusal } from './client.ts'
import { permissionRules } from './environment.ts'
import { removeLeftovers } from './leftovers.ts'
import { prohibitions } from './prohibitions.ts'
import { type ManagedServerHandle, startManagedServer } from './server.ts'

const SEEN_EVENTS_KEPT = 20_000
/** A server that dies breaks its stream a moment before its exit is reported. */
const EXIT_NOTICE_MS = 300

interface Listeners {
  /** `own` is false for the session of a helper agent that the chat's session has started. */
  onEvent(type: unknown, properties: Fields, own: boolean): void
  /** The stream is gone while the server runs on. */
  onStreamLost(how: 'ended' | 'broken'): void
  onExit(): void
}

/** The session that the server has by this id; nothing when it has lost it. */
const existing = (client: Client, sessionId: string) =>
  client.getSession(sessionId).catch((error: Error) => {
    if (!(error instanceof Refusal) || programFailure(error.message, Date.now())?.kind !== 'session') throw error
    return undefined
  })

async function openSession(client: Client, config: ChatEngineConfig): Promise<string> {
  const { sessionId, readOnly, restoreSession } = config
  const permission = [...permissionRules(readOnly), ...(await prohibitions(config))]
  const found = sessionId ? await existing(client, sessionId) : undefined
  const known = found ? sessionId : await restoreSession?.()
  if (known) {
    // A session that we have written has none of ours yet, and the user may have forbidden more since, or less. OpenCode
    // adds them to the older ones, and the last that matches holds.
    const last = onlyObjects(found?.permission).slice(-permission.length)
    if (!isDeepStrictEqual(last, permission)) await client.updateSession(known, { permission })
    return known
  }
  const id = idOrNothing((await client.createSession({ title: 'YeltoCode', permission })).id)
  if (!id) throw new Error('OpenCode не создал сессию')
  return id
}

export type Link = ReturnType<typeof createLink>

/** One server with the chat's session in it and the stream of its events. No listener is called after `close`. */
export function createLink(config: ChatEngineConfig, { onEvent, onStreamLost, onExit }: Listeners) {
  const life = new AbortController()
  const seen = new Set<unknown>()
  let sessionId = ''
  let server: ManagedServerHandle | undefined
  let listening = false

  const close = () => life.abort(new Error('Запуск OpenCode отменён'))
  const closed = () => life.signal.aborted

  function take({ id, type, properties }: Fields) {
    if (closed() || seen.has(id)) return
    if (id) seen.add(id)
    if (seen.size > SEEN_EVENTS_KEPT) seen.delete(seen.values().next().value)
    const fields = objectOrEmpty(properties)
    // The server is the chat's own. A helper may be older than it: an agent goes on with those that it has had.
    if (fields.sessionID) onEvent(type, fields, fields.sessionID === sessionId)
  }

  async function listen({ client, exited }: ManagedServerHandle) {
    const stream = await client.subscribe(take)
    listening = true
    void stream.closed.then(async (how) => {
      listening = false
      await settledWithin(exited, EXIT_NOTICE_MS)
      if (!closed() && !listening) onStreamLost(how)
    })
  }

  const starting = startManagedServer(config, life.signal)
  /** The end of the server, also of one that never came up. */
  const exited = starting.then((started) => started.exited).catch(() => {})

  return {
    close,
    exited,
    closed,
    alive: () => Boolean(server) && !closed(),
    listening: () => listening,

    /** Brings up what is missing for a turn. A failure closes the link. `afterFailure`: the last turn did not end well. */
    async ready(afterFailure: boolean) {
      try {
        const running = await starting
        if (!server) {
          server = running
          void exited.then(() => {
            if (closed()) return
            life.abort(new Error('Процесс OpenCode завершился'))
            onExit()
          })
          sessionId = await openSession(running.client, config)
        }
        if (!listening) await listen(running)
        if (afterFailure) await removeLeftovers(running.client, sessionId)
        life.signal.throwIfAborted()
        return { client: running.client, version: running.version, sessionId }
      } catch (error) {
        const reason = closed() ? life.signal.reason : error
        close()
        throw reason
      }
    },
  }
}
