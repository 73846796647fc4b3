import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { foldersOfCommits } from '#main/base/git'
import { codexMayStart } from '#main/programs/sessions'
import { idOrNothing, messageOf, objectOrEmpty, text, textOnly, textOrEmpty } from '#shared/base'
import type { PermissionDecision, TurnEndStatus } from '#shared/programs/chats'
import { type ChatEngine, type ChatEngineConfig, type EngineTurn, isCompacting } from '../../engine.ts'
import { hooksLeftOut, hooksWithMistake, retryText, rulesLeftOut, UNNAMED_WORK } from '../../failures.ts'
import { type Fields, firstText, reasonOf, textsOf, withoutSecrets } from '../fields.ts'
import { AGAIN, createOutlet, DENY } from '../outlet.ts'
import { exitOf } from '../program.ts'
import { withState } from '../state.ts'
import { appServerArgs, codexPermissions } from './access.ts'
import { actionsOf, approvalOf, isOwnCall, type OpenApproval, questionsIn, subjectOf } from './approvals.ts'
import { type Connection, connect, NoAnswer, type ServerMessage } from './connection.ts'
import { START_CANCELLED, STILL_ANSWERING, takeOptions } from './shared.ts'
import {
  backgroundCommands,
  choiceFor,
  freshThread,
  hasOutsideTools,
  hooksNotRun,
  interruptTurn,
  openThread,
  type Thread,
} from './thread.ts'
import { createTurnReader, type TurnReader } from './turn-reader.ts'

interface Turn {
  turnId: string
  reader: TurnReader
  /** The server's id of it, once known. */
  nativeTurn?: string
  /** Aborted when the program is killed under it. */
  killed: AbortController
  /** Whether anybody is signed in, which is asked when a request fails. */
  account?: Promise<Fields | undefined>
  toldOfRetry?: boolean
  /** Codex has begun it by itself, for a goal that is not reached yet. */
  isOwn?: boolean
}

/** As in "Reconnecting... 2/5" or "waiting for network". The first attempt comes at once. */
const LONG_RETRY = /[2-9]\/\d|waiting/

const END_STATUSES = new Map<unknown, TurnEndStatus>([
  ['interrupted', 'stopped'],
  ['failed', 'error'],
])
const ITEMS_WITHOUT_TOOLS: unknown[] = ['agentMessage', 'reasoning', 'userMessage', 'contextCompaction']

