import { rm, statfs, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { configuration, pidAlive } from '#main/base/platform'
import type { ChatAttention } from '#main/programs/chats'
import { messageOf, serialQueue, serialQueues, settledWithin } from '#shared/base'
import { PRIVATE_FILE } from '#shared/platform'
import type { ChatEvent } from '#shared/programs/chats'
import {
  type CommandInput,
  type CommandKind,
  commandScope,
  type ExecutionEvent,
  type ExecutionOperation,
  type ExecutionSummary,
  type ExecutorConfiguration,
  type ExecutorEndpoint,
  type ExecutorSnapshot,
  isStop,
  type RecordKind,
  type TaskGrant,
  type Unheard,
} from '#shared/team/executor'
import { ExecutionClient, ExecutorRefusal, LOST } from './client.ts'
import { type DesktopIntent, DesktopIntents, intentDigest } from './intents.ts'

const START_TRIES = 60
const START_PAUSE_MS = 150
/** An executor that is told to end is gone after half of that. */
const ENDING_MS = 3000
const POLL_MS = 1000
/** Nothing runs there. */
const IDLE_POLL_MS = 5000
const EVENTS_AT_ONCE = 100
const MOST_PAGES = 10
const LONGEST_PAUSE_MS = 30_000
const COMMAND_MS = 25_000
const COMMAND_PAUSE_MS = 100

const CANCELLED = 'Подключение отменено'

const WHERE_TO_SETTLE = 'Сверить: «Задачи» → «Фоновый исполнитель · связь и команды».'

/** With less no journal can be begun. */
const LEAST_FREE = 1_000_000

const isDiskFull = (folder: string): Promise<boolean> =>
  statfs(folder).then(
    ({ bavail, bsize }) => bavail * bsize < LEAST_FREE,
    () => false,
  )

export interface ExecutionBridgeDeps {
  /** the executor's folder */
  directory: string
  endpoint(): Promise<ExecutorEndpoint>
  start(): void
  /** as it is now */
  configuration(): Promise<Omit<ExecutorConfiguration, 'grants'>>
  /** A task goes on whose grant the user's choices have overtaken. */
  grantWanted(taskId: string): void
  chatEvent(event: ChatEvent): void
  /** A chat waits for the human, has failed or has finished. */
  attention(item: ChatAttention): void
  /** The chat no longer waits. */
  attentionDrop(chatId: string): void
  changed(snapshot: ExecutorSnapshot, before: ExecutorSnapshot): void
  /** What has happened before this process was there to hear it. */
  unheard(news: Unheard<ChatAttention>): void
  /** Connected, also for the first time. */
  online(): void
  offline(message: string): void
  /** A lost executor couldn't be started again yet. */
  stands(message: string): void
}

export const NOTHING: ExecutorSnapshot = {
  cursor: 0,
  revision: 0,
  tasks: [],
  teams: [],
  chats: [],
  gone: [],
  more: false,
  failed: false,
  grants: [],
  recovery: [],
}

/** `known` brought up to date by an answer. The lists of this process are the newest first; one stays the same without news. */
function withNews(known: ExecutorSnapshot, news: ExecutorSnapshot): ExecutorSnapshot {
  function joined<T extends { id: string; createdAt: number }>(kind: RecordKind, before: T[], changed: readonly T[]) {
    const gone = news.gone.filter((each) => each.kind === kind)
    if (changed.length + gone.length === 0) return before
    const byId = new Map([...before, ...changed].map((item) => [item.id, item]))
    for (const { id } of gone) byId.delete(id)
    return [...byId.values()].sort((a, b) => b.createdAt - a.createdAt)
  }
  return {
    ...news,
    gone: [],
    tasks: joined('tasks', known.tasks, news.tasks),
    teams: joined('teams', known.teams, news.teams),
    chats: joined('chats', known.chats, news.chats),
  }
}

const isIdle = ({ tasks, teams, chats, grants }: ExecutorSnapshot) =>
  [tasks, teams, chats, grants].every((list) => list.length === 0)

/** The main process's connection to the executor. No command is ever sent a second time by itself. */
export class DesktopExecutionBridge {
  snapshot = NOTHING

  private readonly client = new ExecutionClient()
  private readonly intents: DesktopIntents
  private readonly commands = serialQueues()
  private isConfigured = false
  private isDisposed = false
  private connecting?: Promise<void>
  private timer?: NodeJS.Timeout
  private isSlow = false
  private cursor?: number
  private retries = 0
  private wasEmpty?: boolean
  /** Tasks whose end an executor of another build had not told anybody yet. */
  private restedBefore: string[] = []
  private readonly marks = serialQueue()
  private readonly refreshes = serialQueue()
  private readonly follows = serialQueue()

  constructor(private readonly deps: ExecutionBridgeDeps) {
    this.intents = new DesktopIntents(deps.directory)
  }

  private get isOnline(): boolean {
    return this.isConfigured && this.client.connected
  }

  /** Starts the executor when none answers. */
  async connect(): Promise<void> {
    if (this.isDisposed) throw new Error('Desktop отключён от исполнителя')
    if (this.isOnline) return
    this.connecting ??= this.open().finally(() => {
      this.connecting = undefined
    })
    await this.connecting
  }

  async list(): Promise<ExecutorSnapshot> {
    await this.connect()
    return this.refresh()
  }

  async grant(grants: TaskGrant[]): Promise<void> {
    await this.connect()
    await this.configure(grants)
    // The tasks of the grants are made next. Should this process end meanwhile, the next one must look for them.
    await this.markEmpty(false)
  }

  /** The user has chosen otherwise. An executor that is away hears it when it is back. */
  async tellChoices(): Promise<void> {
    if (this.isOnline) await this.configure()
  }

  async read(method: string, params: Record<string, unknown>): Promise<unknown> {
    await this.connect()
    return this.client.call(method, params)
  }

  /**
   * For what a page lays its events over: all that was said until the answer is passed on before it, so that none of it
   * counts twice.
   */
  async readWithEvents(method: string, params: Record<string, unknown>): Promise<unknown> {
    const answer = await this.read(method, params)
    await this.follow()
    return answer
  }

  async operations(): Promise<ExecutionSummary[]> {
    await this.connect()
    return this.client.list()
  }

  async reconcile(id: string): Promise<void> {
    await this.connect()
    await this.client.reconcile(id)
    await this.refresh()
  }

  async review(id: string, digest: string, confirmed: boolean): Promise<void> {
    await this.connect()
    await this.client.review(id, digest, confirmed)
    await this.refresh()
  }

  /** Answers the operation's result. A stop never waits for another command of its target. */
  command(kind: CommandKind, id: string, input: CommandInput): Promise<unknown> {
    return this.commands.run(isStop(kind) ? `control:${id}` : id, () => this.commandOnce(kind, id, input))
  }

  /** At quit: the executor ends too. */
  async shutdown(timeoutMs = 800): Promise<void> {
    // An executor that is just being started would be left behind.
    if (this.connecting) await settledWithin(this.connecting, timeoutMs)
    clearTimeout(this.timer)
    if (this.isOnline) await this.client.call('runtime.shutdown', {}, timeoutMs).catch(() => {})
    this.disconnect()
  }

  disconnect(): void {
    this.isDisposed = true
    clearTimeout(this.timer)
    this.goOffline()
  }

  private async open() {
    try {
      await this.reach()
      await this.configure()
      this.isConfigured = true
      this.retries = 0
      const { cursor } = await this.refresh()
      if (this.cursor === undefined) {
        // What was said before is in the snapshot, but nobody has told the user of it.
        this.cursor = cursor
        const { attention, tasks } = await this.askUnheard()
        this.deps.unheard({ attention, tasks: [...new Set([...this.restedBefore, ...tasks])] })
      } else if (cursor < this.cursor) this.cursor = 0 // a damaged log was begun anew
      this.deps.online()
      this.schedule()
    } catch (error) {
      this.goOffline()
      throw error
    }
  }

  private async askUnheard(): Promise<Unheard<ChatAttention>> {
    try {
      return (await this.client.call('runtime.unheard')) as Unheard<ChatAttention>
    } catch (error) {
      // The next connection is to ask again.
      this.cursor = undefined
      throw error
    }
  }

  private async reach() {
    const attempt = async () => {
      const endpoint = await this.deps.endpoint()
      await this.client.connect(endpoint)
      return endpoint
    }
    const found = await attempt().catch(() => undefined)
    if (found?.app === configuration.build) return
    if (found) await this.retire(found)
    if (this.isDisposed) throw new Error(CANCELLED)
    this.deps.start()
    for (let tries = 0; tries < START_TRIES; tries++) {
      if (this.isDisposed) throw new Error(CANCELLED)
      await sleep(START_PAUSE_MS)
      if (await attempt().catch(() => undefined)) return
    }
    throw new Error(
      (await isDiskFull(this.deps.directory))
        ? 'На диске нет места, и фоновые задачи стоят. Освободите его и откройте доску задач заново.'
        : 'Отдельный исполнитель не запустился. Старые задачи не тронуты.',
    )
  }

  /**
   * Ends an executor that has outlived an update. The next one finds the tasks as after any other end, but can start only
   * when this one is gone.
   */
  private async retire({ pid }: ExecutorEndpoint) {
    // The questions of its agents end with them. Early ones don't know this one.
    const unheard = this.client.call('runtime.unheard', {}, ENDING_MS) as Promise<Unheard<ChatAttention>>
    this.restedBefore = await unheard.then(
      ({ tasks }) => tasks,
      () => [],
    )
    // The connection may end before the answer.
    await this.client.call('runtime.shutdown', {}, ENDING_MS).catch(() => {})
    this.client.disconnect()
    const until = performance.now() + ENDING_MS
    while (pidAlive(pid) && performance.now() < until) await sleep(START_PAUSE_MS)
  }

  private async configure(grants?: TaskGrant[]) {
    const present: ExecutorConfiguration = { ...(await this.deps.configuration()), ...(grants && { grants }) }
    return this.client.call('runtime.configure', present)
  }

  /** The next attempt to connect, if one is planned, stays so. */
  private goOffline() {
    this.isConfigured = false
    this.client.disconnect()
  }

  private schedule() {
    clearTimeout(this.timer)
    if (this.isDisposed) return
    this.isSlow = isIdle(this.snapshot)
    this.timer = setTimeout(() => void this.poll(), this.isSlow ? IDLE_POLL_MS : POLL_MS).unref()
  }

  private async poll() {
    try {
      await this.client.call('runtime.heartbeat')
      await this.follow()
      this.schedule()
    } catch {
      if (this.isDisposed) return
      // A request may have noticed it first, and be connecting anew.
      if (!this.connecting) this.goOffline()
      this.deps.offline('Связь потеряна; команды автоматически не повторяются.')
      this.reconnect()
    }
  }

  /** Passes on what was said since the last time, in turn: each event once. */
  private follow(): Promise<void> {
    return this.follows.run(async () => {
      if (await this.hear()) await this.refresh()
    })
  }

  /** Whether anything has happened that only the lists tell. */
  private async hear(): Promise<boolean> {
    let changed = false
    for (let pages = 0; pages < MOST_PAGES; pages++) {
      const { events, cursor, more } = await this.client.events(this.cursor ?? 0, EVENTS_AT_ONCE)
      for (const event of events) changed = !this.passOn(event) || changed
      this.cursor = cursor
      if (!more) break
    }
    return changed
  }

  /** False for what the lists tell. */
  private passOn({ type, value }: ExecutionEvent): boolean {
    const { deps } = this
    if (type === 'chat.event') deps.chatEvent(value as ChatEvent)
    else if (type === 'attention') deps.attention((value as { item: ChatAttention }).item)
    else if (type === 'attention.drop') deps.attentionDrop((value as { chatId: string }).chatId)
    else if (type === 'grant.wanted') deps.grantWanted((value as { id: string }).id)
    else return false
    return true
  }

  private reconnect() {
    clearTimeout(this.timer)
    if (this.isDisposed) return
    const pause = Math.min(1000 * 2 ** Math.min(this.retries++, 5), LONGEST_PAUSE_MS)
    // Somebody may have connected in the meantime.
    const again = () =>
      this.connect().then(
        () => this.schedule(),
        (error) => {
          // On a busy computer the first one may only be late.
          if (this.retries === 2 && !this.isDisposed) this.deps.stands(messageOf(error))
          this.reconnect()
        },
      )
    this.timer = setTimeout(again, pause).unref()
  }

  private refresh(): Promise<ExecutorSnapshot> {
    // Each goes on from what the last one has brought.
    return this.refreshes.run(() => this.ask())
  }

  private async ask(): Promise<ExecutorSnapshot> {
    const before = this.snapshot
    // Thousands of tasks come to megabytes: after the first time only what has changed is asked for.
    let snapshot = this.isConfigured && !this.connecting ? before : NOTHING
    let cursor: number | undefined
    do {
      const news = (await this.client.call('runtime.snapshot', { after: snapshot.revision })) as ExecutorSnapshot
      cursor ??= news.cursor
      snapshot = withNews(snapshot, news)
    } while (snapshot.more)
    // What happens during the answers is told by events, too.
    snapshot.cursor = cursor
    this.snapshot = snapshot
    void this.markEmpty(isIdle(snapshot))
    if (this.isOnline && !this.connecting && this.isSlow && !isIdle(snapshot)) this.schedule()
    this.deps.changed(snapshot, before)
    return snapshot
  }

  /** With the mark, the next start of the application needn't start the executor to learn that it has nothing. */
  private markEmpty(empty: boolean): Promise<void> {
    if (empty !== this.wasEmpty) {
      this.wasEmpty = empty
      const flag = join(this.deps.directory, 'empty.flag')
      const mark = () =>
        empty ? writeFile(flag, String(Date.now()), { mode: PRIVATE_FILE }) : rm(flag, { force: true })
      this.marks.run(mark).catch(() => {}) // costs the next start a moment
    }
    return this.marks.settled()
  }

  private async commandOnce(kind: CommandKind, id: string, input: CommandInput): Promise<unknown> {
    await this.connect()
    await this.configure()
    const scope = commandScope(kind, id)
    const digest = intentDigest(kind, scope, input)
    const known = await this.intents.of(scope)
    const intent = known && (await this.holds(known, digest)) ? known : await this.intents.add({ scope, kind, digest })

    const accepted = await this.client.accept({ id: intent.id, scope, kind, input }).catch(async (error) => {
      // Refused at the door: no operation has the id.
      if (error instanceof ExecutorRefusal) await this.intents.drop(intent)
      throw error
    })
    // Who writes to an agent has his message back when it is refused, so he waits until that is known. A team may first get
    // all packages that were installed since it was made.
    const takesLong = kind === 'team.start' || (kind === 'task.start' && input.args !== undefined)
    const operation = await this.ended(accepted, takesLong ? Infinity : COMMAND_MS)
    await this.refresh()
    const { state, message, result } = operation
    if (state === 'complete') return result
    if (state === 'rejected') throw new Error(message || 'Команда отклонена')
    if (state === 'running') throw new Error(`Операция ${operation.id}: ещё выполняется. Повтор не запущен.`)
    throw new Error(`Операция ${operation.id}: нужна сверка исхода. Повтор не запущен. ${WHERE_TO_SETTLE}`)
  }

  /**
   * Whether the command is the one that was sent before, and so gets that one's receipt. Drops an intent that is
   * settled; throws while the earlier command may still do something.
   */
  private async holds(intent: DesktopIntent, digest: string): Promise<boolean> {
    const isSame = intent.digest === digest
    const operation = await this.operationOf(intent, isSame)
    switch (operation?.state) {
      case undefined:
        // The executor hasn't heard of it. The same command can go out under the same id.
        if (isSame) return true
        break
      case 'running':
      case 'unknown':
        if (isSame) return true
        throw new Error(
          `Предыдущее действие ${intent.id} требует сверки. Новая команда не отправлена. ${WHERE_TO_SETTLE}`,
        )
      case 'complete':
        // These may be wanted again, although nothing in them tells one time from the next.
        if (isSame && !isStop(intent.kind) && !['chat.update', 'team.remove'].includes(intent.kind)) return true
        break
      // A refused command did nothing, and a reviewed one is the user's to repeat.
    }
    await this.intents.drop(intent)
    return false
  }

  private async operationOf({ id }: DesktopIntent, isSame: boolean): Promise<ExecutionOperation | undefined> {
    const operation = await this.client.get(id)
    if (operation || isSame) return operation ?? undefined
    // The command may have been sent and not yet been taken. This question is answered only after it.
    await this.client.reconcile(id).catch((error) => {
      if (!(error instanceof ExecutorRefusal)) throw error
    })
    return (await this.client.get(id)) ?? undefined
  }

  private async ended(accepted: ExecutionOperation, patienceMs: number): Promise<ExecutionOperation> {
    const limit = performance.now() + patienceMs
    let operation = accepted
    while (operation.state === 'running' && performance.now() < limit) {
      await sleep(COMMAND_PAUSE_MS)
      if (!this.client.connected) throw new Error(LOST)
      operation = (await this.client.get(operation.id)) ?? operation
    }
    return operation
  }
}
