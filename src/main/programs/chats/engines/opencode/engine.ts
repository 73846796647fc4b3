import { readFile } from 'node:fs/promises'
import { awakeClock } from '#main/base/timing'
import {
  messageOf,
  objectOrEmpty,
  onlyObjects,
  settledWithin,
  text,
  textOrEmpty,
  wholeNumber,
  withDeadline,
} from '#shared/base'
import { memoryMark, type PermissionDecision } from '#shared/programs/chats'
import { type ChatEngine, type ChatEngineConfig, type EngineTurn, isCompacting } from '../../engine.ts'
import { retryText } from '../../failures.ts'
import { type Fields, recordOnly } from '../fields.ts'
import { applyOptions } from '../options.ts'
import { createOutlet, DENY } from '../outlet.ts'
import { exitOf } from '../program.ts'
import { withState } from '../state.ts'
import { type Client, Refusal } from './client.ts'
import { endedBy, type Outcome, outcomeOf } from './errors.ts'
import { isShorteningOrder } from './leftovers.ts'
import { createLink, type Link } from './link.ts'
import { type Asked, actionOf, deliver, isAllowed, permissionAsked, promptOf, questionAsked } from './requests.ts'
import { createTurnReader, type TurnReader } from './turn-reader.ts'

/** The answer to a request overtakes the turn's last events; they tell more, so they get this long to end it. */
const EVENTS_LAG_MS = 5000
/** After a failed request an error event or the server's exit may still tell the reason. */
const REASON_LAG_MS = 1000
/** A server that has not taken an abort by then, or whose prompt runs on for this long after one, is killed. */
const ABORT_WAIT_MS = 10_000
/** A busy model service takes requests again by then; a used-up quota may last for days. */
const GIVE_UP_MS = 10 * 60_000
/** Right after waking the computer is often offline for a moment. */
const awakeNow = awakeClock()

const NO_RESULT = 'OpenCode не вернул результат'
const LOST = {
  broken: 'Поток OpenCode прерван. Остановите задание перед повторной отправкой.',
  ended: 'OpenCode отключился во время задания. Остановите его перед повторной отправкой.',
  prompt: 'Связь с OpenCode прервана. Задание могло продолжиться; остановите его перед повтором.',
}
const REQUESTS = new Map<unknown, (properties: Fields) => Asked>([
  ['permission.asked', permissionAsked],
  ['question.asked', questionAsked],
])

interface Turn {
  turnId: string
  reader: TurnReader
  /** The prompt's request is over and what it brought is handled. */
  settled?: Promise<void>
  earlyError?: Outcome
  /** The conversation was too long for the model. OpenCode makes it shorter by itself and goes on, if it can. */
  overflow?: Outcome
  /** What `reader.steps` told when that was done. */
  shortenedAt?: number
  /** When the model service first refused the request that OpenCode repeats, by `awakeNow`. */
  refusedAt?: number
  stopping?: boolean
  /** No more of its events will come. */
  onLastEvent?(): void
}

/**
 * OpenCode as a server of the chat's own. A prompt runs there whatever becomes of the connection, so after a break the
 * turn's outcome is uncertain: the human must stop it before the next one.
 */
