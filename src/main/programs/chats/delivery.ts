import { randomUUID } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { gitToTrust } from '#main/base/git'
import { locate, removeHalfServers } from '#main/base/platform'
import { isTrusted, untrustedSettings } from '#main/base/trust'
import { fileFailure, platform, requireDisk, requireFolder } from '#shared/platform'
import { type CanonSession, renderDigest } from '#shared/programs/canon'
import type { ChatEngineId, ChatEvent, ChatMeta, ChatSendResult, ChatTurn, TurnSource } from '#shared/programs/chats'
import { harnessLabel } from '#shared/programs/harness'
import { stageAttachments } from './attachments.ts'
import { patchedMeta } from './chat-rules.ts'
import type { ChatManagerDeps } from './deps.ts'
import type { ChatEngine, EngineTurn } from './engine.ts'
import type { EventPath } from './event-path.ts'
import { BROKEN_OFF, explain, StartForbidden, WORK_ENDED } from './failures.ts'
import { takeSessionAlong } from './former-home.ts'
import { handOver } from './hand-over.ts'
import { answersIn, conversationOf, foldEvents, recallOf, rememberedTurns } from './history.ts'
import { prepareLaunch, projectFolder } from './launch.ts'
import type { LiveChat, LiveChats } from './live-chats.ts'
import { isAwaited, metaWith } from './meta.ts'
import { asEffort } from './options.ts'
import { ownPrograms, waitsForTrust } from './own-programs.ts'
import type { ChatRecords } from './records.ts'
import { lacksAnswers } from './stored-answers.ts'

const withoutTrust = (own: readonly string[]) =>
  `Агент работает без настроек проекта${own.length > 0 ? ` (не запускаются и ${own.join(', ')})` : ''}: ` +
  'доверие к папке не подтверждено. ' +
  'YeltoCode спросит о нём при вашем следующем сообщении, а если вы уже отказались — после перезапуска.'

const newWaits = (jobs: string) =>
  `Новые настройки подействуют позже: вместе с программой агента прервалась бы и работа в фоне (${jobs}). ` +
  'Чтобы не ждать, попросите агента её остановить.'

const realPathOf = (path: string) => realpath(path).catch(() => path)

/** Enough of the journal to see whether it ends inside a turn. */
const LAST_EVENTS = 100
/** For what the last turns were about. */
const RECALLED_EVENTS = 400
/** More than a model's memory holds. */
const HISTORY_EVENTS = 20_000
/** Of a conversation that can only be retold. */
const DIGEST_CHARS = 60_000

/**
 * Comes before the environment of the chat's program is made: the user may have another Node.js since the start, or have
 * installed the program into a folder that only newer shells know.
 */
async function realEngines(engine: ChatEngineId) {
  await Promise.all([platform.followNvm?.(), removeHalfServers()])
  if (!(await locate(engine))) await platform.prepareEnvironment()
  return (await import('./engines/index.ts')).createChatEngine
}

const turnsOf = async (chatId: string, events: readonly ChatEvent[]): Promise<ChatTurn[]> =>
  rememberedTurns((await foldEvents(chatId, events)).turns)

/** Since the last turn. */
const toldOfEndedWork = (events: readonly ChatEvent[]): boolean =>
  events
    .slice(events.findLastIndex(({ type }) => type === 'turn.start') + 1)
    .some((event) => (event.type === 'status' ? event.detail : event.type === 'error' && event.message) === WORK_ENDED)

export interface Turn {
  chatId: string
  text: string
  attachments: string[]
  source: TurnSource
  messageId: string | undefined
  /** For the agent alone. Its program starts with that. */
  news?: string
  stopped: AbortSignal
}

/** Brings a turn to the chat's program, and starts one when there is none. The caller sends one turn at a time. */
export class Delivery {
  /** By chat: what the user has allowed there for the whole conversation. */
  private readonly allowed = new Map<string, Set<string>>()
  /** By chat: the files and folders that he has attached. A link that takes the place of one later is none of them. */
  private readonly sent = new Map<string, Set<string>>()
  /** Sessions with thoughts of the model for another account: in these the present one gets no answer. */
  private readonly locked = new Set<string>()

