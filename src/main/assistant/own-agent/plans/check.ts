import { asEffort, asModel } from '#main/programs/chats'
import type { AgentPlan, PaneSpec, PlanAction } from '#shared/assistant'
import { objectOnly, oneOf, text, textOrEmpty } from '#shared/base'
import type { Snapshot } from '../snapshot.ts'
import { oneLine, sanitizePrompt } from './clean.ts'
import { asConfidence, closesPanes } from './coerce.ts'
import { createdPane, NEW_WORKSPACE } from './references.ts'

const MAX_ACTIONS = 64
const MAX_PROMPT = 4000
const MAX_TITLE = 80
const REPORT_LENGTH = 500
const SUMMARY_LENGTH = 200

export interface CheckOptions {
  /** The plan may change what the user sees. */
  allowScreen: boolean
  /** The plan may close panes. */
  allowClosing: boolean
  /** How many panes it may create. */
  maxPanes: number
  folderExists(path: string): boolean
}

/** `at` is the position of the failing action, from 1; 0 for a fault of the whole plan. */
export type CheckedPlan = { ok: true; plan: AgentPlan } | { ok: false; error: string; at: number }

type Given = Record<string, unknown>

const fail = (error: string): never => {
  throw new Error(error)
}

const asAgent = oneOf(['claude', 'codex', 'shell', 'files'], undefined)
/** Of any system: a path of another one does not exist here, which says more. */
const ABSOLUTE = /^(?:[A-Za-z]:[\\/]|\\\\|\/)/

function checkPane(given: unknown): PaneSpec {
  const spec = objectOnly(given) ?? fail('панель не является объектом')
  const [model, effort] = [text(spec.model), text(spec.effort)]
  const agent = asAgent(spec.agent) ?? fail(`неизвестный агент: ${text(spec.agent) || '—'}`)
  if (model && !asModel(model)) fail(`недопустимое имя модели: ${model.slice(0, 40)}`)
  const known = asEffort(effort)
  if (effort && !known) fail(`неизвестный уровень усилий: ${effort.slice(0, 20)}`)
  const title = oneLine(textOrEmpty(spec.title), MAX_TITLE)
  return { agent, ...(model && { model }), ...(known && { effort: known }), ...(title && { title }) }
}

/** Checks the actions of one plan in their order. */
class PlanCheck {
  private created = 0
  private madeWorkspace = false
  private readonly panes: Set<string>
  private readonly workspaces: Set<string>

  constructor(
    { workspaces }: Snapshot,
    private readonly options: CheckOptions,
  ) {
    this.workspaces = new Set(workspaces.map(({ id }) => id))
    this.panes = new Set(workspaces.flatMap((workspace) => workspace.panes.map(({ id }) => id)))
  }

  action(given: Given): PlanAction {
    const { allowScreen } = this.options
    switch (given.kind) {
      case 'createWorkspace':
        return this.newWorkspace(given)
      case 'createPane': {
        const workspaceId = text(given.workspaceId)
        const known = workspaceId === NEW_WORKSPACE ? this.madeWorkspace : this.workspaces.has(workspaceId)
        if (!known) fail(`воркспейс не найден: ${workspaceId}`)
        const pane = checkPane(given)
        this.create(1)
        return { kind: 'createPane', workspaceId, ...pane, background: given.background !== false || !allowScreen }
      }
      case 'sendPrompt': {
        const pane = this.pane(given)
        const prompt = sanitizePrompt(text(given.text)) || fail('пустой промпт')
        if (prompt.length > MAX_PROMPT) fail(`промпт длиннее ${MAX_PROMPT} символов (${prompt.length})`)
        return { kind: 'sendPrompt', pane, text: prompt }
      }
      case 'setActiveWorkspace': {
        if (!allowScreen) fail('YeltoAgent запрещено менять экран')
        const workspaceId = text(given.workspaceId)
        if (!this.workspaces.has(workspaceId)) fail(`воркспейс не найден: ${workspaceId}`)
        return { kind: 'setActiveWorkspace', workspaceId }
      }
      case 'showPane':
        if (!allowScreen) fail('YeltoAgent запрещено менять экран')
        return { kind: 'showPane', pane: this.pane(given) }
      case 'renamePane': {
        const pane = this.pane(given)
        return { kind: 'renamePane', pane, title: oneLine(text(given.title), MAX_TITLE) || fail('пустой заголовок') }
      }
      case 'closePane': {
        const pane = this.pane(given)
        if (!this.options.allowClosing) fail('закрывать панели YeltoAgent запрещено (настройки → YeltoAgent)')
        if (given.destructive !== true) fail('закрытие панели обязано быть помечено destructive')
        return { kind: 'closePane', pane, destructive: true }
      }
      case 'report':
        return { kind: 'report', text: oneLine(text(given.text), REPORT_LENGTH) || fail('пустой доклад') }
      default:
        return fail(`неизвестное действие: ${text(given.kind)}`)
    }
  }

  private newWorkspace(given: Given): PlanAction {
    if (!this.options.allowScreen) fail('YeltoAgent запрещено менять экран — новый воркспейс не создать')
    const name = oneLine(text(given.name), MAX_TITLE) || fail('у воркспейса нет имени')
    const specs = Array.isArray(given.panes) && given.panes.length > 0 ? given.panes : fail('воркспейс без панелей')
    this.create(specs.length)
    const panes = specs.map(checkPane)
    const root = text(given.root)
    if (root && !ABSOLUTE.test(root)) fail(`путь воркспейса не абсолютный: ${root.slice(0, 60)}`)
    if (root && !this.options.folderExists(root)) fail(`папки не существует: ${root.slice(0, 80)}`)
    this.madeWorkspace = true
    return { kind: 'createWorkspace', name, ...(root && { root }), panes }
  }

  private create(count: number) {
    const ceiling = Math.max(1, this.options.maxPanes)
    this.created += count
    if (this.created > ceiling) fail(`слишком много панелей за раз (больше ${ceiling})`)
  }

  private pane(given: Given): string {
    const pane = text(given.pane)
    const number = createdPane(pane, this.created)
    const known = number === undefined ? this.panes.has(pane) : number >= 1 && number <= this.created
    return known ? pane : fail(`панель не найдена: ${pane}`)
  }
}

/** Every plan passes this right before it runs: plans of models are outside input, and panes go away meanwhile. */
export function validatePlan(plan: AgentPlan, snapshot: Snapshot, options: CheckOptions): CheckedPlan {
  const given: readonly unknown[] = plan.actions
  if (given.length === 0) return { ok: false, error: 'план пустой', at: 0 }
  if (given.length > MAX_ACTIONS) {
    return { ok: false, error: `слишком много действий (${given.length} > ${MAX_ACTIONS})`, at: 0 }
  }
  const check = new PlanCheck(snapshot, options)
  const actions: PlanAction[] = []
  try {
    for (const action of given) {
      actions.push(check.action(objectOnly(action) ?? fail('действие не является объектом')))
    }
  } catch (error) {
    return { ok: false, error: (error as Error).message, at: actions.length + 1 }
  }
  return {
    ok: true,
    plan: {
      ...plan,
      summary: oneLine(plan.summary, SUMMARY_LENGTH),
      confidence: asConfidence(plan.confidence),
      actions,
      needsConfirm: plan.needsConfirm || closesPanes(actions),
    },
  }
}
