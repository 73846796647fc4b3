import { randomUUID } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { existingFolder } from '#main/base/path-guards'
import { settledWithin, withDeadline } from '#shared/base'
import { platform, type RunningProcess } from '#shared/platform'
import {
  type ChatEngineId,
  type ChatEventBody,
  type ChatMeta,
  type ChatSendInput,
  type ChatSendResult,
  type LoadedChat,
  memoryMark,
  type PermissionDecision,
  parseSlash,
  reduceChatEvents,
  type TurnSource,
} from '#shared/programs/chats'
import { isTaskWorktree } from '#shared/project/git'
import {
  type ChatChange,
  changeByCard,
  type NewChat,
  newChatMeta,
  patchedMeta,
  requireAllowed,
  requireRoom,
  withRightsFor,
} from './chat-rules.ts'
import { Delivery } from './delivery.ts'
import type { ChatManagerDeps } from './deps.ts'
import type { ChatEngine, KillReason } from './engine.ts'
import { EventPath } from './event-path.ts'
import { attentionOf } from './event-rules.ts'
import { colleagueWaits, stillWorks, TURN_UNDER_WAY, WORK_ENDED } from './failures.ts'
import { takeSessionAlong } from './former-home.ts'
import { handOver } from './hand-over.ts'
import { LiveChats, markOf } from './live-chats.ts'
import { isAtWork, isUsers, metaWith, safeChatId } from './meta.ts'
import { changedOptions, givenOptions } from './options.ts'
import { ChatRecords } from './records.ts'
import { worksIn } from './storage.ts'
import type { AgentCard } from './teammate.ts'
import { turnsText } from './turns-text.ts'

/** How long a removal waits for a program that works in a folder that is about to go. */
const REMOVE_WAIT_MS = 5000
/** Some programs have to be asked what they have running. The end of the application does not wait for one that is stuck. */
const LOOK_MS = 500
/** To look at all programs of the system may take seconds. */
const LOOK_AT_ALL_MS = 5000

const refuse = (error: string): ChatSendResult => ({ ok: false, error })

/** The owner of all chats of one process and of their programs. Callers wait for `init` before anything else. */
export class ChatManager {
  private readonly records: ChatRecords
  private readonly live: LiveChats
  private readonly events: EventPath
  private readonly delivery: Delivery
  /** By chat: the turn that is on its way to the program, and what keeps it from there when the user stops it. */
  private readonly sending = new Map<string, { result: Promise<unknown>; stopping: AbortController }>()
  private readonly switching = new Set<string>()
  /** A chat whose folder outlasts the process would be back at the next start. */
  private readonly removals = new Set<Promise<void>>()
  /** Programs of which the user has read that a colleague's message waits for what they have left computing. */
  private readonly holdUp = new WeakSet<ChatEngine>()
  private isDisposed = false

  constructor(private readonly deps: ChatManagerDeps) {
    this.records = new ChatRecords(deps.storage, (chats) => deps.broadcast('chats:changed', chats), deps.onStuck)
    const onSleep = (chatId: string) => {
      const status = this.get(chatId)?.status ?? 'idle'
      this.events.emitLocal(chatId, { type: 'status', status: isAtWork(status) ? 'idle' : status })
    }
    const keepsWork = async (chatId: string) => {
      const chat = this.get(chatId)
      if (!chat) return false
      // The user may be looking at the site that it serves, or rely on what it has promised to do later. A server that the agent
      // of a task has left would only take the place of others, unlike its training.
      return isUsers(chat) || Boolean(await this.live.leftComputing(chatId))
    }
    this.live = new LiveChats(deps.settings, onSleep, (chatId) => deps.programEnded?.(chatId), keepsWork)
    this.events = new EventPath(deps, this.records, this.live)
    this.delivery = new Delivery(deps, this.records, this.live, this.events)
  }

  init(): Promise<void> {
    return this.records.load()
  }

