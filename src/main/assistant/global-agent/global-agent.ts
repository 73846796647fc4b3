import { randomUUID } from 'node:crypto'
import { dirname, isAbsolute, resolve } from 'node:path'
import { namesFolder } from '#main/assistant/own-agent'
import { systemClock } from '#main/base/timing'
import { type BrainAnswer, type FailedAnswer, untilAnswered } from '#main/programs/one-shot'
import {
  type GlobalAgentState,
  type GlobalChat,
  type GlobalTask,
  owesAnswer,
  type WorkspaceReport,
} from '#shared/assistant'
import { cut, serialQueue, serialQueues, stoppableQueues, withDeadline } from '#shared/base'
import { isInside, userMessage } from '#shared/platform'
import { COMPACT_BRIEFING, GLOBAL_BRIEFING } from './briefing.ts'
import { GlobalChats, withMessage } from './chats.ts'
import { type CatalogWorkspace, globalContext, parseRoutes, parseSummary, type Route, turnPrompt } from './route.ts'

const TEXT_MAX = 40_000
const TITLE_MAX = 100
const FIRST_TITLE = 58
const CONTEXT_MAX = 90_000
const DISPATCH_WAIT_MS = 30 * 60_000
const REPORT_MAX = 6000
/** By so much of its text the user knows a task. */
const TASK_START = 100
const NEW_CHAT = 'Новый чат'
const SWITCHED_OFF = 'Включите YeltoAgent в настройках'
/**
 * A workspace may have such a task, and report again: a pane that had failed goes on once its limit was reset, and one that
 * the end of the application has interrupted when the user wants it.
 */
const HANDED_OVER: readonly GlobalTask['state'][] = ['running', 'failed', 'done', 'interrupted']

export interface GlobalAgentDeps {
  /** Of the chats. */
  folder: string
  enabled(): boolean
  catalog(): Promise<CatalogWorkspace[]>
  projectsRoot(): Promise<string>
  /** A fresh folder for a project of that name. */
  createFolder(name: string): Promise<string>
  /** The named one, if it isn't there yet. `isUsers`: it lies where the user keeps his projects, or he has named it. */
  makeFolder(path: string, isUsers: boolean): Promise<void>
  /** Behind the present ones; answers its id. */
  createWorkspace(name: string, root: string): Promise<string>
  /** `said`: the user's own words, when the task was made of what an agent had answered. */
  delegate(task: { requestId: string; workspaceId: string; text: string; said?: string }): Promise<{ error?: string }>
  /** A workspace has worked on the task ever since the last run, and will report on it. */
  hasResumed(taskId: string): boolean
  /** Panes may go on with the task, which the end of the last run has interrupted. */
  mayGoOn(taskId: string): boolean
  ask(chatId: string, system: string, prompt: string, signal: AbortSignal): Promise<BrainAnswer>
  /** See `untilAnswered`. */
  choices(): string
  publish(state: GlobalAgentState): void
  /** A key that two paths share when they lead to the same folder. */
  pathKey(path: string): string
}

/** No model could be asked. */
class Unanswered extends Error {
  constructor(readonly answer: FailedAnswer) {
    super(answer.error)
  }
}

/** A task on its way, until its workspace may take the next one. */
interface Dispatched {
  /** Of the turn that gave it. */
  signal: AbortSignal
  release(): void
  /** The task's report, while it could not be saved yet. */
  held?: WorkspaceReport
  /** Saves the task's own state, while that did not succeed yet. */
  retry?: () => void
}

/** One conversation over all workspaces. It picks the workspace for each task and tells what came of it. */
export class GlobalAgent {
  private readonly chats: GlobalChats
  private readonly turns = stoppableQueues()
  private readonly dispatches = serialQueues()
  /** Two chats that want the same new project make it once. */
  private readonly selection = serialQueue()
  private readonly dispatched = new Map<string, Dispatched>()
  /** Tasks that were stopped on their way, while that could not be saved yet. */
  private readonly unsavedStops = new Set<string>()
  /** In characters. Chats are never changed in place. */
  private readonly contextSizes = new WeakMap<GlobalChat, number>()
  private isDisposed = false

  constructor(private readonly deps: GlobalAgentDeps) {
    const { folder, hasResumed, mayGoOn } = deps
    this.chats = new GlobalChats({ folder, hasResumed, mayGoOn, changed: () => this.chatsChanged() })
    void this.chats.loaded().then(() => this.resume())
  }

  async view(): Promise<GlobalAgentState> {
    await this.chats.loaded()
    return this.state()
  }