  constructor(
    private readonly deps: ChatManagerDeps,
    private readonly records: ChatRecords,
    private readonly live: LiveChats,
    private readonly events: EventPath,
  ) {}

  async deliver({ chatId, text, attachments, source, messageId, news, stopped }: Turn): Promise<ChatSendResult> {
    let place: LiveChat | undefined
    const requireWanted = () => {
      if (stopped.aborted) throw new Error(BROKEN_OFF)
    }
    try {
      let engine: ChatEngine
      try {
        place = await this.live.reserve(chatId)
        requireWanted()
        if (place.engine) {
          const { cwd } = this.records.require(chatId)
          await requireDisk(cwd)
          // A program that still runs would make the folder anew, and work there beside the renamed project.
          requireFolder(cwd)
        }
        engine = place.engine ?? (await this.makeEngine(chatId, place, news))
        // With each turn: a page shows it until the next message.
        const detail = [place.leftOut, place.waitsFor && newWaits(place.waitsFor)].filter(Boolean).join(' ')
        if (detail) {
          const { status } = this.records.require(chatId)
          this.events.emitLocal(chatId, { type: 'status', status, detail })
        }
      } catch (error) {
        // A chat that has not begun is none that failed: the message is in its input again.
        return this.fail(chatId, error, this.records.get(chatId)?.nativeSessionId ? { fatal: true } : undefined)
      }
      const { turn, refs, warnings } = await this.compose(chatId, text, attachments)
      try {
        const { events } = await this.events.readTail(chatId, RECALLED_EVENTS)
        // The user has read it, and may say no more than "go on".
        place.endedWork ||= toldOfEndedWork(events)
        turn.recall = recallOf(await turnsOf(chatId, events), turn.text, place.endedWork)
        this.requireCurrent(chatId, place)
        requireWanted()
        place.turn = turn
        this.events.expectTurn(chatId, { turnId: turn.turnId, refs, source, messageId })
        await engine.send(turn)
        if (turn.recall) place.endedWork = false
      } catch (error) {
        return this.fail(chatId, error)
      } finally {
        // Its pictures would stay in memory as long as the program runs.
        place.turn = undefined
      }
      // In the turn, whose start clears the errors of before.
      for (const warning of warnings) this.events.emitLocal(chatId, { type: 'error', message: `вложение: ${warning}` })
      return { ok: true, turnId: turn.turnId }
    } finally {
      if (place) place.isReserved = false
    }
  }

  /** The conversation has ended, or its rights are others. */
  forgetAllowed(chatId: string): void {
    this.allowed.get(chatId)?.clear()
    if (this.records.get(chatId)) return
    this.allowed.delete(chatId)
    this.sent.delete(chatId)
  }

  /** After a start of the application by the journal. */
  private async sentIn(chatId: string): Promise<Set<string>> {
    const known = this.sent.get(chatId)
    if (known) return known
    const { events } = await this.events.readTail(chatId, RECALLED_EVENTS)
    const attached = (await turnsOf(chatId, events)).flatMap(({ user }) => user.attachments ?? [])
    const sent = new Set(await Promise.all(attached.map(({ path, source = path }) => realPathOf(source))))
    this.sent.set(chatId, sent)
    return sent
  }

  /** The conversation as the journal has it. */
  async history(chatId: string): Promise<CanonSession> {
    const { events } = await this.events.readTail(chatId, HISTORY_EVENTS)
    return conversationOf(this.records.require(chatId), await turnsOf(chatId, events))
  }

  /** The program has not stored all that the journal has. `env`: with which it will run. */
  async hasGaps(chatId: string, env?: Readonly<Record<string, string>>): Promise<boolean> {
    const { events } = await this.events.readTail(chatId, RECALLED_EVENTS)
    const turns = await turnsOf(chatId, events)
    const meta = this.records.require(chatId)
    return lacksAnswers(meta, answersIn(turns, events, meta.nativeSessionId), env)
  }