  /** Pinned chats first, then the newest. */
  list(filter: Partial<Pick<ChatMeta, 'kind' | 'agentId' | 'workspaceId' | 'engine' | 'status'>> = {}): ChatMeta[] {
    const wanted = Object.entries(filter) as [keyof typeof filter, unknown][]
    return this.records.list().filter((meta) => wanted.every(([name, value]) => !value || meta[name] === value))
  }

  get(chatId: string): ChatMeta | undefined {
    return this.records.get(chatId)
  }

  isLive(chatId: string): boolean {
    return this.live.engineOf(chatId)?.alive ?? false
  }

  /** Whether a turn of the chat would be taken now: none is under way, and not too many other agents are at work. */
  hasPlaceFor(chatId: string): boolean {
    return !this.isBusy(chatId) && !this.isOnItsOwn(chatId) && this.live.hasPlaceFor(chatId)
  }

  /** The chat's program does something that it has begun by itself, or is about to, which no event tells. */
  isOnItsOwn(chatId: string): boolean {
    return this.live.engineOf(chatId)?.isOnItsOwn ?? false
  }

  /**
   * What the chat's agent has said so far is not its last word: others that it has sent out are at work, or it is about to
   * go on with their report.
   */
  isUnfinished(chatId: string): boolean {
    return Boolean(this.live.engineOf(chatId)?.awaitsHelpers) || this.isOnItsOwn(chatId)
  }

  /** What the chat's agent has said last on the last message to it, if anything. */
  answerOf(chatId: string): string | undefined {
    return this.events.answerOf(chatId)
  }

  /** The chat's agent works on or will do so by itself, also when no turn is under way: for its helpers, or by a timer. */
  goesOn(chatId: string): boolean {
    return this.isUnfinished(chatId) || Boolean(this.live.engineOf(chatId)?.goesOnLater)
  }

  /** Something that the chat's agent has started runs on, such as a site, or a timer will begin a turn. */
  leavesWork(chatId: string): Promise<boolean> {
    return withDeadline(this.live.leavesWork(chatId), LOOK_MS, () => false).catch(() => false)
  }

  /** The name of what the chat's agent has left at work, such as a training, unlike a server. It ends with the chat's program. */
  leftWork(chatId: string): Promise<string | undefined> {
    return withDeadline(this.live.leftWork(chatId), LOOK_AT_ALL_MS, () => undefined).catch(() => undefined)
  }

  /** The same, when it would end for the chat's next turn, because that `clears` or another program has to take it. */
  async endsForNextTurn(chatId: string, clears = false): Promise<string | undefined> {
    // Such a turn is refused.
    if (this.isBusy(chatId) || this.hasOwnTurn(chatId)) return undefined
    return clears || (await this.live.isBehind(chatId)) ? this.leftWork(chatId) : undefined
  }

  /**
   * The chats with whose programs more would end than a turn: in the user's own that may be a site, in reports of routines only
   * what can't be made good, such as a training.
   */
  async leavingWork(lookMs = LOOK_AT_ALL_MS): Promise<ChatMeta[]> {
    const live = this.list().filter((chat) => this.isLive(chat.id) && !isTaskWorktree(chat.cwd, chat.gitBranch))
    const leaves = await Promise.all(
      live.map((chat) => (isUsers(chat) ? this.leavesWork(chat.id) : this.computingOf(chat.id, lookMs))),
    )
    return live.filter((chat, at) => leaves[at] || (isUsers(chat) && this.goesOn(chat.id)))
  }

