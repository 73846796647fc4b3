import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { missingProgram } from '#main/base/platform'
import {
  type Exit,
  findProgram,
  type LateOption,
  optionsUnknownTo,
  withPresentInstructions,
} from '#main/base/processes'
import { ownClaudeModel, savedClaudeJobs } from '#main/programs/sessions'
import { idOrNothing, objectOrEmpty, onlyObjects, textOnly, textOrEmpty } from '#shared/base'
import { platform } from '#shared/platform'
import { type ChatEventBody, type EngineOptions, NOT_NEEDED, type PermissionDecision } from '#shared/programs/chats'
import { isModelName } from '#shared/programs/harness'
import type { ChatEngine, ChatEngineConfig, EngineTurn } from '../../engine.ts'
import { TURN_UNDER_WAY, UNNAMED_WORK, WORK_ENDED } from '../../failures.ts'
import { type Fields, isOwnTool, withoutSecrets } from '../fields.ts'
import { applyOptions } from '../options.ts'
import { AGAIN, createOutlet, DENY } from '../outlet.ts'
import { exitOf } from '../program.ts'
import { withState } from '../state.ts'
import { askRulesOf, asksWithAllRights } from './all-rights.ts'
import { CLAUDE_READ_TOOLS, claudeChatArgs, modeOf } from './arguments.ts'
import {
  actionOf,
  controlResponse,
  ELICITATION,
  hookResponse,
  idInProgram,
  type PermissionRequest,
  readsSent,
  refusal,
  userMessage,
} from './messages.ts'
import { createOwnTurn } from './own-turn.ts'
import { createClaudeStreamParser, STOPPED } from './parser.ts'
import { type ClaudeProcess, exitError, startClaude } from './process.ts'
import { refusedSettings } from './refused-settings.ts'
import { storedSession } from './stored-session.ts'

const NOT_DELIVERED = 'не удалось передать ход процессу claude'
/** Stands below the input until the user's next step. */
const OLD_RIGHTS =
  'Claude Code не принял новые права. Ход, который уже идёт, заканчивается с прежними, если его не остановить.'
/** On a busy machine the program takes long to start, and to answer for the first time. */
const START_MS = 30_000
/** What a turn does. Between turns, results of tools and an empty result may also be left over from the last process. */
const TURN_WORK: unknown[] = ['assistant', 'stream_event']
const STOP_HOOK = { Stop: [{ hookCallbackIds: ['stop'] }] }
/** What the human can answer. The program waits for ever for an answer to any other. */
const REQUESTS: unknown[] = ['can_use_tool', ELICITATION]
/** Only the second comes between turns when the command that it is about has ended during the last one. */
const OWN_TURN_SIGNS: unknown[] = ['task_notification', 'init']

const newRun = (costUsd = 0) => ({
  initSeen: false,
  isGreeted: false,
  hidesSettings: false,
  outdated: false,
  lacksOptions: false,
  hasOldRights: false,
  staysAsking: false,
  askRules: undefined as string[] | undefined,
  ownModes: [] as string[],
  costUsd,
  jobs: [] as Fields[],
  timers: 0,
})

/** Its end begins a turn, which a command's may not do for days. */
const isHelper = ({ task_type }: Fields) => /agent|workflow|teammate/i.test(textOrEmpty(task_type))