export function createOpenCodeChatEngine(given: ChatEngineConfig): ChatEngine {
  const config = { ...given }
  const { emit, lastActivity, decline } = createOutlet('opencode', config)
  const requests = new Map<string, Asked & { decision?: PermissionDecision }>()
  const { allowed: allowedForSession = new Set<string>() } = config
  const knownMessages = new Set<unknown>()
  let link: Link | undefined
  let session: { client: Client; sessionId: string } | undefined
  let starting: { cancelled?: boolean } | undefined
  let turn: Turn | undefined
  let uncertain = false
  /** Of a session that an earlier engine has begun that is not known. */
  let lastEndedWell = !config.sessionId

  function answered(requestId: string) {
    const decision = requests.get(requestId)?.decision
    if (!decision) return
    requests.delete(requestId)
    emit({ type: 'permission.resolved', requestId, decision, by: 'human' })
  }

  function finish({ status, ...why }: Outcome) {
    const ended = turn
    const wasUncertain = uncertain
    uncertain = false
    if (!ended) return wasUncertain ? emit({ type: 'status', status: 'idle' }) : undefined
    // The turn's end may overtake the confirmation of the answer that brought it about.
    for (const requestId of requests.keys()) answered(requestId)
    decline(requests)
    turn = undefined
    const outcome = ended.stopping ? { status: 'stopped' as const } : { status, ...why }
    lastEndedWell = outcome.status === 'ok'
    emit({ type: 'turn.end', turnId: ended.turnId, ...outcome, ...ended.reader.summary() })
    ended.onLastEvent?.()
  }

  function doubt(detail: string) {
    uncertain = true
    emit({ type: 'status', status: 'needs_you', detail })
  }

  function kill() {
    if (starting) starting.cancelled = true
    link?.close()
    finish({ status: 'stopped' })
  }

  function ask(requestId: string, asked: Asked) {
    const turnId = turn?.turnId
    // After some errors OpenCode works on, although the turn has ended here.
    const forbidden = !turnId || (config.readOnly && asked.kind === 'tool')
    if (forbidden || isAllowed(asked, config) || allowedForSession.has(actionOf(asked))) {
      if (!session) return
      // The server would wait for ever for an answer that nobody can repeat.
      deliver(session.client, requestId, asked, forbidden ? DENY : { behavior: 'allow' }).catch(() => {
        if (turn && turn.turnId === turnId) kill()
      })
    } else {
      requests.set(requestId, asked)
      emit({ type: 'permission.request', turnId, requestId, ...asked })
    }
  }

  /** OpenCode may repeat a refused request for hours, while everybody believes that the agent works. */
  function refused(refusedTurn: Turn, { attempt, message, next }: Fields) {
    const now = awakeNow()
    const wait = Math.max(wholeNumber(next) - Date.now(), 0)
    if (refusedTurn.refusedAt === undefined)
      emit({ type: 'error', message: retryText('opencode', textOrEmpty(message)) })
    // Each request has its own attempts: a busy service may refuse many in a long turn.
    if (refusedTurn.refusedAt === undefined || attempt === 1) refusedTurn.refusedAt = now
    if (now + wait - refusedTurn.refusedAt < GIVE_UP_MS) return
    finish(outcomeOf({ name: 'APIError', data: { message } }))
    link?.close()
  }

  function accept(type: unknown, properties: Fields, own: boolean) {
    const asked = REQUESTS.get(type)?.(properties)
    if (asked) return ask(text(properties.id), asked)
    if (!turn) return
    const { reader } = turn
    if (type === 'permission.replied') {
      // With one refusal OpenCode also drops the session's other requests.
      answered(text(properties.requestID))
      return decline(requests, [text(properties.requestID)])
    }
    if (!own) return
    if (type === 'message.updated') reader.acceptMessage(objectOrEmpty(properties.info))
    if (type === 'message.part.updated') {
      const part = objectOrEmpty(properties.part)
      reader.acceptPart(part)
      // Refused again, with no answer in between: OpenCode would shorten and send for ever, and each time has its price.
      if (isShorteningOrder(part) && turn.overflow && turn.shortenedAt === reader.steps()) {
        finish(turn.overflow)
        return link?.close()
      }
    }
    if (type === 'message.part.delta') reader.acceptDelta(properties)
    if (type === 'session.error') {
      const failed = outcomeOf(properties.error)
      // Before the turn's first message it may be a late one of the last turn: the prompt's answer will tell.
      if (!reader.outcome()) turn.earlyError = failed
      else if (failed.failure?.kind === 'context') turn.overflow = failed
      else return finish(failed)
    }
    if (type === 'session.compacted') {
      if (turn.overflow) turn.shortenedAt = reader.steps()
      turn.overflow = undefined
      tellOfCompaction(turn)
    }
    const status = type === 'session.status' ? objectOrEmpty(properties.status) : {}
    if (status.type === 'retry') return refused(turn, status)
    const outcome = (type === 'session.idle' || status.type === 'idle') && reader.outcome()
    if (outcome) finish(turn.overflow ?? outcome)
  }

  async function ensure(start: { cancelled?: boolean }) {
    const fresh = !link || link.closed()
    if (!link || fresh) {
      await exitOf(link, 'OpenCode')
      if (start.cancelled) throw new Error('Запуск OpenCode отменён')
      link = createLink(config, {
        onEvent: accept,
        onStreamLost(how) {
          if (turn || how === 'broken') doubt(LOST[how])
          turn?.onLastEvent?.()
        },
        onExit: () => finish({ status: 'error', error: 'Процесс OpenCode завершился' }),
      })
    }
    const { client, sessionId, version } = await link.ready(!lastEndedWell)
    config.sessionId = sessionId
    if (fresh) emit({ type: 'session.init', engine: 'opencode', sessionId, model: config.model, cliVersion: version })
    return { client, sessionId }
  }

  function tellOfCompaction({ turnId }: Turn) {
    for (const mark of memoryMark(turnId, 'compaction')) emit(mark)
  }

  async function awaitLastEvents(current: Turn, hasFailed: boolean) {
    if (turn !== current) return
    if (link?.listening()) {
      const ended = new Promise<void>((resolve) => {
        current.onLastEvent = resolve
      })
      await settledWithin(ended, hasFailed ? REASON_LAG_MS : EVENTS_LAG_MS)
    } else if (link && hasFailed) {
      await settledWithin(link.exited, REASON_LAG_MS)
    }
  }

  async function awaitCompaction(current: Turn, compaction: Promise<unknown>) {
    const failure = await compaction.then(() => undefined, messageOf)
    await awaitLastEvents(current, failure !== undefined)
    if (turn !== current) return
    if (failure === undefined) tellOfCompaction(current)
    finish(failure === undefined ? { status: 'ok' } : { status: 'error', error: failure })
  }

  async function awaitAnswer(current: Turn, prompt: Promise<Fields>) {
    const answer = await prompt.catch((error: Error) => error)
    await awaitLastEvents(current, answer instanceof Error)
    if (turn !== current) return
    if (answer instanceof Refusal) {
      // A server that has failed once tends to fail again: the next turn gets a new one.
      link?.close()
      return finish(current.earlyError ?? { status: 'error', error: `${NO_RESULT}: ${answer.message}` })
    }
    if (answer instanceof Error) return doubt(LOST.prompt)
    const info = recordOnly(answer.info)
    if (!info) return finish(current.earlyError ?? { status: 'error', error: NO_RESULT })
    current.reader.acceptMessage(info)
    for (const part of onlyObjects(answer.parts)) current.reader.acceptPart(part)
    finish(endedBy(info))
  }

  async function send(next: EngineTurn) {
    if (uncertain) throw new Error('Результат предыдущего задания неизвестен. Сначала остановите его')
    if (turn) throw new Error('OpenCode ещё выполняет задание')
    if (starting) throw new Error('OpenCode уже получил задание')
    const start = {}
    starting = start
    let system: string | null | undefined
    try {
      system = config.systemPromptFile ? await readFile(config.systemPromptFile, 'utf8').catch(() => null) : undefined
      session = await ensure(start)
    } finally {
      starting = undefined
    }
    const prompt = { ...promptOf(next, config), system }
    const { turnId } = next
    const current: Turn = { turnId, reader: createTurnReader(turnId, emit, knownMessages) }
    turn = current
    emit({ type: 'turn.start', turnId, text: next.text })
    if (system === null) return finish({ status: 'error', error: 'Не удалось прочитать контекст задания' })
    const { client, sessionId } = session
    current.settled = isCompacting(next.text)
      ? awaitCompaction(current, client.summarize(sessionId, prompt.model))
      : awaitAnswer(current, client.prompt(sessionId, prompt))
  }

  function respond(requestId: string, decision: PermissionDecision): boolean {
    const request = requests.get(requestId)
    if (!request || request.decision || !session) return false
    request.decision = decision
    const lasting = decision.behavior === 'allow' && decision.forSession && request.kind === 'tool'
    if (lasting) allowedForSession.add(actionOf(request))
    deliver(session.client, requestId, request, decision).then(
      () => answered(requestId),
      (error) => {
        if (!requests.has(requestId)) return
        request.decision = undefined
        allowedForSession.delete(actionOf(request))
        // Dropped with the refusal of another one: there is nothing to repeat.
        if (error instanceof Refusal && error.cause === 404) return decline(requests, [requestId])
        emit({ type: 'error', message: 'Ответ на запрос OpenCode не доставлен — повторите после восстановления связи' })
      },
    )
    return true
  }

  async function stop() {
    // An abort that comes before the prompt does nothing, and one during its preparation breaks the server for good.
    if (starting || (turn && !turn.reader.modelHasBegun())) return kill()
    if (!session || !(turn || uncertain)) return
    const stopped = turn
    const abort = session.client.abort(session.sessionId).then(() => true)
    const isTaken = await withDeadline(abort, ABORT_WAIT_MS, () => false).catch(() => false)
    // The chat would take no message any more.
    if (!isTaken && turn === stopped) return kill()
    if (stopped) {
      stopped.stopping = true
      await withDeadline(stopped.settled, ABORT_WAIT_MS, () => turn === stopped && kill())
    }
    if (turn === stopped) finish({ status: 'stopped' })
  }

  const state = () => ({
    alive: Boolean(link?.alive()),
    busy: Boolean(turn || starting),
    lastActivity: lastActivity(),
    sessionId: config.sessionId,
    pendingRequests: [...requests.keys()],
  })

  return withState(state, {
    engine: 'opencode',
    chatId: config.chatId,
    send,
    respond,
    async setOptions(options) {
      // What a turn under way asks is answered here, so rights that were taken from it are gone at once.
      const { permissionMode } = options
      if (applyOptions(config, turn ? { permissionMode } : options).includes('permissionMode'))
        allowedForSession.clear()
      if (turn) throw new Error('Сначала остановите задание')
    },
    stop,
    kill,
    waitForExit: () => exitOf(link, 'OpenCode'),
  })
}