  async create(input: NewChat): Promise<ChatMeta> {
    await this.init()
    const agentId = input.kind === 'agent' ? safeChatId(input.agentId) : undefined
    if (input.kind === 'agent' && !agentId) throw new Error('не указан агент')
    const agent = agentId ? (await this.deps.agentContext?.(agentId))?.agent : undefined
    if (agentId && !agent) throw new Error('агент не найден')
    const id = safeChatId(this.deps.newChatId?.() || randomUUID())
    if (!id || this.get(id)) throw new Error('Некорректный или занятый ID чата')
    const project = agent ? '' : input.cwd?.trim()
    // One that was moved away would be there again, empty, and the agent would work in it.
    if (project) await existingFolder(project)
    const cwd = agent?.home || project || this.deps.storage.defaultCwd(id)
    const meta = newChatMeta(input, { id, agentId, cwd }, agent)
    requireRoom(this.list(), meta)
    await mkdir(cwd, { recursive: true })
    await this.records.putNow(meta)
    return meta
  }

  async update(chatId: string, patch: ChatChange): Promise<ChatMeta | undefined> {
    const meta = this.get(chatId)
    if (!meta) return undefined
    requireAllowed(meta, patch)
    if (patch.engine && patch.engine !== meta.engine) return this.switchEngine(chatId, patch.engine)
    this.records.put(patchedMeta(meta, patch))
    const options = givenOptions(patch)
    if (options.permissionMode !== undefined) this.delivery.forgetAllowed(chatId)
    if (Object.keys(options).length > 0) await this.live.setOptions(chatId, options)
    return this.get(chatId)
  }

  async remove(chatId: string): Promise<boolean> {
    const meta = this.get(chatId)
    if (!meta) return false
    const { storage } = this.deps
    if (isTaskWorktree(meta.cwd, meta.gitBranch) && isAtWork(meta.status)) {
      await this.stop(chatId)
      // Its task waits for the end of the turn, which may come after the stop, but not after the program's end.
      await settledWithin(this.endProgram(chatId, 'remove'), REMOVE_WAIT_MS)
    }
    const removal = this.forget(chatId, worksIn(meta, storage.dir(meta)))
      .then(() => storage.remove(meta))
      .catch((error) => console.error('[chat] не удалось удалить папку чата:', error))
      .finally(() => this.removals.delete(removal))
    this.removals.add(removal)
    await removal
    return true
  }

  /** The chats' folders go with the agent's own. */
  async removeAgentChats(agentId: string): Promise<number> {
    const chats = this.list().filter((meta) => meta.agentId === agentId)
    await Promise.all(chats.map(({ id }) => this.forget(id, true)))
    return chats.length
  }

  async load(chatId: string, limit?: number): Promise<LoadedChat> {
    const tail = await this.events.readTail(chatId, limit)
    return { meta: this.records.require(chatId), ...tail, live: this.isLive(chatId) }
  }

  async readText(chatId: string, turns = 3): Promise<string> {
    const { events } = await this.load(chatId)
    return turnsText(reduceChatEvents(chatId, events).turns.slice(-Math.max(1, turns)))
  }

