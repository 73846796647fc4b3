import { basename, join, posix } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { authorIn, changedEntries, gitLineOrEmpty, headOf, keepToFiles } from '#main/base/git'
import { readOptional, signedInAs } from '#main/base/platform'
import { nextTry } from '#main/base/timing'
import { aboutServers, projectOf, sharedByCopies } from '#main/project/copies'
import { serialQueue } from '#shared/base'
import { userMessage } from '#shared/platform'
import { addUsage, type ChatEvent, type ChatUsage, EMPTY_USAGE } from '#shared/programs/chats'
import type { ProgramFailure } from '#shared/programs/harness'
import {
  type StandingResult,
  TASK_MODES,
  type TaskRecord,
  type TaskWorkspace,
  type TurnOrder,
  taskIsReadOnly,
} from '#shared/team/tasks'
import type { TaskServiceDeps } from './deps.ts'
import type { CopyPackages } from './packages.ts'
import { resultBefore, type TaskPatch, type TaskRecords } from './records.ts'
import { TaskRefusal } from './refusal.ts'
import { TaskRun } from './task-run.ts'
import { beginningOf, followTarget, named, otherBranchIn, unsavedIn } from './worktrees.ts'

const MOST_RESULT = 200_000
const GOES_ON = 'Задача продолжится сама.'
const LOOK_FOR_PLACE_MS = 2000
/**
 * Failures that pass by themselves. Without the VPN the service refuses the country, or the turn does not even begin. What is
 * locked for the account that has signed in meanwhile, the chat leaves behind with its next message.
 */
const OUTAGES: readonly unknown[] = ['network', 'intercepted', 'overload', 'rate', 'region', 'account']
/** These last until the user does something: a VPN that doesn't connect anew by itself wants a password, as hotels do. */
const OF_CONNECTION: readonly unknown[] = ['region', 'intercepted']
/** After as many vain tries he hears of them. */
const CONNECTION_TRIES = 2
/** Of a usage limit that lasts longer he hears: another agent could do the work meanwhile. */
const LONG_LIMIT_MS = 3_600_000
/** By this entry of the journal a task is known that has only to be checked. */
export const TURN_ENDED = 'Агент завершил ход; результат ещё не принят'

const READ_ONLY_POLICY =
  'Read-only analysis: do not write files, run commands, create commits, or delegate to other tools. Return your result in the conversation.'

/** With these words at its end, an answer is for the user, and no result to check or for a team's next roles to build on. */
export const ASKS_USER = 'ЖДУ ОТВЕТА ПОЛЬЗОВАТЕЛЯ'
const ENDS_WITH_QUESTION = new RegExp(`${ASKS_USER}[^\\p{L}\\p{N}]*$`, 'u')
const ASK = `If you cannot do your part without a decision of the user's, don't make it for him, but ask. Without a tool that waits for his answer, end your turn with the question, and with «${ASKS_USER}» as the last line`
const HOW_TO_ASK = ` ${ASK}: else what you have done so far counts as the result.`
const HOW_TO_ASK_IN_TEAM = ` Your team does not wait until the user has read your answer. ${ASK}: the team then waits for him. Do the same with such a question that another role has left open.`

const MAYBE_BEGUN =
  ' You have been given this before, and may have been cut off in it: first see what is done, and do only the rest.'

/** Where the agent's own `git commit` would fail for want of a name or a key. */
async function hintsForCommit(worktree: string): Promise<string> {
  const { identity, isSigned } = await authorIn(worktree)
  const options = identity.map((word) => (word === '-c' ? word : `'${word}'`)).join(' ')
  const withName = options && ` Git knows no name here, so commit with: git ${options} commit.`
  return `${withName}${isSigned ? ' If git cannot sign a commit, commit with --no-gpg-sign.' : ''}`
}

/** For which ESP-IDF builds there. */
async function chipIn(folder: string): Promise<string | undefined> {
  const settings = await readOptional(join(folder, 'sdkconfig')).catch(() => '') // the agent only hears less
  return /^CONFIG_IDF_TARGET="(\w+)"/m.exec(settings ?? '')?.[1]
}