  async create(): Promise<GlobalChat> {
    const now = Date.now()
    const chat: GlobalChat = {
      id: randomUUID(),
      title: NEW_CHAT,
      createdAt: now,
      updatedAt: now,
      messages: [],
      tasks: [],
      summary: '',
      compactedThrough: 0,
    }
    await this.chats.edit((chats) => [chat, ...chats])
    return chat
  }

  rename(id: string, title: string): Promise<void> {
    return this.chats.change(id, (chat) => ({ ...chat, title: title.trim().slice(0, TITLE_MAX) || NEW_CHAT }))
  }

  async remove(id: string): Promise<void> {
    await this.stop(id)
    await this.chats.edit((chats) => chats.filter((chat) => chat.id !== id))
  }

  /** Done once the message is saved; the answer comes later. */
  async submit(id: string, given: string): Promise<void> {
    const text = given.trim()
    if (!text || text.length > TEXT_MAX) throw new Error('Введите сообщение до 40 000 символов')
    if (!this.deps.enabled()) throw new Error(SWITCHED_OFF)
    const messageId = randomUUID()
    await this.chats.change(id, (chat) => {
      const title = chat.messages.length > 0 ? chat.title : text.replace(/\s+/g, ' ').slice(0, FIRST_TITLE)
      // He goes on himself, and his turn has the reports before it.
      return { ...withMessage(withoutReports(chat), { kind: 'user', text }, messageId), title }
    })
    void this.enqueue(id, (signal) => this.turn(id, messageId, signal))
  }

  compact(id: string): Promise<void> {
    return this.enqueue(id, (signal) => this.compactNow(id, signal))
  }

  /** Tasks that a workspace has already got go on there. */
  async stop(id: string): Promise<void> {
    this.turns.stop(id)
    const tasks = this.chats.find(id)?.tasks ?? []
    const idsOf = (wanted: GlobalTask['state']) => tasks.flatMap((task) => (task.state === wanted ? task.id : []))
    await this.cancel(idsOf('queued'))
    await this.mark(HANDED_OVER.flatMap(idsOf), { isStopped: true })
    await this.closeReports(id)
  }

  /** The user has forbidden to ask a model. */
  async switchOff(): Promise<void> {
    const { chats, busy } = this.state()
    await Promise.all(chats.filter((chat) => owesAnswer(chat, busy)).map(({ id }) => this.stop(id)))
  }

  /** Writes all chats, since any of them may have been the one that could not be saved. */
  retrySave(): Promise<void> {
    return this.chats.edit((chats) => chats.map((chat) => ({ ...chat })))
  }

  /** What a workspace made of its task. Rejects when that could not be saved. */
  async onReport(report: WorkspaceReport): Promise<void> {
    const { requestId, workspaceId } = report
    await this.chats.loaded()
    const chat = this.chats.list().find(({ tasks }) => tasks.some(({ id }) => id === requestId))
    const task = chat?.tasks.find(({ id }) => id === requestId)
    if (task && task.workspaceId !== workspaceId) return
    let dispatch = this.dispatched.get(requestId)
    if (!chat || !task || !HANDED_OVER.includes(task.state)) {
      dispatch?.release()
      return
    }
    if (!task.isStopped) dispatch ??= { signal: this.turns.signalOf(chat.id), release() {} }
    const messageId = randomUUID()
    const goesOn = () => dispatch !== undefined && !dispatch.signal.aborted && this.deps.enabled()
    try {
      await this.chats.change(chat.id, (now) => withReport(now, task, report, messageId, goesOn()))
    } catch (error) {
      if (dispatch) this.dispatched.set(requestId, Object.assign(dispatch, { held: report }))
      throw error
    }
    this.dispatched.delete(requestId)
    dispatch?.release()
    if (dispatch) void this.goOnAfter(chat.id, messageId, dispatch.signal)
  }

  /** The question with which a task was reported is answered, or gone. `goesOn`: the task will be reported anew. */
  async onUnasked(taskId: string, goesOn: boolean): Promise<void> {
    await this.mark([taskId], { asks: undefined, ...(goesOn && { state: 'running', error: undefined }) })
  }

  dispose(): void {
    this.isDisposed = true
    this.turns.close()
  }

  private state(): GlobalAgentState {
    const chats = this.chats.list()
    const isBusy = ({ id }: GlobalChat) => {
      const { running, waiting } = this.turns.stateOf(id)
      return running || waiting > 0
    }
    return {
      chats: [...chats],
      busy: chats.filter(isBusy).map(({ id }) => id),
      contextChars: Object.fromEntries(chats.map((chat) => [chat.id, this.contextSize(chat)])),
      ...(this.chats.saveError && { saveError: this.chats.saveError }),
    }
  }