  /** A chat may rest for months, and its program throws old sessions away. */
  private async restoreSession(
    chatId: string,
    place: LiveChat,
    { isLocked = false, modelProvider }: { isLocked?: boolean; modelProvider?: unknown },
  ): Promise<string | undefined> {
    const session = await this.history(chatId)
    const meta = this.requireCurrent(chatId, place)
    // Questions without an answer are told with the turn.
    if (!session.messages.some(({ role }) => role === 'assistant')) return undefined
    const tell = (detail: string) =>
      this.events.emitLocal(chatId, { type: 'status', status: this.records.require(chatId).status, detail })
    try {
      const lost = { isLost: true, crossAccount: isLocked || this.locked.has(meta.nativeSessionId ?? '') } as const
      const made = await handOver(meta, meta.engine, this.deps.handoff, async () => session, lost, modelProvider)
      this.records.put(metaWith(this.requireCurrent(chatId, place), { conversationId: made.conversationId }))
      if (meta.nativeSessionId) for (const warning of made.warnings) tell(warning)
      if (place.turn) place.turn.recall = undefined
      return made.sessionId
    } catch (error) {
      this.requireCurrent(chatId, place)
      console.error('[chat] беседа не записана в новую сессию:', error)
      // The digest has its reader go on where the conversation broke off, and it comes with a new message.
      const digest = renderDigest(session, { maxChars: DIGEST_CHARS })
      if (place.turn) place.turn.recall = `${digest}\n- Сначала ответь на новое сообщение, с которым это пришло.`
      tell(`${harnessLabel(meta.engine)} не хранит начало этой беседы: агент знает его в кратком пересказе.`)
      return undefined
    }
  }

  private fail(chatId: string, error: unknown, how?: { fatal: true }): ChatSendResult {
    const { error: message, failure } = explain(this.records.get(chatId)?.engine ?? 'claude', fileFailure(error))
    this.events.emitLocal(chatId, { type: 'error', message, ...how })
    return { ok: false, error: message, failure: (error instanceof StartForbidden && error.failure) || failure }
  }

  /** During any wait the chat may have been removed, or its place closed. Nobody could end a program started then. */
  private requireCurrent(chatId: string, place: LiveChat) {
    const meta = this.records.require(chatId)
    if (!this.live.isCurrent(chatId, place)) throw new Error(BROKEN_OFF)
    return meta
  }

  /** What is told when something is. Nobody is asked here, because a turn may come at night: who sends one has asked. */
  private async leftOut({ cwd, engine, readOnly }: ChatMeta): Promise<string | undefined> {
    if (readOnly || (await isTrusted(cwd))) return undefined
    const untrusted = await untrustedSettings(cwd, engine, [
      ...(await gitToTrust(cwd)),
      ...(await waitsForTrust(engine, cwd)),
    ])
    return untrusted && withoutTrust(await ownPrograms(engine))
  }