/** Many projects keep what the user has set in ESP-IDF's menuconfig out of git. Without it that builds for another chip. */
async function hintForChip({ worktree, sub = '' }: TaskWorkspace): Promise<string> {
  const chip = await chipIn(join(projectOf(worktree), sub))
  // To choose it once more would throw away what is built.
  if (!chip || chip === (await chipIn(join(worktree, sub)))) return ''
  if (await gitLineOrEmpty(worktree, ['ls-files', '--', posix.join(sub, 'sdkconfig')])) return ''
  return ` The user builds for the chip ${chip}, but his sdkconfig is not in git: neither you nor the checks have it. Choose the chip with idf.py set-target ${chip}, and adapt no code to another one.`
}

async function promptFor(task: TaskRecord, workspace: TaskWorkspace, otherBranch: string): Promise<string> {
  const { worktree, branch, sub, leftBySetup = [] } = workspace
  const { id, mode, instruction, quality, order, agreed, ownerTeamId, engine } = task
  const isReadOnly = taskIsReadOnly(mode)
  const policy = isReadOnly
    ? READ_ONLY_POLICY
    : `Commit the completed task changes on this branch. Never commit credentials or .env files. Checks run on a separate merge candidate: ${quality.commands.join('; ')}.`
  const isAsked = !order || order.said
  const merged = isReadOnly ? [] : [order?.merges, isAsked && 'what the user asks for'].filter(Boolean)
  const mayMerge =
    merged.length > 0 ? ` Merging has one exception: you may merge ${merged.join(' and ')} into your own branch.` : ''
  const place = sub ? ` The user's workspace is its folder ${sub}; checks run there.` : ''
  const left =
    leftBySetup.length > 0 ? ` These files of the set-up are no part of the task: ${named(leftBySetup)}.` : ''
  const forUser = otherBranch && ` Begin your answer by telling the user: «${otherBranch}».`
  // An analysis gives its whole answer once more.
  const begun = (order ?? task).heard ? MAYBE_BEGUN : ''
  const hints = isReadOnly ? forUser : `${left}${await hintsForCommit(worktree)}${await hintForChip(workspace)}${begun}`
  // An analysis of its own has no result to merge: its answer may as well be a question.
  const asking = ownerTeamId ? HOW_TO_ASK_IN_TEAM : isReadOnly ? '' : HOW_TO_ASK
  const repo = projectOf(worktree)
  const besides = isReadOnly
    ? []
    : [await sharedByCopies(basename(worktree), repo, worktree), await aboutServers({ repo, copy: worktree }, engine)]
  const shared = besides.map((part) => part && `\n${part}`).join('')
  const frame = `YeltoCode task ${id}. Work only in ${worktree}, branch ${branch}. Do not change the original project, merge, push or deploy. ${policy}${mayMerge}${place}${hints}${asking}${shared}`
  const body = order?.instruction ?? [instruction, agreed].filter(Boolean).join('\n\n')
  return [TASK_MODES[mode].instruction, body, frame].join('\n\n')
}

/** For an agent that has heard nothing of the task yet. */
export const withTask = ({ instruction, agreed }: TaskRecord, text: string): string =>
  [...[instruction, agreed].filter((part) => part && !text.includes(part)), text].join('\n\n')

/** A turn that is cut off may go on with the same order, which names what the failed check has left. */
const leftByCheck = ({ candidate, checks }: TaskRecord): TaskPatch => (checks ? {} : { candidate })

const withCostSource = (usage: Partial<ChatUsage>): Partial<ChatUsage> => ({
  ...usage,
  costSource: usage.costSource ?? ((usage.costUsd ?? 0) > 0 ? 'estimate' : 'unavailable'),
})

/** An analysis counts only when it has left its copy as it was, and when that can be found out. */
async function faultOfAnalysis({ workspace }: TaskRecord): Promise<string | undefined> {
  if (!workspace) return 'Рабочая копия не создана'
  const { worktree, branch, checkpoint } = workspace
  // The next turn would end the same way.
  const refuse = (changed: string, wanted: string) =>
    `Копия изменилась во время read-only задачи. Результат не принят. ${changed}. Верните в папке ${worktree} ${wanted} и продолжите задачу.`
  try {
    await keepToFiles(worktree, branch)
    const changed = (await changedEntries(worktree)).map(({ path }) => path)
    if (changed.length > 0) return refuse(`Изменены: ${named(changed)}`, 'всё как было')
    const isMoved = (await headOf(worktree)) !== checkpoint
    return isMoved ? refuse('В ней выбран другой коммит', `коммит ${checkpoint.slice(0, 8)}`) : undefined
  } catch (error) {
    return userMessage(error)
  }
}

