import type { AgentSession } from '#main/programs/chats'
import { askOrCodex, type EngineOutcome, type EngineQuestion } from '#main/programs/one-shot'
import {
  type AgentAnswer,
  type AgentCommand,
  type AgentCommandUnderWay,
  type AgentOutcome,
  type AgentPlan,
  type AgentRefusal,
  CONFIRM_TTL_MS,
  type OwnAgentStatus,
  type PlanAction,
} from '#shared/assistant'
import { userMessage } from '#shared/platform'
import type { AppSettings } from '#shared/programs/settings'
import { AgentTasks, type AgentTasksDeps, CODEX_BLOCKED, noRoute } from './agent-tasks.ts'
import { type BrainSettings, resolveBrain } from './brain.ts'
import type { Grammar } from './commands/grammar.ts'
import { routeCommand } from './commands/route.ts'
import { askBrain } from './planner/ask.ts'
import { LONGEST_PHRASE } from './planner/prompts.ts'
import { validatePlan } from './plans/check.ts'
import { foldersOf, withFolderNamed } from './plans/folders.ts'
import { type PlanRunnerDeps, runPlan } from './plans/run.ts'
import { workspacesRoot } from './project-folder.ts'
import { activeIn, type Snapshot } from './snapshot.ts'

const RATE_LIMIT = 6
const RATE_WINDOW_MS = 60_000
const KEPT_OUTCOMES = 20
const SHOWN_OUTCOMES = 10
/** A plan of which the grammar is less sure is left to a model. */
const SURE = 0.6
const CHANGES_NOTHING: readonly PlanAction['kind'][] = ['report', 'showPane', 'setActiveWorkspace']

export interface OwnAgentDeps extends PlanRunnerDeps, Omit<AgentTasksDeps, 'maxTurns' | 'brain' | 'ended'> {
  settings(): AppSettings
  grammar(): Grammar
  folderExists(path: string): Promise<boolean>
  runEngine(question: EngineQuestion): Promise<EngineOutcome>
  abortPlanner(): void
  /** Access to the application's tools for one run; nothing when it can't be given. */
  openSession(): Promise<AgentSession | undefined>
}

/** Ends a command with this answer. */
class Refused extends Error {
  constructor(readonly answer: AgentRefusal) {
    super(answer.error)
  }
}

const refuse = (error: string, code: AgentRefusal['code']): never => {
  throw new Refused({ error, code })
}

const TOO_LONG = `Команда длиннее ${LONGEST_PHRASE} знаков, в один план она не поместится. Сократите её или выберите в настройках YeltoAgent режим «Авто».`

const STOPPED: AgentRefusal = { error: 'остановлено', code: 'internal' }

/** A command while its plan is made or checked. */
class Thought {
  isStopped = false

  constructor(
    readonly by: unknown,
    readonly planId?: string,
  ) {}

  /** Ends the command when the user has stopped it meanwhile; frees what was just got for it. */
  goOn(free?: () => void): void {
    if (!this.isStopped) return
    free?.()
    throw new Refused(STOPPED)
  }
}

interface Command {
  phrase: string
  /** What was said before it. */
  before: string
  snapshot: Snapshot
  thought: Thought
}

/** Turns the user's commands into work on the application. */
export class OwnAgent {
  private stamps: number[] = []
  private outcomes: AgentOutcome[] = []
  private readonly thoughts = new Set<Thought>()
  private readonly pending = new Map<string, { plan: AgentPlan; expiresAt: number; by: unknown }>()
  private readonly running = new Map<string, { stop: AbortController; by: unknown }>()
  private readonly tasks: AgentTasks
  /** For whom the planner was asked last. */
  private asker?: Thought

  constructor(private readonly deps: OwnAgentDeps) {
    this.tasks = new AgentTasks({
      ...deps,
      maxTurns: () => deps.settings().yeltMaxTurns,
      brain: () => resolveBrain(deps.settings()),
      ended: (outcome) => this.note(outcome),
    })
  }

  /** `by` is the window that gives the command, or something else of its own for each. */
  submit({ text, contextWorkspaceId, before = '' }: AgentCommand, by: unknown = {}): Promise<AgentAnswer> {
    return this.answer(new Thought(by), async (thought) => {
      const phrase = text.trim() || refuse('пустая команда', 'invalid')
      this.countCommand()
      const snapshot = await this.snapshot(contextWorkspaceId)
      thought.goOn()
      const { yeltWorkspacesRoot } = this.deps.settings()
      const plan = this.understood(phrase, snapshot) ?? (await this.think({ phrase, before, snapshot, thought }))
      if (plan.mode === 'agent') return plan
      const checked = withFolderNamed(await this.check(plan, snapshot), {
        phrase,
        known: [...snapshot.workspaces.map(({ root }) => root), workspacesRoot(yeltWorkspacesRoot)],
      })
      thought.goOn()
      if (checked.needsConfirm) {
        this.dropExpired()
        this.pending.set(checked.planId, { plan: checked, expiresAt: this.deps.clock.now() + CONFIRM_TTL_MS, by })
      } else void this.run(checked, by)
      return checked
    })
  }

