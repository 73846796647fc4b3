import { gitFailure, howToJoinSubmodules, knowsAuthor, topLevelOrNone, whenUnlocked } from '#main/base/git'
import { objectOrEmpty, serialQueues, textOrEmpty } from '#shared/base'
import { pathKey } from '#shared/platform'
import type { ReleasePhase } from '#shared/project/git'
import { unmarkedAmong } from './carry.ts'
import { adoptTrust } from './claude-trust.ts'
import type { Contents } from './contents/contents.ts'
import { repoInfo } from './creation.ts'
import type { PaneCopy } from './pane-copy.ts'
import { requireAttached } from './reattachment.ts'
import type { Phase, Registry } from './registry.ts'
import { type ReleaseOrder, releaseCopy } from './release.ts'
import { OTHER_ACCOUNT, ReleaseLocks } from './release-locks.ts'
import { releasableWork, unreleasedWork } from './removal.ts'
import {
  ago,
  blockedReply,
  conflictReply,
  directReply,
  doneReply,
  elsewhereReply,
  failedReply,
  named,
  notReleasedReply,
  otherBranchReply,
  queuedReply,
  type ReleaseReply,
  releasedReply,
  releaseRules,
  reply,
  withFound,
} from './replies.ts'

const NOTE_LENGTH = 300
/** Below the time after which the script gives up. */
const LONGEST_WAIT_MS = 120_000
/** Phases that mean nothing once the agent is gone; the others tell how its release ended. */
const PASSING_PHASES: readonly (ReleasePhase | undefined)[] = ['queued', 'sync', 'conflict', 'deploy']

interface Order extends Omit<ReleaseOrder, 'save'> {
  /** from which the agent asks */
  folder: string
}

/** False once that run of the script has ended. */
type Caller = () => boolean

export interface ReleaseQueueDeps {
  registry: Registry
  contents: Pick<Contents, 'bring' | 'release'>
  /** The pane's program runs, or its turn goes on in the next one. */
  alive(paneId: string): boolean
  titleOf(paneId: string): string
  /** where a pane without a copy works */
  folderOf(paneId: string): string | undefined
  /** A phase or a copy's record has changed. */
  changed(): void
}

type Work = Awaited<ReturnType<typeof unreleasedWork>>

const workIn = (copy: PaneCopy): Promise<Work> => requireAttached(copy).then(() => unreleasedWork(copy))

/** What another start would bring: of the other files the last one has told. */
const releasableIn = (copy: PaneCopy): Promise<Work> => requireAttached(copy).then(() => releasableWork(copy))

const amountOf = ({ files, commits }: Work) => `${files} несохранённых файлов, ${commits} сохранений`

/** Answers the commands of the release script: panes take turns at bringing their work into the main folder. */
export class ReleaseQueue {
  private readonly locks: ReleaseLocks
  /** Two commands of one pane would work in one copy, and the one that fails would free the turn of the other. */
  readonly commands = serialQueues()
  private readonly starting = new Map<string, { callers: Set<Caller>; answer: Promise<ReleaseReply> }>()

  constructor(private readonly deps: ReleaseQueueDeps) {
    this.locks = new ReleaseLocks(deps.alive)
  }

  async handle(command: string, body: unknown, paneId: string, caller: Caller): Promise<ReleaseReply> {
    if (!paneId) return reply(2, 'Нет окна: команду надо запускать из окна YeltoCode.')
    const { registry, alive } = this.deps
    await registry.loaded()
    const { note: given, branch, folder, waitMs, failed } = objectOrEmpty(body)
    const note = textOrEmpty(given).slice(0, NOTE_LENGTH)
    // A program that has outlived the application may not be known yet.
    const ran = alive(paneId)
    const isWanted = () => !ran || alive(paneId)
    const order = { note, branch: textOrEmpty(branch), folder: textOrEmpty(folder), isWanted }
    if (command === 'start') return this.startOrJoin(paneId, order, typeof waitMs === 'number' ? waitMs : 0, caller)
    if (command === 'done') return this.done(paneId, Boolean(failed), note)
    if (command === 'abort') return this.done(paneId, true, note || 'выпуск отменён')
    if (command === 'status') return this.status(paneId)
    return reply(2, 'Команды: start | done | abort | status')
  }

  programEnded(paneId: string): void {
    this.locks.forget(paneId).catch((error) => console.warn('[parallel] очередь выпуска не освобождена:', error))
    if (this.isPassing(paneId)) this.forgetPhase(paneId)
  }

  /** Does the same for programs that have ended while the application didn't run, as in a power cut. */
  async forgetLost(): Promise<void> {
    const { registry, alive } = this.deps
    await registry.loaded()
    for (const paneId of [...registry.phases.keys()]) if (!alive(paneId)) this.programEnded(paneId)
  }