/** Whether the copy is still what was checked. */
async function isAsChecked({ workspace, candidate }: TaskRecord): Promise<boolean> {
  if (!workspace || !candidate) return false
  const isSame = (await headOf(workspace.worktree)) === candidate.sourceCommit
  return isSame && (await unsavedIn(workspace)).length === 0
}

/** Where a task stands whose turn has come to nothing: an earlier result counts, if the agent has left all as it was. */
export async function standsAfter(task: TaskRecord): Promise<StandingResult | 'paused'> {
  const { stood } = task
  if (!stood) return 'paused'
  const isAsBefore = stood === 'done' ? !(await faultOfAnalysis(task)) : await isAsChecked(task).catch(() => false)
  return isAsBefore ? stood : 'paused'
}

/** The agent's turns in the task's chat. */
export class TaskTurns {
  /** Also of tasks in different projects: one that has just been given a place doesn't hold it yet. */
  private readonly starts = serialQueue()
  /** By task: the choices that the user had made when its agent got its last turn, and who was signed in to its program. */
  private readonly choicesOfTurns = new Map<string, { made?: number; login?: string }>()

  constructor(
    private readonly records: TaskRecords,
    private readonly packages: CopyPackages,
    private readonly deps: Pick<TaskServiceDeps, 'createChat' | 'hasChat' | 'send' | 'hasPlace' | 'choicesMade'>,
  ) {}

  /**
   * `given` stands in for the task's own instruction, until the turn's result has been checked. A validation that wants its
   * fault put right passes its signal. `isMessage`: when the turn is refused, who wrote it has it back.
   */
  async start(id: string, given?: TurnOrder, retry?: AbortSignal, isMessage = false): Promise<TaskRecord> {
    const lacksPackages = (await this.packages.newFor(this.records.get(id))) !== undefined
    return this.records.serial(id, async () => {
      if (retry?.aborted) throw new Error('Автоисправление остановлено')
      const record = this.records.get(id)
      const { status, workspace, chatId, mode, ownerTeamId } = record
      // The answer of an analysis may be a question to the user.
      const isAnswered = status === 'done' && taskIsReadOnly(mode) && given !== undefined
      const isStartable = ['queued', 'paused', 'ready'].includes(status) || isAnswered
      if (!isStartable || !workspace || !chatId) {
        const why = isStartable ? ': её подготовка была прервана. Продолжите подготовку или создайте новую задачу.' : ''
        throw new TaskRefusal(`Задача не готова к запуску${why}`)
      }
      // The turn changes what a validation would judge, so none may go on beside it.
      if (!retry) this.records.checks.get(id)?.abort()
      this.records.lifecycle.get(id)?.abort() // it waited for a place
      let { order } = record
      let chat = chatId
      if (!(await this.deps.hasChat(chatId))) {
        chat = await this.deps.createChat(record)
        order &&= { ...order, instruction: withTask(record, order.instruction) }
      }
      // A failed check is mended, and the next role of a team begins, also while the user is away.
      const isRole = ownerTeamId !== undefined && status === 'queued' && !isMessage
      const next = { ...record, chatId: chat, order: given ?? order, outages: retry || isRole ? 0 : undefined }
      const begun = lacksPackages
        ? await this.wait(next, 'Ждёт новых пакетов из папки проекта')
        : await this.starts.run(() => this.begin(next, workspace, chat, isMessage ? { order, asks: record.asks } : {}))
      this.records.checks.delete(id) // not before: a failure up to here is the validation's to tell
      return begun
    })
  }

