import type { ListedWorkspace } from '#bridge'
import type { AgentPlan, PlanAction } from '#shared/assistant'
import { foldSpaces } from '#shared/base'
import { isTerminalKind } from '#shared/window/state'
import { closesPanes, newPlanId } from '../plans/coerce.ts'
import { LAST_PANE } from '../plans/references.ts'
import type { Grammar } from './grammar.ts'
import { continuesName, isForShell, isOrder, isSaying, namesOthers, namesUnknown, standsForMore } from './messages.ts'
import { type Place, panesCalled, readPane, readPlace, readWorkspace, resolvePane } from './places.ts'
import { Reader } from './reader.ts'
import { folded, GAP, order, REST, WORKSPACE, type Words, wordsOf } from './words.ts'

/** The plan runner puts the list of agents in place of this report. */
export const AGENT_STATUSES = 'статусы агентов'

/** No longer task can be typed into a pane. */
const LONGEST_COMMAND = 4200
const TITLE_LENGTH = 24
const LONGEST_TITLE = 80
const TASK_SHOWN = 60

const CLOSE = order('закрой|заверши|убей|прибей')
const RENAME = order('переименуй|переназови|назови')
const SWITCH = order('переключись|перейди|переключи')
const SHOW = order('открой|покажи')
const MAKE = order('создай|сделай|добавь')
const START_UP = order('открой|запусти|подними')
const TELL = order('скажи|передай|напиши')

/** A second command in a text for somebody begins like this. */
const NEXT_COMMAND = new RegExp(
  `(?:[,;.]|\\s(?:и|а|потом|затем))\\s+(?=(?:${[CLOSE, RENAME, SWITCH, SHOW, MAKE, START_UP].join('|')})\\s)`,
  'g',
)

interface Command {
  reader: Reader
  /** As the user has written it; `text` is the same in the form in which it is compared. */
  said: string
  text: string
  place: Place
  /** Where the command applies unless it says otherwise. */
  workspace: ListedWorkspace | undefined
  words: Words
  grammar: Grammar
  /** The command stands at the end of another one. */
  isPart: boolean
}

type Understood = Pick<AgentPlan, 'confidence' | 'summary' | 'actions'>

const understood = (confidence: number, summary: string, ...actions: PlanAction[]): Understood => ({
  confidence,
  summary,
  actions,
})

const paneIn = ({ reader, place, words, grammar }: Command, told = false) =>
  readPane(reader, place, { words, grammar, told })

function titleOf(task: string): string | undefined {
  const title = foldSpaces(task).split(' ').slice(1, 4).join(' ').slice(0, TITLE_LENGTH)
  return title ? title.charAt(0).toUpperCase() + title.slice(1) : undefined
}

function status({ reader, words }: Command) {
  if (!reader.take(words.status) || !reader.isAtEnd()) return undefined
  return understood(0.9, 'Показать статусы агентов', { kind: 'report', text: AGENT_STATUSES })
}

function closeAll({ reader, place, words, ...command }: Command) {
  if (!reader.take(CLOSE) || !reader.take('все|всех')) return undefined
  const [, noun] = reader.take(`(${words.panes})`) ?? []
  const workspace = readPlace(reader, place) ?? command.workspace
  if (!reader.isAtEnd() || !workspace) return undefined
  const panes = panesCalled({ noun }, workspace)
  if (panes.length === 0) {
    const report = 'в этом воркспейсе нет открытых терминалов'
    return understood(0.8, 'Нечего закрывать', { kind: 'report', text: report })
  }
  const closing = panes.map(({ id }) => ({ kind: 'closePane', pane: id, destructive: true }) as const)
  return understood(0.7, `Закрыть все терминалы (${panes.length}) в «${workspace.name}»`, ...closing)
}

function closeOne(command: Command) {
  const { reader, place } = command
  if (!reader.take(CLOSE)) return undefined
  const named = paneIn(command)
  const workspace = readPlace(reader, place) ?? command.workspace
  const pane = named && workspace && reader.isAtEnd() && resolvePane(named, workspace)
  if (!pane) return undefined
  const closing = { kind: 'closePane', pane: pane.id, destructive: true } as const
  return understood(0.72, `Закрыть терминал «${pane.title || pane.id}»`, closing)
}