  /**
   * Carries out a command that only asks or shows something, and leaves alone what is under way. Answers what to say; null
   * for any other command.
   */
  async beside(phrase: string, contextWorkspaceId: string): Promise<string | null> {
    const snapshot = await this.snapshot(contextWorkspaceId)
    const plan = this.understood(phrase.trim(), snapshot)
    if (!plan?.actions.every(({ kind }) => CHANGES_NOTHING.includes(kind))) return null
    const deps = { ...this.deps, emit: () => {} }
    const { report, error } = await runPlan(await this.check(plan, snapshot), deps, new AbortController().signal)
    return error ?? (report.join('\n') || 'Готово')
  }

  confirm(planId: string): Promise<AgentAnswer> {
    this.dropExpired()
    const waiting = this.pending.get(planId)
    return this.answer(new Thought(waiting?.by, planId), async (thought) => {
      const { plan, by } = waiting ?? refuse('план не найден или устарел', 'invalid')
      this.pending.delete(planId)
      // Panes may have gone, and settings may have changed, since the user was asked.
      const checked = await this.check(plan, await this.snapshot())
      thought.goOn()
      void this.run(checked, by)
      return checked
    })
  }

  /** Stops the plan or task of that name, also while it waits. Without one, all that `by` has given, or everything. */
  cancel(planId?: string, by?: unknown): { ok: boolean } {
    const isMeant = (id: string | undefined, from: unknown) =>
      planId ? id === planId : by === undefined || from === by
    for (const thought of this.thoughts) thought.isStopped ||= isMeant(thought.planId, thought.by)
    if (this.asker?.isStopped) this.deps.abortPlanner()
    const task = this.tasks.underWay()
    if (task && isMeant(task.planId, task.by)) this.tasks.stop()
    for (const [id, run] of this.running) if (isMeant(id, run.by)) run.stop.abort()
    const waiting = [...this.pending].filter(([id, plan]) => isMeant(id, plan.by))
    for (const [id] of waiting) this.pending.delete(id)
    return { ok: !planId || waiting.length > 0 }
  }

  /** The user has forbidden to ask a model. Plans that need none go on. */
  switchOff(): void {
    if (this.asker) {
      this.asker.isStopped = true
      this.deps.abortPlanner()
    }
    this.tasks.breakOff('Задача остановлена: движок YeltoAgent выключен в настройках.')
  }

  /** Nothing for a plan that was stopped, or is long over. */
  stateOf(planId: string): AgentCommandUnderWay['state'] {
    this.dropExpired()
    if (this.pending.has(planId)) return 'waits'
    if (this.running.has(planId) || this.tasks.underWay()?.planId === planId) return 'works'
    return this.outcomes.find((outcome) => outcome.planId === planId)
  }

  status(): OwnAgentStatus {
    this.dropExpired()
    const { yeltEngine, yeltMode } = this.deps.settings()
    return {
      engine: yeltEngine,
      mode: yeltMode,
      agentRunning: this.deps.runs.busy(),
      pending: [...this.pending.values()].map(({ plan: { planId, summary, actions } }) => {
        return { planId, summary, actions: actions.length }
      }),
      recent: this.outcomes.slice(-SHOWN_OUTCOMES),
      rateLeft: RATE_LIMIT - this.recentStamps().length,
    }
  }

  /** The agent run that is under way. */
  currentAgentPlanId(): string | undefined {
    return this.tasks.underWay()?.planId
  }

  /** The plan of a command that needs no model. */
  private understood(phrase: string, snapshot: Snapshot): AgentPlan | undefined {
    const { yeltEnabled, yeltMode } = this.deps.settings()
    // Who wants the agent alone gets no plans, unless no model may be asked.
    if (yeltMode === 'agent' && yeltEnabled) return undefined
    const plan = routeCommand(phrase, snapshot, this.deps.grammar())
    return plan.confidence >= SURE && plan.actions.length > 0 ? plan : undefined
  }

  private async answer(thought: Thought, work: (thought: Thought) => Promise<AgentPlan>): Promise<AgentAnswer> {
    this.thoughts.add(thought)
    try {
      return { plan: await work(thought) }
    } catch (error) {
      // What a stop has cut short may fail in any way.
      if (thought.isStopped) return STOPPED
      return error instanceof Refused ? error.answer : { error: userMessage(error), code: 'internal' }
    } finally {
      this.thoughts.delete(thought)
      if (this.asker === thought) this.asker = undefined
    }
  }

  private recentStamps() {
    const now = this.deps.clock.now()
    // Later ones are from before the clock was set back.
    return this.stamps.filter((at) => at > now - RATE_WINDOW_MS && at <= now)
  }