  /** Where the pane's release stands. */
  phaseOf(paneId: string): Phase | undefined {
    return this.isPassing(paneId) && !this.deps.alive(paneId) ? undefined : this.deps.registry.phases.get(paneId)
  }

  forgetPhase(paneId: string): void {
    if (this.deps.registry.phases.delete(paneId)) this.phasesChanged()
  }

  private isPassing(paneId: string): boolean {
    return PASSING_PHASES.includes(this.deps.registry.phases.get(paneId)?.phase)
  }

  private phasesChanged() {
    void this.deps.registry.save()
    this.deps.changed()
  }

  /** Hooks may take longer than the script waits; the agent then asks again, and gets the first answer. */
  private startOrJoin(paneId: string, order: Order, waitMs: number, caller: Caller): Promise<ReleaseReply> {
    const running = this.starting.get(paneId)
    if (running?.callers.size) {
      running.callers.add(caller)
      return running.answer
    }
    const callers = new Set([caller])
    // An agent that was stopped in the queue goes on with other work, which must not be released half done.
    const wanted = () => [...callers].some((waits) => waits())
    const start = () => this.start(paneId, order, Math.min(waitMs, LONGEST_WAIT_MS), wanted)
    const answer = this.commands.run(paneId, start).finally(() => callers.clear())
    this.starting.set(paneId, { callers, answer })
    return answer
  }

  private async start(paneId: string, order: Order, waitMs: number, wanted: () => boolean): Promise<ReleaseReply> {
    const { key, repo, copy } = await this.lockKeyFor(paneId)
    const other = await this.othersWorkAt(copy, order.folder)
    if (other) {
      const title = (other.closedAt && other.title) || this.titleOf(other.paneId)
      await this.locks.release(key, paneId)
      this.setPhase(paneId, 'blocked', `Агент работает в копии окна «${title}», а выпуск этого окна её не берёт.`)
      return elsewhereReply(other, title, copy?.cwd)
    }
    // The user isn't asked here: the agent may work at night. Without his consent the project's hooks are left out.
    if (copy) await adoptTrust([copy])
    let waiting = await this.locks.acquire(key, paneId, 0)
    if (waiting) {
      const queued = waiting
      this.setPhase(paneId, 'queued', '', queued.position)
      waiting = await this.locks.acquire(key, paneId, waitMs, wanted)
      // The turn came while nobody wanted it any more.
      if (!waiting && !wanted()) {
        await this.locks.release(key, paneId)
        waiting = queued
      }
    }
    if (waiting) {
      this.setPhase(paneId, 'queued', '', waiting.position)
      return queuedReply(this.titleOf(waiting.holder), waiting.since, waiting.position)
    }
    if (copy) {
      const answer = await this.release(key, copy, order)
      // The script may have given up: then the agent hears it with the next answer.
      if (wanted() || !(copy.found?.differs || copy.found?.removed)) {
        copy.found = undefined
        void this.deps.registry.save()
      }
      return answer
    }
    this.setPhase(paneId, 'deploy', order.note)
    return directReply(repo, await releaseRules(repo))
  }

  private async release(key: string, copy: PaneCopy, order: Order): Promise<ReleaseReply> {
    const { paneId, repo } = copy
    const { note } = order
    const giveUp = async (phase: ReleasePhase, reason: string, answer: ReleaseReply) => {
      await this.locks.release(key, paneId)
      this.setPhase(paneId, phase, reason)
      return withFound(answer, copy.found)
    }
    this.setPhase(paneId, 'sync', note)
    const outcome = await requireAttached(copy)
      // The agent's status line may be asking git at this moment.
      .then(() => whenUnlocked(() => releaseCopy(copy, { ...order, save: this.deps.registry.save })))
      .catch(gitFailure)
    if (typeof outcome === 'string') return giveUp('failed', outcome.slice(0, 200), failedReply(outcome))
    if (outcome.kind === 'blocked') {
      const { reason, files } = outcome
      const way = files.length > 0 && `Закоммитьте или уберите правки: ${named(files)}.`
      return giveUp('blocked', [reason, way].filter(Boolean).join(' '), blockedReply(outcome))
    }
    if (outcome.kind === 'other-branch') {
      const { wanted, current } = outcome
      return giveUp(
        'blocked',
        `Работа — для ветки ${wanted}, а в основной папке выбрана ${current}. Выберите ${wanted} или скажите агенту, куда выпускать.`,
        otherBranchReply(outcome, note),
      )
    }
    await this.locks.touch(key, paneId)
    if (outcome.kind === 'conflict') {
      this.setPhase(paneId, 'conflict')
      const unmarked = await unmarkedAmong(copy.copy, outcome.files)
      const submodules = await howToJoinSubmodules(copy.copy, outcome.files, 'MERGE_HEAD')
      return withFound(conflictReply(copy.copy, outcome.files, unmarked, submodules, note), {
        ...copy.found,
        differs: true,
      })
    }
    copy.lastRelease = { at: Date.now(), commit: outcome.commit, ...(note && { note }) }
    this.setPhase(paneId, 'deploy', note)
    // Both are on disk before the agent hears of it: the application may end while it deploys.
    await this.deps.registry.save()
    // The work itself is released by now.
    const contents = await this.deps.contents.release(copy, order.folder).catch(gitFailure)
    await this.deps.contents.bring(copy)
    const isNameless = !(await knowsAuthor(copy.copy))
    return releasedReply(repo, { ...outcome, isNameless }, contents, await releaseRules(repo))
  }