/** A name as it was said; nothing for what may be a description of one: "в соответствии с задачей". */
function givenTitle(said: string): string | undefined {
  const rest = said.trim().replace(/(?:[\s,]+(?:пожалуйста|плиз))?[\s.!]*$/i, '')
  const [, quoted] = /^["'«“„]([^"'»”“]+)["'»”“]$/.exec(rest) ?? []
  if (quoted) return quoted.trim()
  const isName = /^[^,;:.!?"«]+$/.test(rest) && (/^[\p{Lu}\d]/u.test(rest) || !/\s/.test(rest))
  return isName && !/\s(?:в|а|потом|затем|если|когда|пока)\s/i.test(rest) ? rest : undefined
}

function rename(command: Command) {
  const { reader, said, place } = command
  if (!reader.take(RENAME)) return undefined
  const named = paneIn(command)
  const workspace = readPlace(reader, place) ?? command.workspace
  const pane = named && workspace && resolvePane(named, workspace)
  if (!pane || !reader.take('в|во')) return undefined
  const rest = said.slice(reader.position())
  const title = givenTitle(rest)
  if (!title || title.length > LONGEST_TITLE || isForMore(command, rest)) return undefined
  const renaming = { kind: 'renamePane', pane: pane.id, title } as const
  return understood(0.8, `Переименовать терминал в «${title.slice(0, 40)}»`, renaming)
}

function show({ reader, place }: Command) {
  const isSwitch = reader.take(SWITCH) && reader.take('на|в|во|к')
  if (!isSwitch && !(reader.take(SHOW) && reader.look(`${GAP}(?:\\S+\\s+)?${WORKSPACE}`))) return undefined
  const workspace = readWorkspace(reader, place)
  if (!workspace || !reader.isAtEnd()) return undefined
  const { id, name } = workspace
  return understood(0.85, `Переключиться на «${name}»`, { kind: 'setActiveWorkspace', workspaceId: id })
}

/** What a new agent shall do: all from the verb on, or behind a colon. */
function taskAt({ reader, said, words }: Command): string | undefined {
  const [colon] = reader.look('\\s*:\\s*') ?? []
  if (colon) return said.slice(reader.position() + colon.length)
  const [, link] = reader.look(`(${GAP}(?:[.;—–-]${GAP})?(?:(?:и|а|потом|затем)\\s${GAP})*)${words.taskVerb}`) ?? []
  const task = link === undefined ? '' : said.slice(reader.position() + link.length)
  // A verb alone asks for more than it says.
  return /\S\s+\S/.test(task) ? task : undefined
}

function newPane(command: Command) {
  const { reader, place, words, grammar } = command
  const isMade = reader.take(MAKE) !== undefined
  const isStarted = !isMade && reader.take(START_UP) !== undefined
  const isAnother = reader.take('еще') !== undefined
  reader.take('один|одну|одного')
  const isNew = reader.take(`нов${REST}|дополнительн${REST}`) !== undefined
  if (!isMade && !isStarted && !isAnother && !isNew) return undefined
  const [, noun] = reader.take(`(${words.pane})`) ?? []
  const [, program] = reader.take(`(?:с\\s+|со\\s+)?(${words.agent})`) ?? []
  // "Новый агент" may also be a teammate, and "новая вкладка" one of a browser.
  const isClear = noun && !/^(?:окн|вкладк)/.test(noun) && (isStarted || !noun.startsWith('агент'))
  if (!program && !isClear) return undefined
  const workspace = readPlace(reader, place) ?? command.workspace
  const task = reader.isAtEnd() ? '' : taskAt(command)
  if (!workspace || task === undefined) return undefined

  // The menus call a plain shell "Терминал". A task is for an agent.
  const usual = noun?.startsWith('терминал') && (!task || isForShell(task)) ? 'shell' : 'claude'
  const agent = (program && grammar.agents.get(program)) || usual
  const creating = { kind: 'createPane', workspaceId: workspace.id, agent, background: true } as const
  const summary = `Новый ${agent}-терминал в «${workspace.name}»`
  if (!task) return understood(0.78, summary, creating)
  if (namesUnknown(folded(task)) || isForMore(command, task) || (agent === 'shell' && !isForShell(task)))
    return undefined
  const title = titleOf(task)
  const sending = { kind: 'sendPrompt', pane: LAST_PANE, text: task } as const
  const shown = foldSpaces(task).slice(0, TASK_SHOWN)
  return understood(0.92, `${summary}: ${shown}`, { ...creating, ...(title && { title }) }, sending)
}

/** A text for somebody goes to him as it is, with every word behind his name. */
function send(command: Command) {
  const { reader, said, text, place, words } = command
  const [verb] = reader.take(TELL) ?? []
  const isInto = verb !== undefined && reader.take('в|во') !== undefined
  const told = verb && !isInto ? paneIn(command, true) : undefined
  const named = told ?? paneIn(command)
  if (!named) return undefined
  const elsewhere = reader.attempt(() => {
    const found = readPlace(reader, place)
    return found && reader.look('\\s*:') && found
  })
  const workspace = elsewhere ?? command.workspace
  const pane = workspace && resolvePane(named, workspace)
  const [mark = ''] = reader.look('\\s*(?:[:,]|[;.!…—–-]+(?=\\s))?\\s*') ?? []
  const start = reader.position() + mark.length
  const message = text.slice(start).trim()
  if (!pane || !isTerminalKind(pane.agent) || !/[а-яa-z\d]/.test(message)) return undefined

  const isMarked = mark.includes(':')
  const isMessage = verb
    ? isMarked || isInto || (told ? /скажи/.test(verb) || isSaying(message, words) : isOrder(message, words))
    : (isMarked && named.position !== undefined) || (mark.trim() !== '' && isOrder(message, words))
  const isWhole =
    !standsForMore(message) &&
    !continuesName(message, named.position !== undefined || !named.noun) &&
    !isForMore(command, said.slice(start))
  const other = readPlace(new Reader(message), place)
  if (!isMessage || !isWhole || (other && other !== workspace)) return undefined
  if (pane.agent === 'shell' && !isForShell(message)) return undefined
  const task = said.slice(start).trim()
  const summary = `В терминал «${pane.title}»: ${foldSpaces(task).slice(0, TASK_SHOWN)}`
  return understood(0.85, summary, { kind: 'sendPrompt', pane: pane.id, text: task })
}

type Form = (command: Command) => Understood | undefined

const ORDERS: readonly Form[] = [closeAll, closeOne, rename, show, newPane]

/** The first form that accounts for every word gives the plan. */
function understand(given: Omit<Command, 'reader'>, forms: readonly Form[]): Understood | undefined {
  for (const form of forms) {
    const reader = new Reader(given.text)
    const workspace = readPlace(reader, given.place) ?? given.workspace
    const found = form({ ...given, reader, workspace })
    if (found) return found
  }
  return undefined
}

/** The text is not only for the one to whom it goes, but also holds a command to the application. */
function isForMore(command: Command, said: string): boolean {
  const text = folded(said).trim()
  if (command.isPart) return false
  if (namesOthers(text)) return true
  return Array.from(text.matchAll(NEXT_COMMAND)).some(({ index, 0: link }) => {
    const rest = text.slice(index + link.length)
    return understand({ ...command, said: rest, text: rest, isPart: true }, ORDERS) !== undefined
  })
}

/** Understands a command without a model. A phrase of another kind gives a plan without actions. */
export function routeCommand(command: string, place: Place, grammar: Grammar): AgentPlan {
  const said = command.trim()
  const { workspaces, activeWorkspaceId } = place.snapshot
  const workspace = workspaces.find(({ id }) => id === (place.contextWorkspaceId || activeWorkspaceId))
  const given = { said, text: folded(said), place, workspace, words: wordsOf(grammar), grammar, isPart: false }
  const found = said && said.length <= LONGEST_COMMAND ? understand(given, [status, ...ORDERS, send]) : undefined
  const plan = found ?? understood(0, foldSpaces(said).slice(0, 120))
  return { planId: newPlanId('p'), source: 'router', ...plan, needsConfirm: closesPanes(plan.actions) }
}
