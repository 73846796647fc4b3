import type { ListedWorkspace } from '#bridge'
import type { AgentPlan, PlanAction, PlanAgent } from '#shared/assistant'
import { foldSpaces } from '#shared/base'
import { closesPanes, newPlanId } from '../plans/coerce.ts'
import { LAST_PANE } from '../plans/references.ts'
import type { Grammar } from './grammar.ts'
import { type Place, panePosition, resolvePane, resolveWorkspace } from './places.ts'
import { END, folded, REST, START, WORKSPACE, type Words, wordsOf } from './words.ts'

/** The plan runner puts the list of agents in place of this report. */
export const AGENT_STATUSES = 'статусы агентов'

/** No longer task can be typed into a pane, and the time that the patterns take grows with the square of the length. */
const LONGEST_COMMAND = 4200
const TITLE_LENGTH = 24
const TASK_SHOWN = 60

const CLOSE = `${START}(?:закрой|заверши|убей|прибей|останови)${END}`
const CLOSE_ALL = new RegExp(`${CLOSE} (?:все|всех|всем|всю)${END}`)
const CLOSE_ONE = new RegExp(CLOSE)
const RENAME = new RegExp(`${START}(?:переименуй|назови|переназови)${END}`)
const SWITCH = new RegExp(`${START}(?:переключись|перейди|переключи|открой|покажи) (?:(?:на|в|во|к) ?)?${WORKSPACE}`)
const TELL = new RegExp(`${START}(?:скажи|передай) `)

interface Phrase {
  /** With the user's capitals. */
  said: string
  /** The same, in the form in which it is compared. */
  text: string
  workspace: ListedWorkspace | undefined
  words: Words
  grammar: Grammar
}

type Understood = Pick<AgentPlan, 'confidence' | 'summary' | 'actions'>

const understood = (confidence: number, summary: string, ...actions: PlanAction[]): Understood => ({
  confidence,
  summary,
  actions,
})

function agentIn({ text, words, grammar }: Phrase): PlanAgent | undefined {
  const found = text.match(new RegExp(`${START}${words.agent}`, 'g')) ?? []
  const [longest = ''] = found.toSorted((a, b) => b.length - a.length)
  return grammar.agents.get(longest)
}

/** What an agent shall do: all from the first verb of a task on. */
function taskFrom({ said, text, words }: Phrase, from = 0): string | undefined {
  const verb = new RegExp(words.taskVerb, 'g')
  verb.lastIndex = from
  const found = verb.exec(text)
  return found ? said.slice(found.index) : undefined
}

function titleOf(task: string): string | undefined {
  const title = task.split(' ').slice(1, 4).join(' ').slice(0, TITLE_LENGTH)
  return title ? title.charAt(0).toUpperCase() + title.slice(1) : undefined
}

function status({ text, words }: Phrase) {
  if (!new RegExp(words.status).test(text)) return undefined
  return understood(0.9, 'Показать статусы агентов', { kind: 'report', text: AGENT_STATUSES })
}

/** "Закрой все": "unclear" when there is no workspace to close them in. */
function closeAll({ text, workspace }: Phrase) {
  if (!CLOSE_ALL.test(text)) return undefined
  if (!workspace) return 'unclear'
  const { name, panes } = workspace
  if (panes.length === 0) {
    const report = 'в этом воркспейсе нет открытых терминалов'
    return understood(0.8, 'Нечего закрывать', { kind: 'report', text: report })
  }
  const closing = panes.map(({ id }) => ({ kind: 'closePane', pane: id, destructive: true }) as const)
  return understood(0.7, `Закрыть все терминалы (${panes.length}) в «${name}»`, ...closing)
}

function closeOne({ text, workspace, words }: Phrase) {
  if (!CLOSE_ONE.test(text) || !new RegExp(words.pane).test(text)) return undefined
  const pane = workspace && resolvePane(text, workspace, words)
  if (!pane) return 'unclear'
  const closing = { kind: 'closePane', pane: pane.id, destructive: true } as const
  return understood(0.72, `Закрыть терминал «${pane.title || pane.id}»`, closing)
}