  private contextSize(chat: GlobalChat): number {
    const size = this.contextSizes.get(chat) ?? globalContext(chat).length
    this.contextSizes.set(chat, size)
    return size
  }

  private publish() {
    this.deps.publish(this.state())
  }

  private chatsChanged() {
    this.publish()
    if (this.chats.saveError) return
    // Chats can be saved again, whoever found that out: what waited for it goes on.
    const stopped = [...this.unsavedStops]
    this.unsavedStops.clear()
    void this.cancel(stopped)
    for (const dispatch of [...this.dispatched.values()]) {
      const { held, retry } = dispatch
      dispatch.held = undefined
      retry?.()
      if (held) void this.onReport(held).catch((failure) => console.error('[YeltoAgent/global]', failure))
    }
  }

  /** The jobs of a chat run one after another. A failure becomes a message of the chat. */
  private async enqueue(id: string, job: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const ended = this.turns.run(id, async (signal) => {
      if (!this.chats.find(id)) return
      await job(signal).catch(async (error) => {
        if (!signal.aborted && this.chats.find(id)) await this.tellError(id, userMessage(error))
      })
    })
    this.publish()
    await ended
    this.publish()
  }

  private async tellError(id: string, text: string): Promise<void> {
    await this.chats
      .change(id, (chat) => withMessage(chat, { kind: 'error', text }))
      .catch((failure) => console.error('[YeltoAgent/global] не удалось сохранить ошибку', failure))
  }

  /** The next step may follow from the report, and no outage of the model may lose it, unless the user goes on himself. */
  private async goOnAfter(id: string, reportId: string, signal: AbortSignal): Promise<void> {
    const isOpen = () => this.chats.find(id)?.openReports?.includes(reportId) === true
    await untilAnswered({
      ask: async () => {
        if (signal.aborted || !isOpen() || !this.deps.enabled()) return undefined
        let failure: FailedAnswer | undefined
        const take = () =>
          this.turn(id, reportId, signal).catch((error) => {
            if (!(error instanceof Unanswered && isOpen())) throw error
            failure = error.answer
          })
        await this.enqueue(id, take)
        return failure
      },
      tell: (text) => void this.tellError(id, text),
      choices: this.deps.choices,
      clock: systemClock,
      signal,
    })
    await this.closeReports(id, reportId)
  }

  /** Without `reportId` all of the chat. */
  private async closeReports(chatId: string, reportId?: string): Promise<void> {
    // What ends with the application goes on after the next start.
    if (this.isDisposed) return
    const next = (chat: GlobalChat) => (chat.id === chatId ? withoutReports(chat, reportId) : chat)
    await this.chats.edit((chats) => chats.map(next)).catch(() => {}) // the pages show why
  }

  private async turn(id: string, messageId: string, signal: AbortSignal): Promise<void> {
    const workspaces = (await this.deps.catalog()).filter(({ archived, root }) => !archived && root)
    const chat = () => this.chats.find(id)!
    if (globalContext(chat()).length > CONTEXT_MAX)
      await this.compactNow(
        id,
        signal,
        chat().messages.findIndex((message) => message.id === messageId),
      )
    if (signal.aborted) return

    const lastReply = replyBefore(chat(), messageId)
    const projectsRoot = await this.deps.projectsRoot()
    const isReport = chat().messages.find(({ id }) => id === messageId)?.kind === 'workspace-result'
    let answer: string
    let words: string
    do {
      words = userWords(chat())
      const input = { projectsRoot, workspaces, currentMessageId: messageId, lastReply, tasks: chat().tasks }
      answer = await this.ask(id, GLOBAL_BRIEFING, turnPrompt(input, globalContext(chat())), signal)
      if (signal.aborted) return
      // What the user has written meanwhile may forbid the next step: the agent decides it anew.
    } while (isReport && userWords(chat()) !== words)
    const { reply, routes } = parseRoutes(answer, workspaces)
    // Asked once more after a crash, the agent could give out the same tasks again.
    await this.chats.change(id, (now) => {
      const heard = withoutReports(now, messageId)
      return reply ? withMessage(heard, { kind: 'assistant', text: reply }) : heard
    })
    const said = isReport ? userWords(chat()) : undefined
    for (const route of routes) {
      if (signal.aborted) return
      const selected = this.selection.run(() => this.select(route, userWords(chat()), signal))
      // The user has read that all tasks are given out: one that fails must not cost the others.
      const workspace = await selected.catch((error) => this.tellNotGiven(id, route, error, signal))
      if (signal.aborted) return
      if (!workspace) continue
      const task: GlobalTask = {
        id: randomUUID(),
        after: chat().messages.at(-1)?.id,
        workspaceId: workspace.id,
        workspaceName: workspace.name,
        text: route.text,
        state: 'queued',
      }
      await this.chats.change(id, (now) => ({ ...now, tasks: [...now.tasks, task] }))
      void this.dispatch(id, task, signal, said)
    }
  }