/** Claude Code as one process that is kept between turns and resumes its session after a restart. */
export function createClaudeChatEngine(given: ChatEngineConfig): ChatEngine {
  const config = { ...given }
  const { emit, touch, lastActivity, decline } = createOutlet('claude', config)
  const parser = createClaudeStreamParser()
  const ownTurn = createOwnTurn()
  const requests = new Map<string, PermissionRequest>()
  const { allowed: allowedForSession = new Set<string>() } = config
  let sessionId = config.sessionId || randomUUID()
  let claude: ClaudeProcess | undefined
  /**
   * What holds for the running process only. `outdated`: it could not take the latest options. `lacksOptions`: some that we
   * can't make up for. `hasOldRights`: some that the user has taken back. `staysAsking`: it was not started with all rights, and
   * can't get them any more. `askRules`: of the user, by which it would ask even then. `ownModes`: those that we have set, and
   * that it will report. `jobs`: commands and helpers that run in the background. `timers`: those that will begin a turn, as of
   * a loop; a resumed session has only some of them again.
   */
  let run = newRun()
  let starting: AbortController | undefined
  /** `heard`: the program has begun to work on the message. `isOwn`: there is none, the program began by itself. */
  let turn: { turnId: string; stopping?: boolean; heard?: boolean; isOwn?: boolean } | undefined

  const living = () => (claude?.killed() ? undefined : claude)
  const leavesWork = () => run.jobs.length + run.timers > 0
  const isBusy = () => Boolean((turn && !turn.isOwn) || starting)

  function startTurn(next: NonNullable<typeof turn>, how: Pick<ChatEventBody<'turn.start'>, 'text' | 'source'>) {
    turn = next
    parser.beginTurn(next.turnId, how.text)
    emit({ type: 'turn.start', turnId: next.turnId, ...how })
  }

  /** A helper in the background hears of no stop, and would wait for its answer for ever. */
  function refuse(ids: Iterable<string>) {
    for (const id of ids) {
      const request = requests.get(id)
      if (request) living()?.write(controlResponse(request, DENY))
    }
  }

  function endTurn(end: ChatEventBody<'turn.end'>) {
    const by = turn?.stopping ? 'stop' : 'auto'
    if (by === 'stop') refuse(requests.keys())
    const asked = [...requests.keys()]
    // A turn that ends by itself waits for no answer: a helper in the background does, for ever, and so does the chat.
    const left = by === 'auto' && claude ? [...requests.values()] : []
    const again = left.map((request) => ({ ...request, turnId: end.turnId, requestId: request.requestId + AGAIN }))
    for (const request of again) requests.set(request.requestId, request)
    for (const requestId of asked) {
      requests.delete(requestId)
      emit({ type: 'permission.resolved', requestId, decision: { ...DENY, message: 'ход завершён' }, by })
    }
    // Whatever the program makes of an interrupt, it is not an error.
    const stopped = turn?.stopping && end.status === 'error'
    turn = undefined
    emit(stopped ? { ...end, ...STOPPED } : end)
    for (const request of again) emit(request)
  }

  /** The program reports the running total of the session. */
  function withOwnCost(end: ChatEventBody<'turn.end'>) {
    const total = end.usage?.costUsd
    if (!total || total < 0) return end
    const costUsd = total >= run.costUsd ? total - run.costUsd : total
    run.costUsd = total
    return { ...end, usage: { ...end.usage, costUsd } }
  }

  /** The user has given all rights meanwhile. */
  const isUnwanted = ({ kind }: PermissionRequest, asked: Fields) =>
    run.staysAsking &&
    config.permissionMode === 'bypassPermissions' &&
    kind === 'tool' &&
    !asksWithAllRights(asked, run.askRules)

  function ask(request: PermissionRequest, asked: Fields) {
    const { requestId, toolName } = request
    const isAnswered =
      isOwnTool(toolName) || readsSent(request, config.sent) || allowedForSession.has(actionOf(request))
    if (config.readOnly && !CLAUDE_READ_TOOLS.includes(toolName)) {
      const decision = { ...DENY, message: 'Задача только для чтения' }
      claude?.write(controlResponse(request, decision))
      emit({ type: 'permission.resolved', requestId, decision, by: 'stop' })
    } else if (isAnswered || isUnwanted(request, asked)) {
      claude?.write(controlResponse(request, { behavior: 'allow' }))
    } else {
      requests.set(requestId, request)
      emit(request)
    }
  }

  /** After an answer. A turn of the program's own does not count as busy, and its chat would be taken for one at rest. */
  function tellOwnWork() {
    if (turn?.isOwn && requests.size === 0) emit({ type: 'status', status: 'working' })
  }

  /** Early versions don't answer the question, but all answer the greeting after it. */
  async function settingsRefusedBy(ready: ClaudeProcess): Promise<string> {
    const of = run
    if (config.readOnly || of.hidesSettings) return ''
    const asked = ready.control('get_settings', {}, START_MS)
    if (!of.isGreeted) {
      of.isGreeted = true
      const greeted = ready.control('initialize', { hooks: STOP_HOOK }, START_MS)
      of.hidesSettings = await Promise.race([asked.then(() => false), greeted.then(() => true)])
    }
    return of.hidesSettings ? '' : refusedSettings((await asked).answer)
  }

  /** Once a plan is approved the program leaves the plan mode, and must not be taken back into it. */
  function followMode(reported: string | undefined) {
    if (!reported || config.readOnly) return
    const own = run.ownModes.indexOf(reported)
    run.ownModes.splice(0, own + 1)
    // A mode of ours that is still on its way, or was refused, is newer than this report.
    if (own >= 0 || run.ownModes.length > 0 || reported === modeOf(config.permissionMode)) return
    config.permissionMode = reported
    allowedForSession.clear()
    config.onModeChange?.(reported)
  }

  /** Such as when the tests have ended that the human has asked for: he reads it below the last answer. */
  function beginOwnTurn() {
    ownTurn.begin()
    ownTurn.goOn()
    startTurn({ turnId: `own-${randomUUID()}`, isOwn: true }, { text: '', source: 'self' })
  }

  async function noteTimers(of: typeof run, count: number) {
    of.timers = count
    of.timers = count + (await savedClaudeJobs({ folder: config.cwd, sessionId }))
  }

  function receive(message: Fields) {
    touch()
    if (message.type === 'system' && message.subtype === 'status') return followMode(textOnly(message.permissionMode))
    if (message.type === 'system' && message.subtype === 'background_tasks_changed') {
      // Watchers of its own count as "ambient".
      run.jobs = onlyObjects(message.tasks).filter(({ ambient }) => ambient !== true)
      return
    }
    const request = objectOrEmpty(message.request)
    if (message.type === 'control_request' && request.subtype === 'hook_callback') {
      void noteTimers(run, onlyObjects(objectOrEmpty(request.input).session_crons).length)
      claude?.write(hookResponse(message.request_id))
      return
    }
    if (message.type === 'control_request' && !REQUESTS.includes(request.subtype)) {
      claude?.write(refusal(message.request_id))
      return
    }
    if (message.type === 'control_cancel_request') {
      decline(
        requests,
        [...requests.keys()].filter((id) => idInProgram(id) === message.request_id),
        // Mostly a hook of the user's has answered it, and often with a yes.
        turn?.stopping ? DENY : { ...DENY, message: NOT_NEEDED },
      )
      return tellOwnWork()
    }
    if (!turn) {
      if (message.type === 'system' && OWN_TURN_SIGNS.includes(message.subtype)) ownTurn.begin()
      if (message.type === 'result') return ownTurn.end()
      if (message.type === 'user') return
      // A background agent works beside any turn.
      if (TURN_WORK.includes(message.type) && !message.parent_tool_use_id) beginOwnTurn()
    } else if (!turn.isOwn) {
      if (message.type === 'user' && message.isReplay === true) turn.heard = true
      // It may first have to do with a background command that has ended, or that its last process left behind.
      const isOwn = objectOrEmpty(message.origin).kind === 'task-notification'
      if (message.type === 'result' && isOwn && !turn.heard && !turn.stopping) return
    }
    for (const event of parser.feed(message, Date.now())) {
      if (event.type === 'session.init') {
        sessionId = idOrNothing(event.sessionId) ?? sessionId
        run.initSeen = true
        emit({ ...event, sessionId })
      } else if (event.type === 'permission.request') ask(event, request)
      else if (event.type === 'turn.end') {
        endTurn(withOwnCost(event))
        ownTurn.end()
      } else emit(event)
    }
  }

  function exited(exit: Exit, killed: boolean) {
    claude = undefined
    ownTurn.end()
    // Whoever ends it says so himself.
    const leftWork = !killed && leavesWork()
    if (turn) {
      for (const event of parser.closeTools(Date.now())) emit(event)
      endTurn({
        type: 'turn.end',
        turnId: turn.turnId,
        ...(killed ? STOPPED : { status: 'error', error: exitError(exit) }),
      })
    } else {
      decline(requests)
      if (exit.code && !killed) emit({ type: 'error', message: exitError(exit) })
    }
    if (leftWork) emit({ type: 'error', message: WORK_ENDED, fatal: true })
  }

  /** Claude Code deletes sessions that rest for a month. */
  async function sessionToResume() {
    const stored = config.sessionId ? await storedSession(sessionId, config) : undefined
    const restored = stored ? undefined : await config.restoreSession?.()
    if (!restored) return stored
    sessionId = restored
    return storedSession(restored, config)
  }

  /** For a Claude Code that can't read the file. On Windows lines end a command, and it does without. */
  async function instructionsAsText(unknown: readonly LateOption[]): Promise<string> {
    const file = unknown.includes('--append-system-prompt-file') && !platform.isWindows && config.systemPromptFile
    return file ? readFile(file, 'utf8') : ''
  }

  async function start(cancelled: AbortSignal): Promise<ClaudeProcess> {
    // The last process still writes the transcript; one that will not end must not block the chat for ever.
    await exitOf(claude, 'Claude').catch(() => {})
    const path = await findProgram('claude', config)
    if (!path) throw new Error(await missingProgram('claude'))
    const stored = await sessionToResume()
    const unknown = await optionsUnknownTo(path)
    const isLeft = stored && config.hadModel && !config.model
    const model = isLeft ? await ownClaudeModel(config.env, config.trusted ? config.cwd : undefined) : config.model
    const args = [
      ...(stored ? await withPresentInstructions(path) : []),
      ...claudeChatArgs({ ...config, model }, sessionId, !!stored, unknown, await instructionsAsText(unknown)),
    ]
    cancelled.throwIfAborted()

    const started = startClaude(path, args, config, (message) => {
      if (claude === started) receive(message)
    })
    void started.exited.then((exit) => claude === started && exited(exit, started.killed()))
    claude = started
    run = newRun(stored?.costUsd)
    // From now on there may be a transcript to resume.
    config.sessionId = sessionId
    return started
  }

  async function send(next: EngineTurn) {
    if (isBusy()) throw new Error(TURN_UNDER_WAY)
    starting = new AbortController()
    const { signal } = starting
    signal.addEventListener('abort', ownTurn.end)
    const { turnId, text } = next
    let ready: ClaudeProcess
    let refused: string
    try {
      await ownTurn.over()
      signal.throwIfAborted()
      if (run.hasOldRights || (run.outdated && !leavesWork())) living()?.kill('options', false)
      ready = living() ?? (await start(signal))
      startTurn({ turnId }, { text })
      refused = await settingsRefusedBy(ready)
    } finally {
      starting = undefined
    }
    // The program has ended, or is about to, and the turn with it.
    if (turn?.turnId !== turnId || ready.killed()) return
    if (refused) {
      // It takes seconds to notice that the file is mended.
      run.outdated = true
      return endTurn({ type: 'turn.end', turnId, status: 'error', error: refused })
    }
    if (ready.write(userMessage(next, run.initSeen ? sessionId : ''))) return
    // One that has just died says why.
    await exitOf(ready, 'Claude').catch(() => {})
    if (turn?.turnId !== turnId) return
    endTurn({ type: 'turn.end', turnId, status: 'error', error: NOT_DELIVERED })
    throw new Error(NOT_DELIVERED)
  }

  function respond(requestId: string, decision: PermissionDecision): boolean {
    const request = requests.get(requestId)
    if (!request || !claude?.write(controlResponse(request, decision))) return false
    const asShown = decision.behavior === 'allow' && request.kind === 'tool' && !decision.updatedInput
    if (asShown && decision.forSession) allowedForSession.add(actionOf(request))
    requests.delete(requestId)
    const remembered = withoutSecrets(decision, request.questions)
    emit({ type: 'permission.resolved', requestId, decision: remembered, by: 'human' })
    tellOwnWork()
    return true
  }

  async function setOptions(options: EngineOptions) {
    const modeBefore = modeOf(config.permissionMode)
    const changed = applyOptions(config, options)
    if (changed.includes('permissionMode')) allowedForSession.clear()
    if (changed.includes('model')) config.hadModel = true
    const running = living()
    if (!running) return
    const { model, permissionMode } = config
    const changeInPlace = {
      model: async () => isModelName(model) && (await running.control('set_model', { model })).confirmed,
      async permissionMode() {
        const mode = modeOf(permissionMode)
        // The program reports no change that is none.
        if (mode === modeBefore) return true
        const change = (mode: string) => {
          run.ownModes.push(mode)
          return running.control('set_permission_mode', { mode })
        }
        const { confirmed, error } = await change(mode)
        if (running !== claude) return confirmed
        run.staysAsking = error === 'bypass_not_launched'
        // The user may have chosen another mode meanwhile.
        if (run.staysAsking && config.permissionMode === permissionMode) {
          // In the mode of before it may refuse by itself what we would allow.
          const [settings] = await Promise.all([running.control('get_settings'), change('default')])
          if (running === claude) run.askRules = askRulesOf(settings.answer)
        }
        if (!confirmed && !run.staysAsking && turn) {
          emit({ type: 'status', status: requests.size > 0 ? 'needs_you' : 'working', detail: OLD_RIGHTS })
        }
        return confirmed
      },
      effort: () => false,
    }
    const taken = await Promise.all(changed.map((name) => changeInPlace[name]()))
    if (taken.every(Boolean) || running !== claude) return
    run.outdated = true
    // It goes on asking, and `isUnwanted` answers for the user.
    run.lacksOptions ||= changed.some((name, at) => !taken[at] && !(name === 'permissionMode' && run.staysAsking))
    const isMode = changed.some((name, at) => name === 'permissionMode' && !taken[at])
    const keepsRights = isMode && permissionMode !== 'bypassPermissions'
    // A turn is not cut short for it: the restart then comes before the next one.
    if (turn || ownTurn.over()) {
      run.hasOldRights ||= keepsRights
      if (keepsRights) throw new Error(OLD_RIGHTS)
      return
    }
    if (leavesWork()) {
      // The user may be looking at the site that it serves. Only rights that he has taken back can't wait.
      if (!keepsRights) return
      emit({ type: 'error', message: WORK_ENDED })
    }
    running.kill('options', false)
  }

  function kill(reason: string) {
    starting?.abort(new Error('Запуск Claude Code отменён'))
    if (turn) turn.stopping = true
    claude?.kill(reason, Boolean(turn))
  }

  async function stop() {
    // The turn that waits may be waiting for one of the program's own, which a later turn must not run into.
    if (starting) return kill('stop')
    const [stopped, running, asked] = [turn, living(), [...requests.keys()]]
    if (!running || !(stopped || asked.length > 0 || ownTurn.over())) return
    if (stopped) stopped.stopping = true
    if (!(await running.control('interrupt')).confirmed && turn === stopped) running.kill('stop', true)
    if (stopped) return
    refuse(asked)
    decline(requests, asked)
  }

  const state = () => ({
    alive: Boolean(living()),
    busy: isBusy(),
    isOnItsOwn: ownTurn.over() !== undefined,
    goesOnLater: run.timers > 0,
    awaitsHelpers: run.jobs.some(isHelper),
    lastActivity: lastActivity(),
    sessionId,
    pendingRequests: [...requests.keys()],
  })

  return withState(state, {
    engine: 'claude',
    chatId: config.chatId,
    send,
    respond,
    setOptions,
    stop,
    kill,
    backgroundWork: async () => run.jobs.map(({ description }) => textOnly(description) ?? UNNAMED_WORK),
    endsWorkNext: () => run.lacksOptions && leavesWork(),
    waitForExit: () => exitOf(claude, 'Claude'),
  })
}
