import { randomUUID } from 'node:crypto'
import type { Clock } from '#main/base/timing'
import type { AgentSession } from '#main/programs/chats'
import { askOrCodex, CODEX_FALLBACK_NOTICE, untilAnswered } from '#main/programs/one-shot'
import type { AgentOutcome, AgentPlan, AgentRunEvent } from '#shared/assistant'
import { cut } from '#shared/base'
import { userMessage } from '#shared/platform'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { AgentRunRequest, AgentRunResult, AgentRunStep, AgentRuns } from './agent-run.ts'
import type { BrainSettings } from './brain.ts'

const SUMMARY_LENGTH = 120

const REPLACED = 'Задача остановлена: агент получил новую.'

export const CODEX_BLOCKED = 'Claude недоступен, а подключение Codex заблокировано сетевой защитой'

export const noRoute = (engine: BrainSettings['engine']): string =>
  `${HARNESS_CAPS[engine].label} не запустить: защита требует прокси, а туннель не поднят`

/** These pass by themselves, or when the user chooses another account or program. */
const PASSING: readonly AgentRunResult['failure'][] = ['limit', 'network', 'intercepted', 'overload', 'rate', 'region']

/** Any new command ends the wait, also a mere "ok". */
const GOES_ON_ALONE = 'Продолжу сам, если не дадите новую команду.'

const GOES_ON =
  'Эту задачу ты уже начал, но твоя программа остановилась раньше времени. Сделанного не повторяй: посмотри, что с ним ' +
  'стало, и веди задачу дальше до конца. Вот что было:'

type Env = Record<string, string>

export interface AgentTasksDeps {
  runs: AgentRuns
  /** What the network guard gives for the program; null when it may not go out. */
  envFor(engine: string): Promise<Env | null>
  /** The program that the user has chosen by now. */
  brain(): BrainSettings
  /** See `untilAnswered`. */
  choices(): string
  /** The working folder of the runs. */
  cwd: string
  maxTurns(): number
  emit(event: AgentRunEvent): void
  /** A task has ended by itself. */
  ended(outcome: AgentOutcome): void
  clock: Clock
}

export interface AgentTask {
  phrase: string
  /** Where the phrase was said, in words for the agent. */
  context: string
  brain: BrainSettings
  env: Env
  session: AgentSession
  /** Who has given it. */
  by: unknown
}

interface TaskEnd {
  ok: boolean
  text: string
  step: number
  report: string[]
}

const inWords = ({ text, paneId, prompt }: AgentRunStep): string =>
  `- ${text}${paneId ? ` ${paneId}` : ''}${prompt ? `: ${prompt}` : ''}`

/** Tasks on which an agent program works with the application's tools. The newest one ends the one before. */
export class AgentTasks {
  private current?: { plan: AgentPlan; session: AgentSession; by: unknown; stopped: AbortController }

  constructor(private readonly deps: AgentTasksDeps) {}

  underWay(): { planId: string; by: unknown } | undefined {
    return this.current && { planId: this.current.plan.planId, by: this.current.by }
  }

  /** Without a word: the one who stops it knows. */
  stop(): void {
    // The program may live a moment longer, and must not use the tools any more.
    this.current?.session.release()
    this.current?.stopped.abort()
    this.current = undefined
    this.deps.runs.abort()
  }

  /** Answers at once; events tell how the task goes on. */
  start(task: AgentTask): AgentPlan {
    const { phrase } = task
    const plan: AgentPlan = {
      planId: randomUUID(),
      source: 'brain',
      confidence: 1,
      summary: cut(phrase, SUMMARY_LENGTH),
      actions: [],
      needsConfirm: false,
      mode: 'agent',
    }
    this.breakOff(REPLACED)
    const stopped = new AbortController()
    this.current = { plan, session: task.session, by: task.by, stopped }
    void this.work(plan, task, stopped.signal)
    return plan
  }

  /** Whoever gave the task that is under way waits for its end, and hears why. */
  breakOff(why: string): void {
    const { current } = this
    this.stop()
    if (current) this.end(current.plan, { ok: false, text: why, step: 0, report: [] })
  }

  private end({ planId }: AgentPlan, { ok, text, step, report }: TaskEnd): void {
    this.deps.emit({ planId, phase: ok ? 'done' : 'error', step, total: 0, text })
    this.deps.ended({ planId, ok, panes: [], report, ...(!ok && { error: text }), finishedAt: this.deps.clock.now() })
  }