  /** `ifRefused` is what else the task gets when the turn is neither taken nor waits. */
  private async begin(
    record: TaskRecord,
    workspace: TaskWorkspace,
    chatId: string,
    ifRefused: TaskPatch = {},
  ): Promise<TaskRecord> {
    const { order } = record
    if (!(await this.deps.hasPlace(chatId))) return this.waitForPlace(record)
    const message = order ? 'Агент получил продолжение задачи' : 'Агент начал работу'
    const cleared = {
      turnId: undefined,
      error: undefined,
      // Nothing may come of the turn. The candidate itself stays until its end: there lies what a failed check has left.
      ...(resultBefore(record) !== 'ready' && { checks: undefined }),
    }
    // Where git can't tell, the agent begins with the copy as it is.
    const present = await beginningOf([...(record.previousWorkspaces ?? []), workspace])
      .then((begunAt) => followTarget(workspace, begunAt))
      .catch(() => workspace)
    const otherBranch = await otherBranchIn(present).catch(() => '')
    const made = this.deps.choicesMade()
    // How often the former way has failed says nothing of another one.
    const outages = record.outages && (made === this.choicesOfTurns.get(record.id)?.made ? record.outages : 0)
    this.choicesOfTurns.set(record.id, { made, login: signedInAs(record.engine) })
    const begun = { runId: crypto.randomUUID(), order, outages, workspace: present, ...cleared }
    const running = await this.records.save(record, 'running', message, begun)
    const sent = await promptFor(running, workspace, otherBranch)
      .then((prompt) => this.deps.send(chatId, prompt, order?.messageId))
      .catch((error: unknown) => ({ ok: false, turnId: undefined, error: userMessage(error), failure: undefined }))
    if (sent.ok && sent.turnId) {
      const given = order && { order: { ...order, heard: true as const } }
      const taken = ['Ход принят движком', otherBranch].filter(Boolean).join('. ')
      return this.records.note(running, 'running', taken, { turnId: sent.turnId, heard: true, ...given })
    }
    // The end of this process has broken it off: the next start says so.
    if (this.records.isDisposed) return running
    const error = sent.error || 'Ход не принят'
    const hasPlace = await this.deps.hasPlace(chatId)
    const left = hasPlace ? ifRefused : {}
    const stands = await standsAfter(running)
    const patch = { error, runId: undefined, ...leftByCheck(running), ...left }
    const refused = await this.records.note(running, stands, error, patch)
    if (!hasPlace) return this.waitForPlace(refused)
    // Whoever has just pressed the button reads it at once.
    if (record.outages === undefined) return refused
    // A start that fails for another reason is tried once more: the machine may have been too busy for it.
    return this.waitOut(refused, sent.failure ?? (record.outages === 0 ? { kind: 'overload' } : undefined))
  }

  /** Others take their copies from this one: it goes on to the project's present state before its own first turn. */
  async follow(first: TaskRecord): Promise<void> {
    const { id } = first
    await (await this.packages.newFor(first))?.()
    await this.records.serial(id, async () => {
      const record = this.records.get(id)
      const { workspace, status } = record
      if (!workspace || status !== 'queued') return
      const present = await followTarget(workspace).catch(() => workspace)
      const message = 'Копия перешла к текущему коммиту проекта'
      if (present !== workspace) await this.records.save(record, status, message, { workspace: present })
    })
  }

  private waitForPlace(record: TaskRecord): Promise<TaskRecord> {
    const message = record.turnId
      ? 'Ждёт, пока агент закончит остановленный ход'
      : 'Ждёт агента: он ещё занят, или их уже работает столько, сколько может сразу'
    return this.wait(record, message)
  }

  /** The task has stopped at the failure, and goes on by itself where that passes. */
  private async waitOut(record: TaskRecord, { kind, resetsAt }: Partial<ProgramFailure> = {}): Promise<TaskRecord> {
    if (!OUTAGES.includes(kind) && !(kind === 'limit' && resetsAt)) return record
    const { outages: before = 0, error = '' } = record
    const next = nextTry(before, Date.now(), resetsAt)
    if (!next) return record
    const { from, outages } = next
    const message = `${error.replace(/\.$/, '')}. ${GOES_ON}`
    const isLong = kind === 'limit' && from - Date.now() > LONG_LIMIT_MS
    const needsUser = isLong || (OF_CONNECTION.includes(kind) && outages === CONNECTION_TRIES)
    return this.wait({ ...record, outages }, message, from, needsUser ? error : undefined)
  }