  /**
   * Rejects only for other rights in a read-only chat, and when there is no place for the attachments' copies. `news`: what
   * only the agent is told.
   */
  async send(input: ChatSendInput, source: TurnSource = 'human', news?: string): Promise<ChatSendResult> {
    const { chatId } = input
    const text = input.text.replaceAll('\r\n', '\n').trim()
    const command = parseSlash(text)
    const isClearing = command?.name === 'clear'
    // The user is asked before he sends something. For the others nobody may be there to answer. To look takes a moment, in
    // which a message of his own is still taken.
    const job = source === 'human' ? undefined : await this.endsForNextTurn(chatId, isClearing)
    if (job && this.get(chatId)) {
      if (source === 'agent') this.tellOfColleague(chatId, job)
      return refuse(stillWorks(job))
    }
    const meta = this.get(chatId)
    if (this.switching.has(chatId)) return refuse('Беседа переносится в другой движок')
    if (!meta) return refuse('чат не найден')
    const attachments = input.attachments?.filter(Boolean) ?? []
    if (!text && attachments.length === 0) return refuse('пустой ход')
    if (isClearing && command.args) return refuse('Отправьте /clear отдельно, а остальное — следующим сообщением')
    if (this.isBusy(chatId)) return refuse(TURN_UNDER_WAY)
    const isFromUser = source === 'human' || source === 'yelt'
    if (meta.routineRunId && isFromUser && !meta.takenOver) this.records.put(metaWith(meta, { takenOver: true }))

    const options = changedOptions(input, meta)
    const stopping = new AbortController()
    const deliver = async () => {
      if (Object.keys(options).length > 0) await this.update(chatId, options)
      const endsProgram = isClearing || (await this.live.isBehind(chatId))
      if (this.isDisposed) return refuse('Приложение закрывается')
      if (endsProgram && this.hasOwnTurn(chatId)) return refuse(TURN_UNDER_WAY)
      if (isClearing) return this.clear(chatId, input.messageId)
      const { messageId } = input
      return this.delivery.deliver({ chatId, text, attachments, source, messageId, news, stopped: stopping.signal })
    }
    const deliverSafely = async () => {
      const answer = await deliver()
      // The page gives up its own copy of the message with this answer: a crash must not cost both.
      await this.records.journalSettled(chatId)
      return answer
    }
    const result = deliverSafely().finally(() => this.sending.delete(chatId))
    this.sending.set(chatId, { result, stopping })
    return result
  }

  /** The user has heard of this failure already, such as by the last run of a routine, which had a chat of its own. */
  noteFailure(chatId: string, failure: string): void {
    this.events.noteFailure(chatId, failure)
  }

  /** Shows everywhere that the chat waits for the user's answer, who is asked elsewhere. Answers what takes that back. */
  waitForUser(chatId: string, question: string): () => void {
    const meta = this.get(chatId)
    if (!meta || isAtWork(meta.status)) return () => {}
    const { status } = meta
    const asking = metaWith(meta, { status: 'needs_you', question, updatedAt: Date.now() })
    this.records.put(asking)
    this.deps.attention({ ...attentionOf(asking, 'question', question), inDialog: true }, asking)
    return () => {
      const now = this.get(chatId)
      if (!now?.question) return
      // What a colleague has sent may be at work by now, or ask something itself.
      const isWaiting = now.status === 'needs_you' && !this.live.engineOf(chatId)?.pendingRequests.length
      this.records.put(metaWith(now, { status: isWaiting ? status : now.status, question: undefined }))
      if (isWaiting) this.deps.attentionDrop(chatId)
    }
  }

  async stop(chatId: string): Promise<boolean> {
    const engine = this.live.engineOf(chatId)
    const sending = this.sending.get(chatId)
    if (engine && (engine.busy || !sending)) {
      // While a turn is on its way in, the program may have to end for it.
      const leavesWork = sending && engine.alive && this.live.leavesWork(chatId).catch(() => false)
      await engine.stop()
      if (!engine.alive && (await leavesWork) && this.get(chatId)) this.tellOfEndedWork(chatId)
      return true
    }
    // A turn on its way to the program does not get there. What the agent has left running there goes on.
    sending?.stopping.abort()
    if (engine?.alive) await engine.stop()
    else this.live.drop(chatId, 'stop')
    return sending !== undefined
  }

  async permission(chatId: string, requestId: string, decision: PermissionDecision): Promise<boolean> {
    return (await this.live.engineOf(chatId)?.respond(requestId, decision)) ?? false
  }

  /** Ends the chat's program, because what it was started with no longer holds. The next turn starts another. */
  endProgram(chatId: string, why: KillReason): Promise<void> {
    this.live.drop(chatId, why)
    return this.live.exited(chatId)
  }

  /** Ends the chat's program, and what its agent has left running without it, such as a server behind `nohup`. */
  async endWork(chatId: string): Promise<void> {
    await this.endProgram(chatId, 'idle').catch(() => {}) // one that will not go is killed with the rest
    // Another turn may have begun meanwhile, and its program has the same mark.
    if (!this.isBusy(chatId)) await platform.killMarked?.(markOf(chatId))
  }