  private async makeEngine(chatId: string, place: LiveChat, news?: string): Promise<ChatEngine> {
    const { deps, events } = this
    const current = () => this.requireCurrent(chatId, place)
    // Two programs must not write one session. For one that will not go, the next is still the better try.
    await this.live.exited(chatId).catch((error) => console.error('[chat] прежний процесс не завершился:', error))
    // A turn that a crash cut off would otherwise be shown as working for ever.
    await events.readTail(chatId, LAST_EVENTS)
    const sent = await this.sentIn(chatId)
    const createEngine = deps.createEngine ?? (await realEngines(current().engine))

    const { cwd, engine, chosenFor } = current()
    const project = await projectFolder(current())
    place.isBehind = false
    const plan = await deps.netPlan({ chatId, cwd, project: chosenFor ?? project, engine })
    if (plan.block) throw new StartForbidden(plan.block, plan.failure)
    if (plan.note) events.emitLocal(chatId, { type: 'status', status: current().status, detail: plan.note })

    await takeSessionAlong(current(), plan.env)
    const hasGaps = await this.hasGaps(chatId, plan.env)
    const trusted = await isTrusted(cwd)
    place.leftOut = await this.leftOut(current())
    const wasAwaited = isAwaited(current())
    const launch = await prepareLaunch(current(), { project, trusted, news }, plan, deps)
    const { surroundings, session, hasOtherLogin, hasOtherSkills, hasOtherSetup } = launch
    place.hasOtherSetup = hasOtherSetup
    /** The agent still believes that it must finish all its work within the turn. */
    const isFreeByNow = () => {
      const meta = this.records.get(chatId)
      return wasAwaited && meta !== undefined && !isAwaited(meta)
    }
    place.isOutdated = async () =>
      hasOtherLogin() ||
      (!trusted && (await isTrusted(cwd))) ||
      // Neither is worth the server that the agent has left running.
      ((hasOtherSkills() || isFreeByNow()) && !(await this.live.leavesWork(chatId)))
    if (place.isBehind) {
      // The user has chosen otherwise meanwhile.
      session?.release()
      return this.makeEngine(chatId, place, news)
    }
    const allowed = this.allowed.get(chatId) ?? new Set<string>()
    this.allowed.set(chatId, allowed)
    try {
      // The chat's options as they are now: the user may have changed them meanwhile.
      const { nativeSessionId, effort, permissionMode, hadModel } = current()
      const model = () => plan.model || this.records.get(chatId)?.model
      let modelOfTurn: string | undefined
      const { claudeEffort, chatBare } = deps.settings()
      place.engine = createEngine(engine, {
        ...surroundings,
        chatId,
        cwd,
        trusted,
        sessionId: hasGaps || this.locked.has(nativeSessionId ?? '') ? undefined : nativeSessionId,
        restoreSession: (isLocked) =>
          this.restoreSession(chatId, place, { isLocked, modelProvider: plan.providerConfig?.model_provider }),
        model: model(),
        hadModel: Boolean(hadModel),
        effort: effort ?? asEffort(claudeEffort),
        permissionMode,
        allowed,
        sent,
        bare: chatBare,
        onEvent: (event) => {
          if (event.type === 'turn.start') modelOfTurn = model()
          events.onEngineEvent(event)
          if (event.type === 'turn.end' && event.failure?.kind === 'account') {
            this.locked.add(this.records.get(chatId)?.nativeSessionId ?? '')
            place.isBehind = true
          }
          // A turn that fails leaves the conversation with the model of before.
          const isAnswered = event.type === 'turn.end' && event.status === 'ok'
          if (engine === 'claude' && isAnswered && !modelOfTurn) this.noteModel(chatId, undefined)
        },
        onModeChange: (mode) => {
          if (!this.live.isCurrent(chatId, place)) return
          const meta = current()
          // With its plan approved, the agent has the rights of before.
          const permissionMode = (meta.permissionMode === 'plan' && meta.modeBeforePlan) || mode
          this.records.put(patchedMeta(meta, { permissionMode }))
          if (permissionMode !== mode) void this.live.setOptions(chatId, { permissionMode })
        },
      })
      if (engine === 'claude' && plan.model) this.noteModel(chatId, hadModel ?? 'account')
    } catch (error) {
      session?.release()
      throw error
    }
    place.release = () => session?.release()
    return place.engine
  }

  private noteModel(chatId: string, hadModel: ChatMeta['hadModel']) {
    const meta = this.records.get(chatId)
    if (meta && meta.hadModel !== hadModel) this.records.put(metaWith(meta, { hadModel }))
  }

  private async compose(chatId: string, typed: string, paths: string[]) {
    const text = typed || 'Смотри вложения.'
    const turn: EngineTurn = { turnId: `t-${Date.now().toString(36)}-${randomUUID().slice(0, 8)}`, text }
    const meta = this.records.get(chatId)
    if (!meta || paths.length === 0) return { turn, refs: [], warnings: [] }
    const { refs, blocks, imagePaths, originals, warnings } = await stageAttachments(this.deps.storage.dir(meta), paths)
    const sent = await this.sentIn(chatId)
    for (const path of paths) sent.add(await realPathOf(path))
    const attached = {
      blocks: [{ type: 'text' as const, text }, ...blocks],
      imagePaths,
      originals: originals.join('\n'),
    }
    return { turn: { ...turn, ...attached }, refs, warnings }
  }
}