/** Codex as one `codex app-server` that is kept between turns. The thread outlives it and is resumed. */
export function createCodexChatEngine(path: string, given: ChatEngineConfig): ChatEngine {
  const config = { ...given, ...(given.readOnly && { permissionMode: 'plan' }) }
  const { emit, touch, lastActivity, decline } = createOutlet('codex', config)
  const { allowed: allowedForSession = new Set<string>() } = config
  const approvals = new Map<string, OpenApproval>()
  /** By thread: the running turns of helper agents, which may outlast the turn that began them. */
  const helperTurns = new Map<unknown, unknown>()
  let server: Connection | undefined
  /** The server's program. An update may take it away with its folder, and then the server can start no command. */
  let file = path
  let thread: Thread | undefined
  let turn: Turn | undefined
  /** The present turn or the one before: helper agents that outlast it ask in its name. */
  let latest: Turn | undefined
  /** An error ends a turn before the server reports it complete; that report must not end the next one. */
  let lastNativeTurn: string | undefined
  let revision = 0
  /** What the user has read of his settings. */
  const told = new Set<string>()
  /** A message that waits for the end of a turn that Codex has begun by itself. */
  let waiting: { goOn(): void; cancel(why: Error): void } | undefined

  const isHelpers = ({ params: { threadId } }: ServerMessage) =>
    Boolean(config.sessionId && threadId && threadId !== config.sessionId)

  const answer = ({ id, result, params }: OpenApproval, decision: PermissionDecision) =>
    server?.write({ id, result: result(decision, params) })

  function show(turnId: string, requestId: string, { kind, subject }: OpenApproval) {
    emit({ type: 'permission.request', turnId, requestId, kind, ...subject })
  }

  /** The server withdraws the turn's own requests; a helper agent lives on, and would wait for ever. */
  function refuseHelpers() {
    for (const approval of approvals.values()) if (isHelpers(approval)) answer(approval, DENY)
  }

  function finish(status: TurnEndStatus, error?: string) {
    // Only the end of the program comes between turns.
    if (!turn) return decline(approvals)
    const { turnId, reader, nativeTurn } = turn
    if (status === 'stopped') refuseHelpers()
    const asked = [...approvals]
    const left = status !== 'stopped' && server?.open() ? asked.filter(([, approval]) => isHelpers(approval)) : []
    const again = left.map(([id, approval]) => [id + AGAIN, approval] as const)
    for (const [id, approval] of again) approvals.set(id, approval)
    decline(
      approvals,
      asked.map(([id]) => id),
    )
    turn = undefined
    lastNativeTurn = nativeTurn ?? lastNativeTurn
    emit({ type: 'turn.end', turnId, status, error, ...reader.summary() })
    waiting?.goOn()
    // Whoever hears of the end may have ended the program.
    for (const [id, approval] of again) if (approvals.has(id)) show(turnId, id, approval)
  }

  function begin(turnId: string, text: string, own?: Pick<Turn, 'isOwn' | 'nativeTurn'>): Turn {
    const reader = createTurnReader(turnId, emit, () => ++revision)
    const begun: Turn = { turnId, reader, killed: new AbortController(), ...own }
    turn = latest = begun
    emit({ type: 'turn.start', turnId, text, ...(own && { source: 'self' }) })
    return begun
  }

  /** One that comes while a message waits takes the message in. */
  function followOwnTurn({ method, params }: ServerMessage) {
    const nativeTurn = idOrNothing(objectOrEmpty(params.turn).id)
    if (method !== 'turn/started' || !nativeTurn || nativeTurn === lastNativeTurn || waiting) return
    begin(`own-${nativeTurn}`, '', { isOwn: true, nativeTurn })
  }

  function kill() {
    waiting?.cancel(new Error(START_CANCELLED))
    turn?.killed.abort()
    server?.kill()
    finish('stopped')
  }

  /** After an answer. A turn of Codex's own does not count as busy, and its chat would be taken for one at rest. */
  function tellWork() {
    if (turn && approvals.size === 0) emit({ type: 'status', status: 'working' })
  }

  /** The answer to one that the human has answered is told, too. */
  function withdraw(id: string) {
    const withdrawn = [...approvals].flatMap(([requestId, approval]) => (text(approval.id) === id ? requestId : []))
    if (withdrawn.length === 0) return
    decline(approvals, withdrawn)
    tellWork()
  }

  /** Codex takes a refusal without words: they follow it into the running turn. */
  function tellReason({ params: { threadId, turnId } }: OpenApproval, reason: string) {
    const input = [{ type: 'text', text: reason }]
    server?.request('turn/steer', { threadId, expectedTurnId: turnId, input }).catch(() => {
      emit({ type: 'error', message: `Причина отказа не дошла до Codex: ${reason}` })
    })
  }

  function respond(requestId: string, decision: PermissionDecision): boolean {
    const approval = approvals.get(requestId)
    if (!approval || !answer(approval, decision)) return false
    approvals.delete(requestId)
    if (decision.behavior === 'allow' && decision.forSession) {
      for (const action of approval.actions) allowedForSession.add(action)
    }
    const remembered = withoutSecrets(decision, questionsIn(approval.params))
    emit({ type: 'permission.resolved', requestId, decision: remembered, by: 'human' })
    tellWork()
    const reason = reasonOf(decision)
    // A question gets an empty answer, which says enough.
    if (reason && approval.kind !== 'question') tellReason(approval, reason)
    return true
  }

  function ask(request: ServerMessage) {
    const { id, method, params } = request
    const refuse = (code: number, message: string) => void server?.write({ id, error: { code, message } })
    const known = approvalOf(request)
    const asking = turn ?? (isHelpers(request) ? latest : undefined)
    if (!asking) return refuse(-32600, 'No active turn')
    if (!known) return refuse(-32601, `Unsupported request: ${method}`)
    const requestId = text(id)
    const toolArg = asking.reader.argOf(params.itemId)
    const asked = { ...request, ...known }
    const approval = { ...asked, subject: subjectOf(asked, toolArg), actions: actionsOf(asked, toolArg) }
    const { actions } = approval
    const isAllowed = actions.length > 0 && actions.every((action) => allowedForSession.has(action))
    if (isOwnCall(request) || isAllowed) return void answer(approval, { behavior: 'allow' })
    approvals.set(requestId, approval)
    if (config.readOnly && known.kind !== 'question') {
      if (!respond(requestId, DENY)) approvals.delete(requestId) // nobody may allow it later
      return
    }
    show(asking.turnId, requestId, approval)
  }

  /** Codex repeats requests for ever, also when nobody is signed in. */
  async function retried(current: Turn, attempt: string, why: string) {
    current.account ??= server?.request('account/read', {}).catch(() => undefined)
    const { account, requiresOpenaiAuth } = (await current.account) ?? {}
    if (turn !== current) return
    if (account === null && requiresOpenaiAuth) {
      finish('error', 'Not logged in')
      return kill()
    }
    // An isolated helper has nobody to tell, and would take it for the end.
    if (current.toldOfRetry || config.taskContext || !LONG_RETRY.test(attempt)) return
    current.toldOfRetry = true
    emit({ type: 'error', message: retryText('codex', why || attempt) })
  }

  function notice(current: Turn, { method, params }: ServerMessage) {
    const reported = objectOrEmpty(params.turn)
    const nativeTurn = firstText(params.turnId, reported.id)
    if (nativeTurn && nativeTurn === lastNativeTurn) return
    if (method === 'turn/started') current.nativeTurn = nativeTurn
    if (nativeTurn && current.nativeTurn && nativeTurn !== current.nativeTurn) return
    // A resumed thread first reports the tokens of its last turn.
    if (method === 'thread/tokenUsage/updated' && !current.nativeTurn) return

    const itemType = objectOrEmpty(params.item).type
    if (config.toolFree && itemType && !ITEMS_WITHOUT_TOOLS.includes(itemType)) {
      finish('error', `Общий YeltoAgent попытался использовать недоступный инструмент: ${itemType}`)
      kill()
    } else if (method === 'turn/completed') {
      const endedByHook = current.reader.endedByHook()
      if (endedByHook) finish('error', endedByHook)
      else finish(END_STATUSES.get(reported.status) ?? 'ok', firstText(objectOrEmpty(reported.error).message))
    } else if (method === 'error') {
      const { message, additionalDetails } = objectOrEmpty(params.error)
      if (params.willRetry === true) {
        current.reader.takeBackUnfinished()
        void retried(current, text(message), textOrEmpty(additionalDetails))
      } else finish('error', firstText(message) ?? 'Ошибка Codex')
    } else current.reader.take(method, params)
  }

  function followHelper({ method, params }: ServerMessage) {
    if (method === 'turn/started') helperTurns.set(params.threadId, objectOrEmpty(params.turn).id)
    if (method === 'turn/completed') helperTurns.delete(params.threadId)
    if (method === 'item/started') latest?.reader.noteHelpersItem(objectOrEmpty(params.item))
  }

  /** The work of a helper agent is not shown, but its requests are: the turn may be waiting for it. */
  function receive(message: ServerMessage) {
    touch()
    const { id, method, params } = message
    if (id !== undefined) ask(message)
    else if (method === 'configWarning') tellOfRules(params)
    else if (method === 'serverRequest/resolved') withdraw(text(params.requestId))
    else if (isHelpers(message)) followHelper(message)
    else if (turn) notice(turn, message)
    else followOwnTurn(message)
  }

  /** Ends the turn with the failure, which `kill` alone would report as a stop. */
  function giveUp(current: Turn, failed: Connection, error: unknown): never {
    if (turn === current) finish('error', messageOf(error))
    failed.kill()
    throw error
  }

  async function start(current: Turn): Promise<[Connection, Thread]> {
    // A thread has one writer.
    await exitOf(server, 'Codex')
    const tell = (message: string) => void (config.taskContext || emit({ type: 'error', message }))
    await codexMayStart({ env: config.env, signal: current.killed.signal, tell })
    file = await realpath(path).catch(() => path)
    if (turn !== current) throw new Error(START_CANCELLED)
    const onExit = (reason: string) => finish('error', reason)
    const started = connect(path, appServerArgs(config), config, { onMessage: receive, onExit })
    server = started
    thread = undefined
    helperTurns.clear()
    const opened = await openThread(started, config).catch((error) => giveUp(current, started, error))
    config.sessionId = opened.id
    tellSession(opened)
    if (config.trusted && !config.readOnly) await tellOfHooks(started)
    return [started, opened]
  }

  function tellOnce(message: string) {
    if (!told.has(message)) emit({ type: 'error', message })
    told.add(message)
  }

  async function tellOfHooks(started: Connection) {
    const { unconfirmed, mistakes } = await hooksNotRun(started, config.cwd)
    if (unconfirmed.length > 0) tellOnce(hooksLeftOut(unconfirmed.join(', ')))
    for (const mistake of mistakes) tellOnce(hooksWithMistake(mistake))
  }

  /** Because of one mistake Codex leaves out all rules about commands. */
  function tellOfRules({ path }: Fields) {
    const file = textOrEmpty(path)
    if (file.endsWith('.rules') && !config.readOnly) tellOnce(rulesLeftOut(file))
  }

  function tellSession({ id: sessionId, model = config.model }: Thread) {
    emit({ type: 'session.init', engine: 'codex', sessionId, model, permissionMode: config.permissionMode })
  }

  async function prepare(current: Turn): Promise<[Connection, Thread]> {
    if (!server?.open() || !thread) return start(current)
    return [server, config.taskContext ? await freshThread(server, thread) : thread]
  }

  async function handOver(current: Turn, next: EngineTurn) {
    const [ready, opened] = await prepare(current)
    thread = opened
    config.sessionId = opened.id
    const gitFolders = await foldersOfCommits(config.cwd)
    if (turn !== current) return
    if (config.readOnly && (await hasOutsideTools(ready, opened.id))) {
      giveUp(current, ready, new Error('В read-only треде доступны внешние инструменты; запуск остановлен'))
    }
    if (isCompacting(next.text)) {
      await ready.request('thread/compact/start', { threadId: opened.id })
      return
    }
    const { model, effort } = config.taskContext ? config : await choiceFor(ready, opened, config)
    if (turn !== current) return
    if (model && model !== opened.model) {
      opened.model = model
      tellSession(opened)
    }
    const { approvalPolicy, sandboxPolicy } = codexPermissions(config, gitFolders)
    const images = (next.imagePaths ?? []).map((path) => ({ type: 'localImage', path }))
    const accepted = await ready.request('turn/start', {
      threadId: opened.id,
      input: [{ type: 'text', text: textsOf(next).join('\n\n') }, ...images],
      cwd: config.cwd,
      model: model || undefined,
      effort: effort || undefined,
      approvalPolicy,
      sandboxPolicy,
    })
    current.nativeTurn = idOrNothing(objectOrEmpty(accepted.turn).id) ?? current.nativeTurn
  }

  async function ownTurnOver() {
    if (!turn) return
    await new Promise<void>((goOn, cancel) => {
      waiting = { goOn, cancel }
    }).finally(() => {
      waiting = undefined
    })
  }

  const isBusy = () => Boolean(waiting || (turn && !turn.isOwn))

  async function send(next: EngineTurn) {
    if (isBusy()) throw new Error(STILL_ANSWERING)
    await ownTurnOver()
    const current = begin(next.turnId, next.text)
    await handOver(current, next).catch((error) => {
      // The turn has ended as stopped, and the start that this cut short is no failure.
      if (current.killed.signal.aborted) return
      if (turn === current) {
        finish('error', messageOf(error))
        // It would work on unseen, and once more when the message is repeated.
        if (error instanceof NoAnswer) kill()
      }
      throw error
    })
  }

  async function stop() {
    const [stopped, running, from] = [turn, server, latest]
    if (!stopped && approvals.size === 0) return
    waiting?.cancel(new Error(START_CANCELLED))
    if (!running || (stopped && !stopped.nativeTurn)) return kill()
    const interrupt = (threadId: unknown, turnId: unknown) =>
      interruptTurn(running, threadId, turnId, (itemId) => from?.reader.argOf(itemId) !== undefined)
    if (stopped) {
      await interrupt(config.sessionId, stopped.nativeTurn).catch(() => {
        if (turn === stopped) kill()
      })
    } else {
      refuseHelpers()
      decline(approvals)
    }
    // Codex lets them work on. One whose interrupt is refused has just ended.
    await Promise.allSettled([...helperTurns].map((helper) => interrupt(...helper)))
  }

  const hasHelpers = () => Boolean(server?.open() && helperTurns.size > 0)

  const state = () => ({
    alive: Boolean(server?.open()),
    busy: isBusy(),
    isOnItsOwn: turn?.isOwn,
    awaitsHelpers: hasHelpers(),
    lastActivity: lastActivity(),
    sessionId: config.sessionId,
    pendingRequests: [...approvals.keys()],
  })

  return withState(state, {
    engine: 'codex',
    chatId: config.chatId,
    send,
    respond,
    async setOptions(options) {
      const status = turn && (approvals.size > 0 ? 'needs_you' : 'working')
      if (takeOptions(config, options, emit, status).includes('permissionMode')) allowedForSession.clear()
    },
    stop,
    kill,
    async backgroundWork() {
      const listed = server?.open() ? await backgroundCommands(server, config.sessionId) : []
      // Codex also lists the one for which its present turn waits.
      const commands = listed.filter(({ itemId }) => turn?.reader.argOf(itemId) === undefined)
      return [
        ...(hasHelpers() ? ['помощник'] : []),
        ...commands.map(({ command }) => textOnly(command) ?? UNNAMED_WORK),
      ]
    },
    endsWorkNext: () => Boolean(server?.open()) && !existsSync(file),
    waitForExit: () => exitOf(server, 'Codex'),
  })
}