  /**
   * What the agents of these chats have left running. Their programs end, but not the user's own, nor where something would
   * that can't be made good.
   */
  async leftRunning(chatIds: readonly string[]): Promise<RunningProcess[]> {
    const computing = await Promise.all(chatIds.map((chatId) => this.computingOf(chatId)))
    const idle = chatIds.filter((chatId, at) => {
      const meta = this.get(chatId)
      return meta && !computing[at] && !isUsers(meta) && !this.isBusy(chatId)
    })
    // One that will not go must not hide what the others have left.
    await Promise.all(idle.map((chatId) => this.endProgram(chatId, 'idle').catch(() => {})))
    // A program that stays has the same mark, and so have its servers of tools.
    const ended = chatIds.filter((chatId) => !this.isLive(chatId) && !this.isBusy(chatId))
    const left = (await platform.markedPrograms?.(ended.map(markOf))) ?? []
    return [...computing.filter((program) => program !== undefined), ...left]
  }

  /**
   * What the programs of these chats were started with holds no longer: no later turn may have it. Unless something was only
   * `added`, which can wait for a training.
   */
  outdatePrograms(concerns: (chatId: string) => boolean = () => true, added = false): void {
    this.live.outdate(concerns, added)
  }

  /**
   * A program at work has lower rights at once, where it can take them. All else that the card says comes with the next
   * turn.
   */
  async followTeammate(agentId: string, card: AgentCard, before: AgentCard): Promise<void> {
    await this.init()
    const chats = this.list({ agentId })
    // With the same card only notes or skills are others, which can wait for a training.
    this.outdatePrograms((chatId) => this.get(chatId)?.agentId === agentId, card === before)
    await Promise.all(chats.map((chat) => this.update(chat.id, changeByCard(chat, card, before))))
  }

  async dispose(graceMs = 0): Promise<void> {
    this.isDisposed = true
    this.events.close()
    // A turn without a place yet would get one, and start a program that nobody ends.
    for (const { stopping } of this.sending.values()) stopping.abort()
    for (const { id } of await this.leavingWork(LOOK_MS)) {
      const chat = this.get(id)
      // A turn that is cut off tells so itself. A chat also waits for the user when a helper asks after the turn.
      if (!chat || (isAtWork(chat.status) && (this.isBusy(id) || this.isOnItsOwn(id)))) continue
      this.events.emitLocal(id, { type: 'error', message: WORK_ENDED })
      this.records.put(metaWith(chat, { unread: true }))
    }
    for (const { id } of this.list()) this.events.forget(id)
    await Promise.all([this.live.endAll(graceMs), this.records.flush()])
    // The programs have had their last word.
    await Promise.all([this.records.flush(), ...this.removals])
  }

  /** The agent forgets the conversation, which stays on the screen. */
  private async clear(chatId: string, messageId: string | undefined): Promise<ChatSendResult> {
    await this.endForUser(chatId, 'options')
    this.delivery.forgetAllowed(chatId)
    const turnId = `t-${randomUUID()}`
    const events: ChatEventBody[] = [
      { type: 'turn.start', turnId, text: '/clear', messageId },
      ...memoryMark(turnId, 'clearing'),
      { type: 'turn.end', turnId, status: 'ok' },
    ]
    for (const event of events) this.events.emitLocal(chatId, event)
    const meta = this.records.require(chatId)
    await this.records.putNow(metaWith(meta, { nativeSessionId: undefined, conversationId: undefined }))
    return { ok: true, turnId }
  }

  private computingOf(chatId: string, lookMs = LOOK_AT_ALL_MS): Promise<RunningProcess | undefined> {
    return withDeadline(this.live.leftComputing(chatId), lookMs, () => undefined).catch(() => undefined)
  }

