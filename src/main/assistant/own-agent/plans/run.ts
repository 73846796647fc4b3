import type { InPage } from '#bridge'
import type { Clock } from '#main/base/timing'
import type { PaneHands } from '#main/programs/pane-hands'
import type { AgentRegistry } from '#main/programs/sub-agents'
import type { AgentOutcome, AgentPlan, AgentRunEvent, PaneSpec, PlanAction } from '#shared/assistant'
import { promptPreview } from '#shared/assistant'
import { userMessage } from '#shared/platform'
import { AGENT_STATUSES } from '../commands/route.ts'
import { createdPane, NEW_WORKSPACE } from './references.ts'

const ASKS = 'терминал ждёт вашего ответа (вопрос или разрешение) — задачу не отправил: Enter ответил бы на диалог'

const TYPES = 'вы печатаете — экран не переключаю'

export interface PlanRunnerDeps {
  inPage: InPage
  /** Makes the folder of a new workspace. */
  createFolder(workspaceName: string): Promise<string>
  subAgents: Pick<AgentRegistry, 'register'>
  /** Who works, and who waits for the user. */
  describeAgents(): Promise<string>
  /** What is typed into the pane would answer a question. */
  asksHuman(paneId: string): boolean
  /** What would get a command in place of the terminal's shell. */
  programIn(paneId: string): Promise<string>
  submit: PaneHands['submit']
  emit(event: AgentRunEvent): void
  clock: Clock
}

type Result = Omit<AgentOutcome, 'planId' | 'finishedAt'>
type Step = Pick<AgentRunEvent, 'text' | 'workspaceId' | 'paneId' | 'prompt' | 'say'>
type Of<Kind extends PlanAction['kind']> = Extract<PlanAction, { kind: Kind }>

/** Carries out one checked plan. */
class PlanRun {
  private readonly panes: string[] = []
  private readonly report: string[] = []
  private workspaceId?: string
  private step = 0

  constructor(
    private readonly plan: AgentPlan,
    private readonly deps: PlanRunnerDeps,
    private readonly signal: AbortSignal,
  ) {}

  async run(): Promise<Result> {
    const { actions, summary } = this.plan
    this.emit('start', { text: summary })
    try {
      for (const action of actions) {
        this.signal.throwIfAborted()
        this.step++
        await this.act(action)
      }
    } catch (thrown) {
      const error = userMessage(thrown)
      this.emit('error', { text: `шаг ${this.step}/${actions.length}: ${error}` })
      return { ...this.made(), ok: false, error }
    }
    this.emit('done', { text: this.isAnswer() ? this.report.join('\n') : summary })
    return { ...this.made(), ok: true }
  }

  /** The user has only asked something, so what is reported is the result. */
  private isAnswer() {
    return this.plan.actions.every(({ kind }) => kind === 'report')
  }

  private made() {
    const { panes, workspaceId, report } = this
    return { panes, ...(workspaceId && { workspaceId }), report }
  }

  /** Who has stopped the plan hears no more of it. */
  private emit(phase: AgentRunEvent['phase'], step: Step) {
    if (this.signal.aborted) return
    const { planId, actions } = this.plan
    this.deps.emit({ planId, phase, step: this.step, total: actions.length, ...step })
  }

  private act(action: PlanAction): Promise<void> {
    switch (action.kind) {
      case 'createWorkspace':
        return this.createWorkspace(action)
      case 'createPane':
        return this.createPane(action)
      case 'sendPrompt':
        return this.sendPrompt(action)
      case 'setActiveWorkspace':
        return this.show(action)
      case 'showPane':
        return this.showPane(action)
      case 'renamePane':
        return this.renamePane(action)
      case 'closePane':
        return this.closePane(action)
      case 'report':
        return this.tell(action)
    }
  }

  private async createWorkspace({ name, root, panes: wanted }: Of<'createWorkspace'>) {
    const folder = root ?? (await this.deps.createFolder(name))
    // The user may have stopped the plan while the folder was made.
    this.signal.throwIfAborted()
    const answer = await this.deps.inPage('createWorkspace', { name, root: folder, panes: wanted })
    const { workspaceId, paneIds } = answer
    if (!workspaceId) throw new Error('воркспейс не создан')
    if (paneIds.length !== wanted.length) throw new Error('воркспейс создан без панелей — обновите приложение')
    this.workspaceId = workspaceId
    for (const [i, spec] of wanted.entries()) this.created(paneIds[i] ?? '', workspaceId, spec, false)
    const text = `воркспейс «${name}» открыт, панелей: ${paneIds.length}`
    this.emit('step', { text, workspaceId, paneId: paneIds[0] })
  }