function rename({ said, text, workspace, words }: Phrase) {
  const verb = RENAME.exec(text)
  if (!verb || !workspace) return undefined
  const split = text.indexOf(' в ', verb.index)
  if (split < 0) return undefined
  const title = said.slice(split + ' в '.length).trim()
  const pane = resolvePane(text.slice(0, split), workspace, words)
  if (!pane || !title) return undefined
  const renaming = { kind: 'renamePane', pane: pane.id, title: title.slice(0, 80) } as const
  return understood(0.8, `Переименовать терминал в «${title.slice(0, 40)}»`, renaming)
}

function show({ text, workspace }: Phrase) {
  if (!SWITCH.test(text) || !workspace) return undefined
  const { id, name } = workspace
  return understood(0.85, `Переключиться на «${name}»`, { kind: 'setActiveWorkspace', workspaceId: id })
}

function newPane(phrase: Phrase) {
  const { text, workspace, words } = phrase
  const wanted = `(?:${words.pane}|${words.agent})`
  const another = `${START}(?:нов${REST}|еще (?:один|одну|одного)?|дополнительн${REST}) ?${wanted}`
  const made = `${START}(?:(?:созда|сдела)${REST}|открой|запусти|подними|добавь) (?:мне )?(?:нов${REST} )?${wanted}`
  const found = new RegExp(another).exec(text) ?? new RegExp(made).exec(text)
  if (!found || !workspace) return undefined
  const agent = agentIn(phrase) ?? 'claude'
  const task = taskFrom(phrase, found.index + found[0].length)
  const title = task && titleOf(task)
  const creating = { kind: 'createPane', workspaceId: workspace.id, agent, background: true } as const
  const summary = `Новый ${agent}-терминал в «${workspace.name}»`
  if (!task) return understood(0.78, summary, creating)
  const sending = { kind: 'sendPrompt', pane: LAST_PANE, text: task } as const
  return understood(0.92, `${summary}: ${task.slice(0, TASK_SHOWN)}`, { ...creating, ...(title && { title }) }, sending)
}

function send(phrase: Phrase) {
  const { said, text, workspace, words } = phrase
  const tell = TELL.exec(text)
  if (!workspace || !(tell || new RegExp(`${words.numberedPane}\\d`).test(text))) return undefined
  let task = taskFrom(phrase)
  let pane = resolvePane(text, workspace, words)
  if (tell) {
    const told = tell.index + tell[0].length
    const addressee = new RegExp(`^${words.agent} ?`).exec(text.slice(told))?.[0] ?? ''
    task ??= said.slice(told + addressee.length)
    // Whoever names a terminal that is not there means no other.
    if (panePosition(text, words) === undefined) {
      const agent = agentIn(phrase)
      pane ??= workspace.panes.find((known) => !agent || known.agent === agent)
    }
  }
  if (!task || !pane) return undefined
  const summary = `В терминал «${pane.title}»: ${task.slice(0, TASK_SHOWN)}`
  return understood(0.85, summary, { kind: 'sendPrompt', pane: pane.id, text: task })
}

/** The first that applies gives the plan. */
const FORMS: readonly ((phrase: Phrase) => Understood | 'unclear' | undefined)[] = [
  status,
  closeAll,
  closeOne,
  rename,
  show,
  newPane,
  send,
]

function understand(said: string, text: string, place: Place, grammar: Grammar): Understood | undefined {
  if (!text || text.length > LONGEST_COMMAND) return undefined
  const phrase = { said, text, workspace: resolveWorkspace(text, place), words: wordsOf(grammar), grammar }
  for (const form of FORMS) {
    const found = form(phrase)
    if (found) return found === 'unclear' ? undefined : found
  }
  return undefined
}

/** Understands a command without a model. A phrase of another kind gives a plan without actions. */
export function routeCommand(command: string, place: Place, grammar: Grammar): AgentPlan {
  const said = foldSpaces(command)
  const plan = understand(said, folded(command), place, grammar) ?? understood(0, said.slice(0, 120))
  return { planId: newPlanId('p'), source: 'router', ...plan, needsConfirm: closesPanes(plan.actions) }
}