  private async tellNotGiven(id: string, { text }: Route, error: unknown, signal: AbortSignal): Promise<undefined> {
    if (signal.aborted) return
    const told = `${userMessage(error)}\nЗадача не отдана: «${cut(text, TASK_START)}»`
    await this.chats.change(id, (now) => withMessage(now, { kind: 'error', text: told }))
  }

  private async select(
    route: Route,
    said: string,
    signal: AbortSignal,
  ): Promise<Pick<CatalogWorkspace, 'id' | 'name'>> {
    signal.throwIfAborted()
    const { catalog, projectsRoot, createFolder, makeFolder, createWorkspace, pathKey } = this.deps
    const all = await catalog()
    const workspaces = all.filter(({ archived }) => !archived)
    if ('workspaceId' in route) {
      const found = workspaces.find(({ id }) => id === route.workspaceId)
      if (!found) throw new Error('Воркспейс больше недоступен')
      return found
    }
    const { name, root } = route
    const isMeant = (workspace: CatalogWorkspace) =>
      root ? pathKey(workspace.root) === pathKey(root) : workspace.name.toLowerCase() === name.toLowerCase()
    const known = workspaces.find(isMeant)
    if (known) return known
    // The agent doesn't see the archive, and would begin such a project anew, in an empty folder.
    const putAway = root ? undefined : all.find(isMeant)
    if (putAway) {
      const ways = 'Достаньте его оттуда или назовите новый проект иначе'
      throw new Error(`Проект «${putAway.name}» в архиве. ${ways} и повторите задачу.`)
    }
    const base = await projectsRoot()
    if (!root && !isAbsolute(base)) throw new Error('В настройках укажите абсолютный путь к папке проектов')
    const folder = root ? resolve(root) : await createFolder(name)
    if (pathKey(folder) === pathKey(base) || dirname(folder) === folder)
      throw new Error('Выберите отдельную папку проекта')
    if (root) await makeFolder(folder, isInside(base, folder) || namesFolder(said, root))
    return { id: await createWorkspace(name, folder), name }
  }

  /** A workspace takes the agent's tasks one after another, from whatever chat they come. */
  private dispatch(chatId: string, task: GlobalTask, signal: AbortSignal, said?: string): Promise<void> {
    return this.dispatches.run(task.workspaceId, () =>
      this.attend(task, signal, (dispatch) => this.handOver(chatId, task, dispatch, said)),
    )
  }

  /** The tasks on which workspaces go on since the last run, and the next steps that it still owes. */
  private resume() {
    for (const { id, tasks, openReports = [] } of this.chats.list()) {
      for (const reportId of openReports) void this.goOnAfter(id, reportId, this.turns.signalOf(id))
      for (const task of tasks) {
        if (task.state !== 'running' || task.isStopped) continue
        const attended = this.attend(task, this.turns.signalOf(id), async () => true)
        void this.dispatches.run(task.workspaceId, () => attended)
      }
    }
  }

  /** Resolves when the workspace may take its next task. `handOver` answers whether it has got this one. */
  private async attend({ id }: GlobalTask, signal: AbortSignal, handOver: (dispatch: Dispatched) => Promise<boolean>) {
    let release = () => {}
    const reported = new Promise<void>((done) => {
      release = done
    })
    const dispatch: Dispatched = { signal, release }
    this.dispatched.set(id, dispatch)
    const stop = () => {
      dispatch.retry?.()
      release()
    }
    signal.addEventListener('abort', stop)
    if (await handOver(dispatch)) await withDeadline(reported, DISPATCH_WAIT_MS, () => {})
    signal.removeEventListener('abort', stop)
  }