  private async createPane(action: Of<'createPane'>) {
    const { agent, title, model, effort, background } = action
    const workspaceId = action.workspaceId === NEW_WORKSPACE ? (this.workspaceId ?? '') : action.workspaceId
    const command = background ? 'createPaneBackground' : 'createPane'
    const { paneId } = await this.deps.inPage(command, { workspaceId, agent, title, model, effort })
    this.created(paneId, workspaceId, action, background)
    this.emit('step', { text: `терминал создан (${agent}${model ? ` · ${model}` : ''})`, paneId, workspaceId })
  }

  private created(paneId: string, workspaceId: string, { title, agent }: PaneSpec, background: boolean) {
    this.panes.push(paneId)
    this.deps.subAgents.register({ paneId, workspaceId, title: title ?? agent, background, origin: 'yelt' })
  }

  private async sendPrompt({ pane, text }: Of<'sendPrompt'>) {
    const paneId = this.paneOf(pane)
    if (!paneId) throw new Error('некуда отправлять промпт')
    const { asksHuman, programIn, submit } = this.deps
    const isNew = paneId !== pane
    if (!isNew && asksHuman(paneId)) throw new Error(ASKS)
    const program = isNew ? '' : await programIn(paneId)
    const doing = program
      ? `в терминале работает ${program}: текст получит эта программа`
      : 'жду готовности агента и отправляю задачу'
    this.emit('step', { text: doing, paneId, prompt: promptPreview(text) })
    const sent = await submit(paneId, text, {
      signal: this.signal,
      // A program in a new folder asks first, and takes the task once the user has answered, however late that is.
      wait: isNew ? Number.POSITIVE_INFINITY : 0,
      onWait: () => this.emit('step', { text: 'терминал спрашивает вас — ответьте ему, и я отправлю задачу', paneId }),
    })
    this.signal.throwIfAborted()
    if (!sent.ok) throw new Error(asksHuman(paneId) ? ASKS : sent.reason)
  }

  private async show({ workspaceId }: Of<'setActiveWorkspace'>) {
    const { shown } = await this.deps.inPage('setActiveWorkspace', { workspaceId })
    if (!shown) throw new Error(TYPES)
    this.emit('step', { text: 'воркспейс переключён', workspaceId })
  }

  private async showPane({ pane }: Of<'showPane'>) {
    const paneId = this.paneOf(pane)
    const { shown, workspaceId } = await this.deps.inPage('focusPane', { paneId })
    if (!shown) throw new Error(TYPES)
    this.emit('step', { text: 'терминал на экране', paneId, workspaceId })
  }

  private async renamePane({ pane, title }: Of<'renamePane'>) {
    const paneId = this.paneOf(pane)
    // The user has asked for this name, so no program replaces it by a title of its own.
    await this.deps.inPage('renamePane', { paneId, title, byUser: true })
    this.emit('step', { text: `переименовано: ${title}`, paneId })
  }

  private async closePane({ pane }: Of<'closePane'>) {
    const paneId = this.paneOf(pane)
    const { left } = await this.deps.inPage('closePane', { paneId })
    this.emit('step', { text: `терминал закрыт${left ? `. ${left}` : ''}`, paneId })
  }

  private async tell({ text }: Of<'report'>) {
    const told = text === AGENT_STATUSES ? await this.deps.describeAgents() : text
    this.report.push(told)
    if (!this.isAnswer()) this.emit('step', { text: told, say: true })
  }

  private paneOf(reference: string): string {
    const number = createdPane(reference, this.panes.length)
    return number === undefined ? reference : (this.panes[number - 1] ?? '')
  }
}

/** Carries out a checked plan, one action after the other, until one fails or the plan is stopped. Never rejects. */
export const runPlan = (plan: AgentPlan, deps: PlanRunnerDeps, signal: AbortSignal): Promise<Result> =>
  new PlanRun(plan, deps, signal).run()
