import { setTimeout as pause } from 'node:timers/promises'
import { messageOf, serialQueue } from '#shared/base'
import type { ProcessRow } from '#shared/platform'
import type { AgentStatus } from '#shared/programs/harness'

type Processes = Pick<ReadonlySet<number>, 'has'>

/** Systems give the number of an ended process to another one, which hardly has the same parent. */
export type WasThere = (pid: number, ppid?: number) => boolean

/** What decides whether a pane may sleep. */
export interface PaneFacts {
  paneId: string
  agent: string
  /** the session that its program was started with */
  sessionId?: string
  status?: AgentStatus
  /** a window shows it on the screen */
  shown: boolean
  /** something will go on in it by itself */
  busy: boolean
  /** its turn has lost the connection, and will be tried again */
  brokenOff: boolean
  /** the pane's program has a route or a login that the user has changed since */
  behind: boolean
  /** since its last change of status */
  stillMs: number
  /** A new program goes on with its conversation, or there is none yet. */
  resumable: boolean
  /**
   * Hooks report from it, so that a missing status means that no turn has begun. Without them nobody knows which conversation
   * of Claude Code's a new program should go on with.
   */
  hooked: boolean
  /** Whether a process was there before the pane's agent got its first prompt. */
  before?: WasThere
}

type ProgramFacts = Pick<PaneFacts, 'paneId' | 'sessionId' | 'before'> & { agent?: string; elsewhere?: Processes }

export interface PaneSleeperDeps {
  now(): number
  /** 0 when panes never sleep */
  idleMs(): number
  /** Panes on the screen may sleep too. */
  sleepsShown(): boolean
  panes(): PaneFacts[]
  processTable(): Promise<ProcessRow[] | null>
  /** Which of the programs, rows of the table, were not started in the pane. */
  startedElsewhere(paneId: string, programs: readonly ProcessRow[], table: readonly ProcessRow[]): Promise<Processes>
  /** The pane's process holds something of the user's that would end with it. A draft that is known goes along. */
  holdsUnsaved(paneId: string, draftGoesAlong?: boolean): boolean | Promise<boolean>
  /** The user may write to the pane's program from elsewhere, as long as it runs. */
  hearsPhone(paneId: string): Promise<boolean>
  /** Saves the pane and ends its process, unless `undisturbed` has become false. */
  sleep(paneId: string, undisturbed: () => boolean): Promise<void>
  log(text: string): void
}

/** With these Claude Code hears prompts from elsewhere, of which nobody but its own process knows. */
const LISTENS = /\s--(?:remote-control|channels|dangerously-load-development-channels)(?=[\s=]|$)/