  private done(paneId: string, failed: boolean, note: string): Promise<ReleaseReply> {
    const start = this.starting.get(paneId)
    // A start that still waits for its turn is called off; one that has it is waited for.
    start?.callers.clear()
    return this.commands.run(paneId, async () => {
      const held = await this.locks.forget(paneId)
      const started = await start?.answer.catch(gitFailure)
      const isUnderWay = this.isPassing(paneId)
      // Of a start before the application's last one only the phase is known.
      const isReleased = start
        ? typeof started === 'object' && started.code === 0
        : !isUnderWay || this.deps.registry.phases.get(paneId)?.phase === 'deploy'
      // Agents write both commands in one line, where `done` follows whatever came of the first one.
      if (!failed && !isReleased) {
        if (isUnderWay) this.forgetPhase(paneId)
        return notReleasedReply()
      }
      this.setPhase(paneId, failed ? 'failed' : 'released', note)
      const copy = failed ? undefined : this.deps.registry.copies.get(paneId)
      // Its agent may have mended something since. When git doesn't tell, what the start has said stands.
      const left = copy && (await releasableIn(copy).catch(() => undefined))
      return doneReply(held, failed, left && left.files + left.commits > 0 ? amountOf(left) : '')
    })
  }

  private async status(paneId: string): Promise<ReleaseReply> {
    const { key, repo, copy } = await this.lockKeyFor(paneId)
    const place = copy ? await describeCopy(copy) : [`Окно работает прямо в основной папке ${repo} (без своей копии).`]
    const { lock, waiting } = await this.locks.view(key)
    return reply(
      0,
      ...place,
      !lock && 'Очередь выпуска свободна.',
      lock?.paneId === paneId
        ? 'Очередь выпуска сейчас за тобой.'
        : lock && `Сейчас выпускает «${this.titleOf(lock.paneId)}» (${ago(lock.since)}).`,
      waiting.length > 0 && `Ждут: ${waiting.map((place) => this.titleOf(place.paneId)).join(', ')}`,
    )
  }

  /**
   * The copy of another pane in which the agent is at work, if something there isn't released: agent programs go there with a
   * conversation that the user has chosen in their own lists. Two panes can have one copy: when one went on in the other's, and
   * that was opened again.
   */
  private async othersWorkAt(own: PaneCopy | undefined, folder: string): Promise<PaneCopy | undefined> {
    const top = folder && (await topLevelOrNone(folder).catch(() => ''))
    if (!top || (own && pathKey(own.copy) === pathKey(top))) return undefined
    const other = [...this.deps.registry.copies.values()].find(({ copy }) => pathKey(copy) === pathKey(top))
    const work = other && (await workIn(other).catch(() => undefined))
    return work && work.files + work.commits === 0 ? undefined : other
  }

  private titleOf(paneId: string): string {
    return paneId === OTHER_ACCOUNT ? 'другой пользователь этого компьютера' : this.deps.titleOf(paneId)
  }

  /** Panes with a copy and panes in the main folder itself share the queue of their repository. */
  private async lockKeyFor(paneId: string) {
    const copy = this.deps.registry.copies.get(paneId)
    const folder = this.deps.folderOf(paneId)
    const repo = copy?.repo ?? (folder ? ((await repoInfo(folder))?.repo ?? folder) : 'unknown')
    return { key: pathKey(repo), repo, copy }
  }

  private setPhase(paneId: string, phase: ReleasePhase, note = '', position?: number) {
    const { phases } = this.deps.registry
    // The program may have ended while its command ran.
    if (PASSING_PHASES.includes(phase) && !this.deps.alive(paneId)) phases.delete(paneId)
    else phases.set(paneId, { phase, at: Date.now(), ...(note && { note }), ...(position && { position }) })
    this.phasesChanged()
  }
}

async function describeCopy(copy: PaneCopy) {
  const unreleased = await workIn(copy)
    .then((work) => `Не выпущено: ${amountOf(work)}.`)
    .catch((error: unknown) => `Не удалось узнать, что не выпущено: ${gitFailure(error).slice(0, 300)}`)
  return [
    `Своя копия: ${copy.cwd}`,
    `Основная папка: ${copy.repo}`,
    unreleased,
    copy.lastRelease && `Последний выпуск: ${new Date(copy.lastRelease.at).toLocaleString('ru-RU')}`,
  ]
}
