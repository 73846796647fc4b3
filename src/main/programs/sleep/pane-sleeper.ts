import { messageOf } from '#shared/base'
import type { ProcessRow } from '#shared/platform'
import type { AgentStatus } from '#shared/programs/harness'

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
  /** the pane's program has a route or a login that the user has changed since */
  behind: boolean
  /** hooks report from it, so that a missing status means that no turn has begun */
  hooked: boolean
  /** the processes that were there before its agent got its first prompt */
  before?: ReadonlySet<number>
}

type ProgramFacts = Pick<PaneFacts, 'paneId' | 'sessionId' | 'before'>

export interface PaneSleeperDeps {
  now(): number
  /** 0 when panes never sleep */
  idleMs(): number
  /** Panes on the screen may sleep too. */
  sleepsShown(): boolean
  panes(): PaneFacts[]
  processTable(): Promise<ProcessRow[] | null>
  /** The pane's process holds something of the user's that would end with it. */
  holdsUnsaved(paneId: string): boolean
  /** Saves the pane and ends its process, unless `undisturbed` has become false. */
  sleep(paneId: string, undisturbed: () => boolean): Promise<void>
  log(text: string): void
}

const CONSOLE_HOST = /(?:^|[\s"'\\/])(?:conhost|openconsole)\.exe(?=$|[\s"'])/i

const rests = ({ agent, status, busy, hooked }: PaneFacts): boolean =>
  agent === 'claude' && !busy && (status === 'idle' || (status === undefined && hooked))

const NONE: ReadonlySet<number> = new Set()

/**
 * Whether the agent of a pane runs nothing else. Its own processes name the pane or its session in their command
 * lines; whatever they have started besides is a job in the background: a build, a server, a test run. What was there
 * `before` the first prompt is no job: the agent starts the tool servers of the user then, and has them end with it.
 */
export function childFree(
  table: readonly ProcessRow[],
  { paneId, sessionId = '', before = NONE }: ProgramFacts,
): boolean {
  const names = [paneId, sessionId].filter(Boolean).map((name) => name.toLowerCase())
  const isOwn = ({ cmd }: ProcessRow) => names.some((name) => cmd.toLowerCase().includes(name))
  const own = new Set(table.filter(isOwn).map(({ pid }) => pid))
  const isJob = ({ pid, ppid, cmd }: ProcessRow) =>
    own.has(ppid) && !own.has(pid) && !before.has(pid) && !CONSOLE_HOST.test(cmd)
  return own.size > 0 && !table.some(isJob)
}

/** Puts idle Claude Code panes to sleep: their processes end, everything else about them stays. */
export class PaneSleeper {
  /** since when each pane counts as idle */
  private readonly seenAt = new Map<string, number>()
  private readonly asleep = new Set<string>()
  /** on their way to sleep, and left alone so far */
  private readonly settling = new Set<string>()
  private running = false

  constructor(private readonly deps: PaneSleeperDeps) {}

  isAsleep(paneId: string): boolean {
    return this.asleep.has(paneId)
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
  }

  /** Somebody typed into the pane. */
  touch(paneId: string): void {
    this.settling.delete(paneId)
    if (this.seenAt.has(paneId)) this.seenAt.set(paneId, this.deps.now())
  }

  /**
   * The panes to put to sleep now. Idle time counts from the last look at which a pane was held awake. One that is behind
   * sleeps at its first rest, so that the next request goes to a new program.
   */
  due(): string[] {
    const { deps, seenAt } = this
    const idleMs = deps.idleMs()
    const now = deps.now()
    const sleepsShown = deps.sleepsShown()
    return deps.panes().flatMap((pane) => {
      const { paneId } = pane
      if (pane.behind && rests(pane) && (sleepsShown || !pane.shown)) return this.asleep.has(paneId) ? [] : [paneId]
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
  async tick(): Promise<string[]> {
    if (this.running) return []
    const due = this.due()
    if (due.length === 0) return []
    this.running = true
    try {
      const table = await this.deps.processTable()
      if (!table) return []
      const slept: string[] = []
      for (const paneId of due) {
        if (!this.due().includes(paneId)) continue
        const program = this.deps.panes().find((pane) => pane.paneId === paneId) ?? { paneId }
        const needed = !childFree(table, program) || this.deps.holdsUnsaved(paneId)
        if (needed) this.seenAt.set(paneId, this.deps.now())
        else if (await this.putToSleep(paneId)) slept.push(paneId)
      }
      return slept
    } finally {
      this.running = false
    }
  }

  /** Marks the pane as asleep before its process is killed. */
  private async putToSleep(paneId: string): Promise<boolean> {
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
