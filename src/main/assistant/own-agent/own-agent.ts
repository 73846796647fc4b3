import type { AgentSession } from '#main/programs/chats'
import { askOrCodex, type EngineOutcome, type EngineQuestion } from '#main/programs/one-shot'
import type {
  AgentAnswer,
  AgentCommand,
  AgentOutcome,
  AgentPlan,
  AgentRefusal,
  OwnAgentStatus,
} from '#shared/assistant'
import { messageOf } from '#shared/base'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import { AgentTasks, type AgentTasksDeps, CODEX_BLOCKED } from './agent-tasks.ts'
import { type BrainSettings, resolveBrain } from './brain.ts'
import type { Grammar } from './commands/grammar.ts'
import { routeCommand } from './commands/route.ts'
import { askBrain } from './planner/ask.ts'
import { validatePlan } from './plans/check.ts'
import { foldersOf, withFolderNamed } from './plans/folders.ts'
import { type PlanRunnerDeps, runPlan } from './plans/run.ts'
import { workspacesRoot } from './project-folder.ts'
import type { Snapshot } from './snapshot.ts'

const RATE_LIMIT = 6
const RATE_WINDOW_MS = 60_000
const CONFIRM_TTL_MS = 120_000
const KEPT_OUTCOMES = 20
const SHOWN_OUTCOMES = 10
/** A plan of which the grammar is less sure is left to a model. */
const SURE = 0.6

export interface OwnAgentDeps extends PlanRunnerDeps, Omit<AgentTasksDeps, 'maxTurns' | 'ended'> {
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

/** Ends the command when the user has stopped the agent since it was given; frees what was just got for it. */
type GoOn = (free?: () => void) => void

interface Command {
  phrase: string
  snapshot: Snapshot
  contextWorkspaceId: string | undefined
  goOn: GoOn
}

/** Turns the user's commands into work on the application. */
export class OwnAgent {
  private stamps: number[] = []
  private outcomes: AgentOutcome[] = []
  private readonly pending = new Map<string, { plan: AgentPlan; expiresAt: number }>()
  private readonly running = new Map<string, AbortController>()
  private readonly tasks: AgentTasks
  /** How often the user has stopped the agent. */
  private stops = 0

  constructor(private readonly deps: OwnAgentDeps) {
    this.tasks = new AgentTasks({
      ...deps,
      maxTurns: () => deps.settings().yeltMaxTurns,
      ended: (outcome) => this.note(outcome),
    })
  }

  submit({ text, contextWorkspaceId }: AgentCommand): Promise<AgentAnswer> {
    return this.answer(async (goOn) => {
      const phrase = text.trim() || refuse('пустая команда', 'invalid')
      this.countCommand()
      const snapshot = await this.snapshot()
      goOn()
      const { yeltEnabled, yeltMode, yeltWorkspacesRoot } = this.deps.settings()
      const routed = routeCommand(phrase, { snapshot, contextWorkspaceId }, this.deps.grammar())
      // Who wants the agent alone gets no plans, unless no model may be asked.
      const mayPlan = yeltMode !== 'agent' || !yeltEnabled
      const isClear = mayPlan && routed.confidence >= SURE && routed.actions.length > 0
      const plan = isClear ? routed : await this.think({ phrase, snapshot, contextWorkspaceId, goOn })
      if (plan.mode === 'agent') return plan
      const checked = withFolderNamed(await this.check(plan, snapshot), {
        phrase,
        known: [...snapshot.workspaces.map(({ root }) => root), workspacesRoot(yeltWorkspacesRoot)],
      })
      goOn()
      if (checked.needsConfirm) {
        this.dropExpired()
        this.pending.set(checked.planId, { plan: checked, expiresAt: this.deps.clock.now() + CONFIRM_TTL_MS })
      } else void this.run(checked)
      return checked
    })
  }

  confirm(planId: string): Promise<AgentAnswer> {
    return this.answer(async (goOn) => {
      this.dropExpired()
      const { plan } = this.pending.get(planId) ?? refuse('план не найден или устарел', 'invalid')
      this.pending.delete(planId)
      // Panes may have gone, and settings may have changed, since the user was asked.
      const checked = await this.check(plan, await this.snapshot())
      goOn()
      void this.run(checked)
      return checked
    })
  }

  /** Drops that plan, or all that wait, and stops what is under way. */
  cancel(planId?: string): { ok: boolean } {
    this.stops++
    this.deps.abortPlanner()
    this.tasks.stop()
    for (const [id, stop] of this.running) if (!planId || id === planId) stop.abort()
    if (planId) return { ok: this.pending.delete(planId) }
    this.pending.clear()
    return { ok: true }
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
    return this.tasks.currentPlanId()
  }

  private async answer(work: (goOn: GoOn) => Promise<AgentPlan>): Promise<AgentAnswer> {
    const { stops } = this
    const stopped = { error: 'остановлено', code: 'internal' } as const
    try {
      const plan = await work((free) => {
        if (this.stops === stops) return
        free?.()
        throw new Refused(stopped)
      })
      return { plan }
    } catch (error) {
      // What a stop has cut short may fail in any way.
      if (this.stops !== stops) return stopped
      return error instanceof Refused ? error.answer : { error: messageOf(error), code: 'internal' }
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

  private snapshot = (): Promise<Snapshot> => this.deps.inPage('list', {})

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

  private async run(plan: AgentPlan): Promise<void> {
    const { planId } = plan
    const stop = new AbortController()
    this.running.set(planId, stop)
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
    const env =
      (await envFor(brain.engine)) ??
      refuse(`${HARNESS_CAPS[brain.engine].label} не запустить: защита требует прокси, а туннель не поднят`, 'unparsed')
    command.goOn()
    if (yeltMode === 'plan') return this.askPlanner(command, brain, env)

    const session = (await openSession()) ?? refuse('не удалось поднять мост приложения для агента', 'internal')
    command.goOn(session.release)
    return this.tasks.start({ phrase: command.phrase, context: contextLine(command), brain, env, session })
  }

  private async askPlanner(
    { phrase, snapshot, goOn }: Command,
    brain: BrainSettings,
    env: EngineQuestion['env'],
  ): Promise<AgentPlan> {
    const { settings, envFor, cwd, runEngine } = this.deps
    const { yeltAllowScreen: allowScreen, yeltMaxPanes: maxPanes, yeltWorkspacesRoot } = settings()
    const question = {
      phrase,
      snapshot,
      cwd,
      allowScreen,
      maxPanes,
      workspacesRoot: workspacesRoot(yeltWorkspacesRoot),
    }
    const answer = await askOrCodex<BrainSettings, Awaited<ReturnType<typeof askBrain>>>(
      brain,
      async (chosen, refused) => {
        if (!refused) return askBrain({ ...question, ...chosen, env }, runEngine)
        const codexEnv = (await envFor(chosen.engine)) ?? refuse(CODEX_BLOCKED, 'unparsed')
        goOn()
        return askBrain({ ...question, ...chosen, env: codexEnv }, runEngine)
      },
      (given) => ('error' in given ? given.error : ''),
    )
    return 'plan' in answer ? answer.plan : refuse(answer.error, answer.code)
  }
}

/** Tells the agent where the command was given. */
function contextLine({ snapshot: { activeWorkspaceId, workspaces }, contextWorkspaceId }: Command): string {
  const context = workspaces.find(({ id, archived }) => id === (contextWorkspaceId || activeWorkspaceId) && !archived)
  if (!context) return ''
  const { id, name, root } = context
  return `Контекст запроса: воркспейс ${JSON.stringify({ id, name, root })}.\n`
}