  /**
   * The task starts by itself as soon as its copy has the project's packages and there is a place for its agent, but not
   * before the time `from`, unless the user chooses another account or route, or signs in to another account in the agent's
   * own program. With an `error` he is called all the same.
   */
  private async wait(record: TaskRecord, message: string, from = 0, error?: string): Promise<TaskRecord> {
    // Whoever has started it may be away by then.
    const { id, engine, order, outages = 0 } = record
    const patch = { order, outages, error, runId: undefined, waits: true } as const
    const waiting = await this.records.save(record, 'queued', message, patch)
    const run = new TaskRun(id, this.records, this.records.lifecycle)
    const isTooEarly = () => {
      if (Date.now() >= from) return false
      const made = this.deps.choicesMade()
      const before = this.choicesOfTurns.get(id)
      // While he signs in, nobody is.
      const login = signedInAs(engine) ?? before?.login
      return made === undefined || (made === before?.made && (!before?.login || login === before.login))
    }
    const startLater = async () => {
      const { workspace, chatId } = waiting
      while (workspace && chatId && !run.isOver) {
        await pause(LOOK_FOR_PLACE_MS, undefined, { signal: run.signal })
        if (isTooEarly() || !(await this.deps.hasPlace(chatId))) continue
        await this.packages.renew(run, 'queued')
        const begin = async () => {
          run.continueOrEnd()
          if (!(await this.deps.hasPlace(chatId))) return
          await this.begin(this.records.get(id), workspace, chatId)
          run.release()
        }
        await this.records.serial(id, () => this.starts.run(begin))
      }
    }
    run.carryOut(startLater, 'paused').catch((error) => console.error('[tasks] place:', error))
    return waiting
  }

  /** Calls `validate` within the queue, so that no stop comes between the turn and the check of its result. */
  async ended(event: ChatEvent<'turn.end'>, validate: (record: TaskRecord) => Promise<unknown>): Promise<void> {
    const { id } = this.records.list().find(({ chatId }) => chatId === event.chatId) ?? {}
    if (!id) return
    await this.records.serial(id, async () => {
      // Which turn it has begun is only noted in its own turn of the queue.
      const record = this.records.find(id)
      if (record?.chatId !== event.chatId || record.turnId !== event.turnId) return
      const { usage: before = { ...EMPTY_USAGE, costSource: 'unavailable' } } = record
      const usage = addUsage(before, event.usage && withCostSource(event.usage))
      const isStopped = event.status === 'stopped'
      // A turn that ends with this process is cut off: the next start says so.
      if (record.status !== 'running' || (isStopped && this.records.isDisposed)) {
        // The card shows the last event, and that shall go on to say why the task stands still.
        const reason = record.events.at(-1)?.message.replace(/\.$/, '')
        const message = `${reason}. Расход остановленного хода учтён.`
        if (event.usage) await this.records.note(record, record.status, message, { usage, turnId: undefined })
        return
      }
      const said = event.text?.slice(0, MOST_RESULT) || undefined
      const outcome: TaskPatch = { usage, result: said, turnId: undefined, outages: undefined }
      // What doesn't count takes the place of no earlier answer.
      const failed: TaskPatch = { ...outcome, result: record.result ?? said }
      const pauseFor = (error: string, more: TaskPatch = {}) =>
        this.records.note(record, 'paused', error, { ...failed, error, ...more })
      if (event.status !== 'ok') {
        const failure = event.error || 'Ход остановлен или не завершён'
        // In its chat, by the user: that is no failure of which he must hear.
        if (isStopped) {
          await this.records.note(record, await standsAfter(record), failure, { ...failed, cutOff: true })
        } else {
          const paused = await pauseFor(failure, leftByCheck(record))
          await this.waitOut({ ...paused, outages: record.outages }, event.failure)
        }
        return
      }
      if (ENDS_WITH_QUESTION.test(event.text ?? '')) {
        const error = 'Агент ждёт вашего ответа. Прочитайте, что он написал, и ответьте ему.'
        await this.records.note(record, 'paused', error, { ...outcome, error, asks: true })
        return
      }
      if (!taskIsReadOnly(record.mode)) {
        await validate(await this.records.note(record, 'queued', TURN_ENDED, outcome))
        return
      }
      const fault = await faultOfAnalysis(record)
      if (fault) await pauseFor(fault)
      else await this.records.note(record, 'done', 'Анализ завершён. Файлы не изменены; слияние не требуется.', outcome)
    })
  }
}