  private async handOver(chatId: string, { id, workspaceId, text }: GlobalTask, dispatch: Dispatched, said?: string) {
    const { signal } = dispatch
    while (!signal.aborted && !(await this.mark([id], { state: 'running' }))) {
      if (signal.aborted) break
      await new Promise<void>((retry) => {
        dispatch.retry = retry
      })
      dispatch.retry = undefined
    }
    if (signal.aborted) {
      this.dispatched.delete(id)
      // Stopped while it was being saved, it would seem to be on its way for ever.
      const task = this.chats.find(chatId)?.tasks.find((other) => other.id === id)
      const isOnItsWay = task?.state === 'running' || task?.state === 'queued'
      if (!this.isDisposed && isOnItsWay) await this.cancel([id])
      return false
    }
    const { error } = await this.deps
      .delegate({ requestId: id, workspaceId, text, said })
      .catch((failure) => ({ error: userMessage(failure) }))
    const refused = { requestId: id, workspaceId, text: error ?? '', error }
    if (error) await this.onReport(refused).catch((failure) => console.error('[YeltoAgent/global]', failure))
    return true
  }

  /** Of tasks that no workspace has got. */
  private async cancel(taskIds: readonly string[]): Promise<void> {
    if (await this.mark(taskIds, { state: 'cancelled' })) return
    for (const id of taskIds) this.unsavedStops.add(id)
  }

  /** False when that could not be saved. */
  private async mark(taskIds: readonly string[], news: Partial<GlobalTask>) {
    if (taskIds.length === 0) return true
    const isMeant = ({ id }: GlobalTask) => taskIds.includes(id)
    const marked = (task: GlobalTask): GlobalTask => (isMeant(task) ? { ...task, ...news } : task)
    // The chat may be gone by then, which is no failure.
    const next = (chat: GlobalChat) => (chat.tasks.some(isMeant) ? { ...chat, tasks: chat.tasks.map(marked) } : chat)
    return this.chats
      .edit((chats) => chats.map(next))
      .then(
        () => true,
        () => false,
      )
  }

  private async ask(...question: Parameters<GlobalAgentDeps['ask']>): Promise<string> {
    if (!this.deps.enabled()) throw new Error(SWITCHED_OFF)
    const answer = await this.deps.ask(...question)
    if (!answer.ok) throw new Unanswered(answer)
    return answer.text
  }

  private async compactNow(id: string, signal: AbortSignal, wanted?: number): Promise<void> {
    const chat = this.chats.find(id)!
    const end = wanted ?? chat.messages.length
    const context = end > chat.compactedThrough ? globalContext(chat, end) : ''
    if (!context) return
    const answer = await this.ask(id, COMPACT_BRIEFING, context, signal)
    if (signal.aborted) return
    const summary = parseSummary(answer)
    const note = { kind: 'note', text: 'Контекст сжат. История сообщений сохранена.' } as const
    await this.chats.change(id, (now) => withMessage({ ...now, summary, compactedThrough: end }, note))
  }
}

function replyBefore({ messages }: GlobalChat, messageId: string): string | undefined {
  const at = messages.findIndex(({ id }) => id === messageId)
  const before = messages.slice(0, at).findLast(({ kind }) => kind !== 'note')
  return messages[at]?.kind === 'user' && before?.kind === 'assistant' ? before.text : undefined
}

/** Not what agents have answered: a folder that somebody else's text names is not the user's. */
const userWords = ({ messages }: GlobalChat): string =>
  messages.flatMap(({ kind, text }) => (kind === 'user' ? text : [])).join('\n')

/** Nothing follows any more from that report, or from any. */
function withoutReports(chat: GlobalChat, reportId?: string): GlobalChat {
  const { openReports = [] } = chat
  const left = openReports.filter((id) => reportId !== undefined && id !== reportId)
  return left.length < openReports.length ? { ...chat, openReports: left } : chat
}

function withReport(
  chat: GlobalChat,
  task: GlobalTask,
  { text, error, asks }: WorkspaceReport,
  messageId: string,
  isOpen: boolean,
): GlobalChat {
  const whole = error && !text.includes(error) ? `${cut(text, 5000)}\nОшибка: ${error}` : text
  const { id, workspaceId, workspaceName } = task
  const settled: GlobalTask = { ...task, state: error ? 'failed' : 'done', error, asks }
  const tasks = chat.tasks.map((other) => (other.id === id ? settled : other))
  const message = { kind: 'workspace-result', text: cut(whole, REPORT_MAX), workspaceId, workspaceName } as const
  const openReports = [...(chat.openReports ?? []), ...(isOpen ? [messageId] : [])]
  return withMessage({ ...chat, tasks, openReports }, { ...message, requestId: id }, messageId)
}