const CONSOLE_HOST = /(?:^|[\s"'\\/])(?:conhost|openconsole)\.exe(?=$|[\s"'])/i

/** A prompt that waits in an agent's queue begins a moment after the turn before has ended. */
export const RENEWAL_REST_MS = 2500
const POLL_MS = 100

/** Programs that don't name their pane, by what their command lines have. */
const UNNAMED: Readonly<Record<string, RegExp>> = {
  codex: /(?:^|[\s"'\\/])codex(?:\.exe|\.js)?(?=$|[\s"'])/i,
  opencode: /(?:^|[\s"'\\/])opencode(?:\.exe|\.js)?(?=$|[\s"'])/i,
}

const rests = ({ agent, status, busy, brokenOff, hooked, behind, resumable }: PaneFacts): boolean =>
  (agent === 'claude' ? hooked : Object.hasOwn(UNNAMED, agent) && behind && resumable) &&
  !busy &&
  !brokenOff &&
  (status === 'idle' || (status === undefined && hooked))

/** Nothing but its broken turn holds the pane. Only with one that counts as under way does a new program go on. */
const awaitsRetry = (pane: PaneFacts): boolean =>
  pane.brokenOff && pane.status === 'working' && rests({ ...pane, brokenOff: false, status: 'idle' })

const NONE: Processes = new Set()

const isAlike = ({ cmd }: ProcessRow, agent: string): boolean => UNNAMED[agent]?.test(cmd) === true

/**
 * Whether the agent of a pane runs nothing else. Its own processes name the pane or its session in their command
 * lines; whatever they have started besides is a job in the background: a build, a server, a test run. What was there
 * `before` the first prompt is no job: the agent starts the tool servers of the user then, and has them end with it.
 * A new Codex or OpenCode names neither: there the jobs of all of its kind count that were not started `elsewhere`. An agent
 * that listens for prompts from others counts as at work.
 */
export function childFree(
  table: readonly ProcessRow[],
  { paneId, agent = '', sessionId = '', before = () => false, elsewhere = NONE }: ProgramFacts,
): boolean {
  const names = [paneId, sessionId].filter(Boolean).map((name) => name.toLowerCase())
  const isOwn = (row: ProcessRow) =>
    names.some((name) => row.cmd.toLowerCase().includes(name)) || (isAlike(row, agent) && !elsewhere.has(row.pid))
  const ownRows = table.filter(isOwn)
  const own = new Set(ownRows.map(({ pid }) => pid))
  const isJob = ({ pid, ppid, cmd }: ProcessRow) =>
    own.has(ppid) && !own.has(pid) && !before(pid, ppid) && !CONSOLE_HOST.test(cmd)
  return own.size > 0 && !ownRows.some(({ cmd }) => LISTENS.test(cmd)) && !table.some(isJob)
}

/** Puts idle Claude Code panes to sleep: their processes end, everything else about them stays. */
export class PaneSleeper {
  /** since when each pane counts as idle */
  private readonly seenAt = new Map<string, number>()
  private readonly touchedAt = new Map<string, number>()
  private readonly asleep = new Set<string>()
  /** on their way to sleep, and left alone so far */
  private readonly settling = new Set<string>()
  private readonly passes = serialQueue()

  constructor(private readonly deps: PaneSleeperDeps) {}

  isAsleep(paneId: string): boolean {
    return this.asleep.has(paneId)
  }

  /** Somebody has written to it since its start. */
  isUsed(paneId: string): boolean {
    return this.touchedAt.has(paneId)
  }

  asleepIds(): string[] {
    return [...this.asleep]
  }

  /** Marks the panes that slept when the last run ended. */
  restore(paneIds: readonly string[]): void {
    for (const paneId of paneIds) if (paneId) this.asleep.add(paneId)
  }

  wake(paneId: string): void {
    this.asleep.delete(paneId)
    this.seenAt.delete(paneId)
    this.touchedAt.delete(paneId)
  }

  /** Somebody typed into the pane. */
  touch(paneId: string): void {
    this.touchedAt.set(paneId, this.deps.now())
    this.noteReader(paneId)
  }

  /** Somebody scrolls in the pane. */
  noteReader(paneId: string): void {
    this.settling.delete(paneId)
    if (this.seenAt.has(paneId)) this.seenAt.set(paneId, this.deps.now())
  }

  /**
   * The panes to put to sleep now. Idle time counts from the last look at which a pane was held awake. One that is behind
   * sleeps as soon as it really rests, so that the next request goes to a new program.
   */
  due(): string[] {
    const { deps, seenAt } = this
    const idleMs = deps.idleMs()
    const now = deps.now()
    const sleepsShown = deps.sleepsShown()
    return deps.panes().flatMap((pane) => {
      const { paneId } = pane
      if (pane.behind && rests(pane) && (sleepsShown || !pane.shown)) {
        const stillMs = Math.min(pane.stillMs, now - (this.touchedAt.get(paneId) ?? Number.NEGATIVE_INFINITY))
        return this.asleep.has(paneId) || stillMs < RENEWAL_REST_MS ? [] : [paneId]
      }
      if (!(idleMs > 0)) return []
      const held = sleepsShown ? !rests(pane) : pane.shown
      const since = seenAt.get(paneId)
      if (held || since === undefined) {
        seenAt.set(paneId, now)
        return []
      }
      return rests(pane) && !this.asleep.has(paneId) && now - since >= idleMs ? [paneId] : []
    })
  }

  /** One pass; answers the panes that fell asleep. */
  tick(): Promise<string[]> {
    return this.passes.run(() => this.pass())
  }

  private async pass(): Promise<string[]> {
    const due = this.due()
    if (due.length === 0) return []
    const table = await this.deps.processTable()
    if (!table) return []
    const slept: string[] = []
    for (const paneId of due) {
      const isNeeded = (await this.deps.hearsPhone(paneId)) || (await this.isNeeded(table, paneId, true))
      if (!this.due().includes(paneId)) continue
      if (isNeeded) this.seenAt.set(paneId, this.deps.now())
      else if (await this.putToSleep(paneId)) slept.push(paneId)
    }
    return slept
  }

  /**
   * Whether the pane's program is behind and may end now, for a new one that gets the next request. `inTurn`: that
   * is the next try of its broken turn. Waits for the moment in which that shows.
   */
  async mayRenew(paneId: string, inTurn = false): Promise<boolean> {
    const isFree = inTurn ? awaitsRetry : rests
    const resting = () => this.deps.panes().find((pane) => pane.paneId === paneId && pane.behind && isFree(pane))
    while ((resting()?.stillMs ?? RENEWAL_REST_MS) < RENEWAL_REST_MS) await pause(POLL_MS)
    if (!resting()) return false
    const table = await this.deps.processTable()
    return table !== null && !(await this.isNeeded(table, paneId, inTurn)) && resting() !== undefined
  }

  private async isNeeded(table: readonly ProcessRow[], paneId: string, unasked = false): Promise<boolean> {
    const pane = this.deps.panes().find((each) => each.paneId === paneId)
    const alike = table.filter((row) => isAlike(row, pane?.agent ?? ''))
    // The work of another Codex must not keep this one on the way out that the user has left.
    const elsewhere = await this.deps.startedElsewhere(paneId, alike, table)
    const isFree = childFree(table, { paneId, ...pane, elsewhere })
    return !isFree || this.deps.holdsUnsaved(paneId, unasked && pane?.behind)
  }

  /** Marks the pane as asleep before its process is killed. */
  async putToSleep(paneId: string): Promise<boolean> {
    this.asleep.add(paneId)
    this.settling.add(paneId)
    const undisturbed = () =>
      this.settling.has(paneId) && this.deps.panes().some((pane) => pane.paneId === paneId && rests(pane))
    try {
      await this.deps.sleep(paneId, undisturbed)
      return true
    } catch (error) {
      this.asleep.delete(paneId)
      this.deps.log(`сон панели ${paneId}: ${messageOf(error)}`)
      return false
    } finally {
      this.settling.delete(paneId)
    }
  }
}