  private isBusy(chatId: string): boolean {
    return this.sending.has(chatId) || Boolean(this.live.engineOf(chatId)?.busy)
  }

  /** The agent answers without a message, which one of the user's would wait for. */
  private hasOwnTurn(chatId: string): boolean {
    return this.isOnItsOwn(chatId) && isAtWork(this.records.require(chatId).status)
  }

  /** Ends the program for something that the user does, who may not expect all that ends with it. */
  private async endForUser(chatId: string, why: KillReason) {
    const leavesWork = await this.live.leavesWork(chatId)
    this.live.drop(chatId, why)
    if (leavesWork) this.tellOfEndedWork(chatId)
  }

  /** The user reads it now, and the agent with its next turn. */
  private tellOfEndedWork(chatId: string) {
    const { status } = this.records.require(chatId)
    this.events.emitLocal(chatId, { type: 'status', status, detail: WORK_ENDED })
  }

  /** Once: the message is brought again and again. */
  private tellOfColleague(chatId: string, job: string) {
    const engine = this.live.engineOf(chatId)
    const { status, question } = this.records.require(chatId)
    // While the user is asked something elsewhere, the chat only seems to wait, and its journal must not say so.
    if (!engine || question || this.holdUp.has(engine)) return
    this.holdUp.add(engine)
    this.events.emitLocal(chatId, { type: 'status', status, detail: colleagueWaits(job) })
    // A bot may work for ever, and so may the message wait if nobody sees that.
    this.records.put(metaWith(this.records.require(chatId), { unread: true }))
  }

  private async forget(chatId: string, waitsForProgram: boolean) {
    const meta = this.get(chatId)
    const written = this.records.forget(chatId)
    this.live.drop(chatId, 'remove')
    this.delivery.forgetAllowed(chatId)
    this.events.forget(chatId)
    if (meta && isAtWork(meta.status)) this.events.tellCutOff(meta)
    this.deps.attentionDrop(chatId)
    // A turn on its way would make the folder anew.
    const writers = Promise.allSettled([
      this.sending.get(chatId)?.result,
      waitsForProgram && this.live.exited(chatId),
      meta && isTaskWorktree(meta.cwd, meta.gitBranch) && this.endWork(chatId),
    ])
    await Promise.all([written, settledWithin(writers, REMOVE_WAIT_MS)])
  }

  private async switchEngine(chatId: string, engine: ChatEngineId): Promise<ChatMeta> {
    if (this.switching.has(chatId)) throw new Error('Перенос уже выполняется')
    if (this.isBusy(chatId) || this.hasOwnTurn(chatId)) throw new Error('Сначала дождитесь ответа или остановите ход')
    this.switching.add(chatId)
    try {
      await this.endForUser(chatId, 'engine')
      await this.live.exited(chatId)
      const current = () => this.records.require(chatId)
      const { agentId } = current()
      const card = agentId ? (await this.deps.agentContext?.(agentId))?.agent : undefined
      await takeSessionAlong(current())
      // Without a session there is none to carry, and what was said is in the journal.
      const lost = (await this.delivery.hasGaps(chatId)) ? ({ isLost: true } as const) : undefined
      const { sessionId, conversationId, warnings } = current().nativeSessionId
        ? await handOver(current(), engine, this.deps.handoff, () => this.delivery.history(chatId), lost)
        : { ...current(), sessionId: undefined, warnings: [] }
      const session = { engine, nativeSessionId: sessionId, conversationId }
      const allowed = withRightsFor(engine, current(), card)
      const withoutOptions = patchedMeta(allowed, { model: '', effort: '' })
      await this.records.putNow(metaWith(withoutOptions, { ...session, status: 'idle' }))
      for (const detail of warnings) this.events.emitLocal(chatId, { type: 'status', status: 'idle', detail })
      return current()
    } finally {
      this.switching.delete(chatId)
    }
  }
}