  private countCommand() {
    this.stamps = this.recentStamps()
    if (this.stamps.length >= RATE_LIMIT) refuse(`не больше ${RATE_LIMIT} команд в минуту`, 'rate-limit')
    this.stamps.push(this.deps.clock.now())
  }

  private dropExpired() {
    const now = this.deps.clock.now()
    for (const [id, { expiresAt }] of this.pending) if (expiresAt <= now) this.pending.delete(id)
  }

  /**
   * With the archive below, as in the sidebar: the user counts his projects there. The window that gives the command may show
   * another workspace than the main window.
   */
  private async snapshot(contextWorkspaceId?: string): Promise<Snapshot> {
    const { workspaces, activeWorkspaceId } = await this.deps.inPage('list', {})
    return {
      activeWorkspaceId: contextWorkspaceId || activeWorkspaceId,
      workspaces: workspaces.toSorted((a, b) => Number(a.archived) - Number(b.archived)),
    }
  }

  private async check(plan: AgentPlan, snapshot: Snapshot): Promise<AgentPlan> {
    const existing = new Set<string>()
    for (const root of foldersOf(plan)) if (await this.deps.folderExists(root)) existing.add(root)
    const settings = this.deps.settings()
    const checked = validatePlan(plan, snapshot, {
      allowScreen: settings.yeltAllowScreen,
      allowClosing: settings.yeltAllowDestructive,
      maxPanes: settings.yeltMaxPanes,
      folderExists: (path) => existing.has(path),
    })
    return checked.ok ? checked.plan : refuse(`шаг ${checked.at}: ${checked.error}`, 'invalid')
  }

  private async run(plan: AgentPlan, by: unknown): Promise<void> {
    const { planId } = plan
    const stop = new AbortController()
    this.running.set(planId, { stop, by })
    const result = await runPlan(plan, this.deps, stop.signal)
    this.running.delete(planId)
    if (!stop.signal.aborted) this.note({ planId, ...result, finishedAt: this.deps.clock.now() })
  }

  private note(outcome: AgentOutcome) {
    this.outcomes = [...this.outcomes, outcome].slice(-KEPT_OUTCOMES)
  }

  /** For what the grammar does not know: an agent program works on the task itself, or thinks out a plan. */
  private async think(command: Command): Promise<AgentPlan> {
    const { settings, envFor, openSession } = this.deps
    const { yeltEnabled, yeltMode } = settings()
    if (!yeltEnabled) refuse('не понял команду', 'unparsed')
    const brain = resolveBrain(settings())
    const env = (await envFor(brain.engine)) ?? refuse(noRoute(brain.engine), 'unparsed')
    command.thought.goOn()
    if (yeltMode === 'plan') return this.askPlanner(command, brain, env)

    const session = (await openSession()) ?? refuse('не удалось поднять мост приложения для агента', 'internal')
    const { phrase, thought } = command
    thought.goOn(session.release)
    return this.tasks.start({ phrase, context: contextOf(command), brain, env, session, by: thought.by })
  }

  private async askPlanner(
    { phrase, before, snapshot, thought }: Command,
    brain: BrainSettings,
    env: EngineQuestion['env'],
  ): Promise<AgentPlan> {
    if (phrase.length > LONGEST_PHRASE) refuse(TOO_LONG, 'invalid')
    const { settings, envFor, cwd, runEngine } = this.deps
    const { yeltAllowScreen: allowScreen, yeltMaxPanes: maxPanes, yeltWorkspacesRoot } = settings()
    const question = {
      phrase,
      before,
      snapshot,
      cwd,
      allowScreen,
      maxPanes,
      workspacesRoot: workspacesRoot(yeltWorkspacesRoot),
    }
    this.asker = thought
    const answer = await askOrCodex<BrainSettings, Awaited<ReturnType<typeof askBrain>>>(
      brain,
      async (chosen, refused) => {
        if (!refused) return askBrain({ ...question, ...chosen, env }, runEngine)
        const codexEnv = (await envFor(chosen.engine)) ?? refuse(CODEX_BLOCKED, 'unparsed')
        thought.goOn()
        return askBrain({ ...question, ...chosen, env: codexEnv }, runEngine)
      },
      (given) => ('error' in given ? given.error : ''),
    )
    return 'plan' in answer ? answer.plan : refuse(answer.error, answer.code)
  }
}

/** Tells the agent where the command was given, and what was said before: he remembers nothing of it. */
function contextOf({ before, snapshot }: Command): string {
  const talk = before && `Раньше в этой беседе (для понимания; сделанного не повторяй):\n${before}\n\nНовый запрос.\n`
  const context = activeIn(snapshot)
  if (!context || context.archived) return talk
  const { id, name, root } = context
  return `${talk}Контекст запроса: воркспейс ${JSON.stringify({ id, name, root })}.\n`
}