  private async work(plan: AgentPlan, task: AgentTask, signal: AbortSignal): Promise<void> {
    const { clock } = this.deps
    const { planId } = plan
    const startedAt = clock.now()
    const said: string[] = []
    let step = 0
    const isWanted = () => this.current?.plan === plan
    const tell = (phase: AgentRunEvent['phase'], event: Pick<AgentRunEvent, 'text'> & Partial<AgentRunEvent>) => {
      if (!isWanted()) return
      if (phase === 'step') step++
      this.deps.emit({ ...event, planId, phase, step, total: 0 })
    }
    const end = (ok: boolean, text: string, report: string[]) => {
      if (isWanted()) this.end(plan, { ok, text, step, report })
    }

    tell('start', { text: 'Взялся за задачу…' })
    try {
      const { ok, summary, error } = await this.runToItsEnd(
        task,
        ({ kind, ...shown }) => {
          if (kind === 'text') said.push(shown.text)
          tell('step', kind === 'text' ? { text: shown.text, say: true } : shown)
        },
        signal,
      )
      end(ok, ok ? summary || 'Готово' : error || 'агент не справился', summary ? [summary] : said.slice(-3))
    } catch (error) {
      end(false, userMessage(error), [])
    } finally {
      if (isWanted()) {
        this.current = undefined
        task.session.release()
      }
      console.log(`[YeltoAgent] агент отработал за ${Math.round((clock.now() - startedAt) / 1000)} с`)
    }
  }

  /** What has begun to work goes on by itself after a usage limit or an outage: the user may have left it for the night. */
  private async runToItsEnd(
    task: AgentTask,
    onEvent: AgentRunRequest['onEvent'],
    signal: AbortSignal,
  ): Promise<AgentRunResult> {
    const { choices, clock } = this.deps
    const done = new Set<string>()
    const note: typeof onEvent = (step) => {
      done.add(inWords(step))
      onEvent(step)
    }
    let result: AgentRunResult = { ok: false, summary: '', toolCalls: 0 }
    let told = ''
    await untilAnswered({
      ask: async (isAgain) => {
        result = await (isAgain
          ? this.runAgain(task, [...done], note, signal)
          : this.runWithFallback(task, note, signal))
        const { ok, toolCalls, error = '', failure, resetsAt } = result
        if (ok || signal.aborted || !PASSING.includes(failure) || (toolCalls === 0 && !isAgain)) return undefined
        // It may have worked for hours since the last time.
        if (toolCalls > 0 || error !== told)
          onEvent({ kind: 'text', text: `${error.replace(/\.$/, '')}. ${GOES_ON_ALONE}` })
        told = error
        return { ok, error, failure, resetsAt }
      },
      tell: () => {}, // done above
      choices,
      clock,
      signal,
    })
    return result
  }

  private async runAgain(
    task: AgentTask,
    done: readonly string[],
    onEvent: AgentRunRequest['onEvent'],
    signal: AbortSignal,
  ): Promise<AgentRunResult> {
    const brain = this.deps.brain()
    const env = await this.deps.envFor(brain.engine)
    // Stopped meanwhile, it would end the run of the next task.
    if (!env || signal.aborted)
      return { ok: false, summary: '', toolCalls: 0, error: noRoute(brain.engine), failure: 'region' }
    const context = `${task.context}${GOES_ON}\n${done.join('\n')}\n\nЗадача:\n`
    return this.runWithFallback({ ...task, context, brain, env }, onEvent, signal)
  }

  private runWithFallback(
    { phrase, context, brain, env, session }: AgentTask,
    onEvent: AgentRunRequest['onEvent'],
    signal: AbortSignal,
  ): Promise<AgentRunResult> {
    const { runs, envFor, cwd, maxTurns } = this.deps
    const request = { task: context + phrase, cwd, mcpUrl: session.url, maxTurns: maxTurns(), onEvent }
    return askOrCodex<BrainSettings, AgentRunResult>(
      brain,
      async (chosen, refused) => {
        if (!refused) return runs.run({ ...request, ...chosen, env })
        onEvent({ kind: 'text', text: CODEX_FALLBACK_NOTICE })
        const codexEnv = await envFor(chosen.engine)
        if (signal.aborted) return refused
        if (!codexEnv) return { ...refused, ok: false, error: CODEX_BLOCKED }
        const result = await runs.run({ ...request, ...chosen, env: codexEnv })
        if (result.ok) return result
        const reason = result.error || 'нет ответа'
        return { ...result, error: `Claude недоступен. Не удалось продолжить через Codex: ${reason}` }
      },
      // What has begun to work is not begun again.
      ({ toolCalls, error, summary }) => (toolCalls === 0 && !signal.aborted ? error || summary : ''),
    )
  }
}
