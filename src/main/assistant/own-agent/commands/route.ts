import type { ListedWorkspace } from '#bridge'
import type { AgentPlan, PlanAction } from '#shared/assistant'
import { foldSpaces } from '#shared/base'
import { isTerminalKind } from '#shared/window/state'
import { closesPanes, newPlanId } from '../plans/coerce.ts'
import { LAST_PANE } from '../plans/references.ts'
import { activeIn, type Snapshot } from '../snapshot.ts'
import type { Grammar } from './grammar.ts'
import { isForNewcomer, isForReader, isForShell, isPlain, isQuoted, type Known } from './messages.ts'
import { isUnclear, nameOf, panesCalled, readPane, readPlace, readWorkspace, resolvePane } from './places.ts'
import { Reader } from './reader.ts'
import { END, folded, GAP, ORDINAL, order, REST, WORKSPACE, type Words, wordsOf } from './words.ts'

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
const MAKE = order('создай|сделай|добавь')
const START_UP = order('открой|запусти|подними')
const TELL = order('скажи|передай|напиши')
const ASK = order('попроси')
const EXECUTE = `${order('запусти|выполни|набери|введи|напиши')}(?:\\s+команду)?`

interface Command {
  reader: Reader
  /** As the user has written it; `text` is the same in the form in which it is compared. */
  said: string
  text: string
  snapshot: Snapshot
  /** Where the command applies unless it says otherwise. */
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

const paneIn = ({ reader, snapshot, words, grammar }: Command, told = false) =>
  readPane(reader, snapshot, { words, grammar, told })

function titleOf(task: string): string | undefined {
  const title = foldSpaces(task).split(' ').slice(1, 4).join(' ').slice(0, TITLE_LENGTH)
  return title ? title.charAt(0).toUpperCase() + title.slice(1) : undefined
}

function status({ reader, words }: Command) {
  if (!reader.take(words.status) || !reader.isAtEnd()) return undefined
  return understood(0.9, 'Показать статусы агентов', { kind: 'report', text: AGENT_STATUSES })
}

function closeAll({ reader, snapshot, words, ...command }: Command) {
  if (!reader.take(CLOSE) || !reader.take('все|всех')) return undefined
  const [, noun] = reader.take(`(${words.panes})`) ?? []
  const workspace = readPlace(reader, snapshot) ?? command.workspace
  if (!reader.isAtEnd() || !workspace) return undefined
  if (isUnclear({ noun }, workspace)) return undefined
  const panes = panesCalled({ noun }, workspace)
  if (panes.length === 0) {
    const report = 'в этом воркспейсе нет открытых терминалов'
    return understood(0.8, 'Нечего закрывать', { kind: 'report', text: report })
  }
  const closing = panes.map(({ id }) => ({ kind: 'closePane', pane: id, destructive: true }) as const)
  const what = panes.every(({ agent }) => isTerminalKind(agent)) ? 'терминалы' : 'панели'
  return understood(0.7, `Закрыть все ${what} (${panes.length}) в «${workspace.name}»`, ...closing)
}

function closeOne(command: Command) {
  const { reader, snapshot } = command
  if (!reader.take(CLOSE)) return undefined
  const named = paneIn(command)
  const workspace = readPlace(reader, snapshot) ?? command.workspace
  const pane = named && workspace && reader.isAtEnd() && resolvePane(named, workspace)
  if (!pane) return undefined
  const closing = { kind: 'closePane', pane: pane.id, destructive: true } as const
  return understood(0.72, `Закрыть терминал «${pane.title || pane.id}»`, closing)
}

/** Ways to be called, and no names: "в прежнее", "обратно", "снова". */
const NO_NAME = /^по-|(?:[оеую]|[ыио]й|[ое]м|ии|ого|то|нибудь)$|^(?:снова|опять|иначе|так|вслух|да|нет)$/

/** A name as it was said; nothing for what may be a description of one, or more than a name. */
function givenTitle(said: string): string | undefined {
  const rest = said.replace(/(?:(?:^|[\s,]+)(?:пожалуйста|плиз|спасибо))?[\s.!]*$/i, '').trim()
  const [, quoted] = /^["'«“„]([^"'»”“]+)["'»”“]$/.exec(rest) ?? []
  if (quoted) return quoted.trim()
  // "Сборка", "Сборка API 2", "Сборка и Тесты", but not "Корзину и почини".
  const isName = /^[\p{L}\d_.-]+(?: [\p{Lu}\d][\p{L}\d_.-]*)*(?: и [\p{Lu}\d][\p{L}\d_-]*)?$/u.test(rest)
  return isName && !rest.split(' ').some((word) => NO_NAME.test(folded(word))) ? rest : undefined
}

function rename(command: Command) {
  const { reader, said, snapshot } = command
  const [verb] = reader.take(RENAME) ?? []
  if (!verb) return undefined
  const named = paneIn(command)
  const workspace = readPlace(reader, snapshot) ?? command.workspace
  const pane = named && workspace && resolvePane(named, workspace)
  if (!pane || !(reader.take('в|во') || verb.includes('назови'))) return undefined
  const title = givenTitle(said.slice(reader.position()))
  if (!title || title.length > LONGEST_TITLE) return undefined
  const renaming = { kind: 'renamePane', pane: pane.id, title } as const
  return understood(0.8, `Переименовать терминал в «${title.slice(0, 40)}»`, renaming)
}

/** "Открой" may ask for something new as well. */
function readShowing({ reader }: Command): 'show' | 'open' | undefined {
  const isSwitch = reader.attempt(() => reader.take(SWITCH) && reader.take('на|в|во|к'))
  if (isSwitch || reader.take(order('покажи'))) return 'show'
  return reader.take(order('открой')) && 'open'
}

function showWorkspace(command: Command) {
  const { reader, snapshot } = command
  const showing = readShowing(command)
  const isCalledSo = reader.look(`${GAP}(?:\\S+\\s+)?${WORKSPACE}`) !== undefined
  // A file or a page may be opened that is called like a project.
  if (!showing || (showing === 'open' && !isCalledSo)) return undefined
  const workspace = readWorkspace(reader, snapshot)
  if (!workspace || !reader.isAtEnd()) return undefined
  const { id, name } = workspace
  const panes = snapshot.workspaces.flatMap((listed) => listed.panes)
  if (!isCalledSo && panes.some(({ title }) => nameOf(title) === nameOf(name))) return undefined
  return understood(0.85, `Переключиться на «${name}»`, { kind: 'setActiveWorkspace', workspaceId: id })
}

function showPane(command: Command) {
  const { reader, snapshot } = command
  const showing = readShowing(command)
  if (!showing) return undefined
  const isOrdinal = reader.look(`${GAP}${ORDINAL}\\s`) !== undefined
  const named = paneIn(command)
  const workspace = readPlace(reader, snapshot) ?? command.workspace
  const pane = named && workspace && reader.isAtEnd() && resolvePane(named, workspace)
  if (!pane) return undefined
  // "Открой клода" and "открой второй терминал" ask for a new one, and a title alone may be any thing.
  const isClear = showing === 'open' ? named.position !== undefined && !isOrdinal : named.noun || named.agent
  if (!isClear) return undefined
  return understood(0.85, `Показать терминал «${pane.title || pane.id}»`, { kind: 'showPane', pane: pane.id })
}

/** What a new agent shall do: all from the verb on, or behind a colon. */
function taskAt({ reader, said, text, words }: Command, known: Known): string | undefined {
  const isMarked = reader.look('\\s*:') !== undefined
  const link = `(${GAP}(?:[.;—–-]${GAP})?(?:(?:и|а|потом|затем)\\s${GAP})*)${words.taskVerb}`
  const [found, mark = found] = reader.look(isMarked ? '\\s*:\\s*' : link) ?? []
  if (mark === undefined) return undefined
  const start = reader.position() + mark.length
  const task = text.slice(start).trim()
  // A verb alone asks for more than it says.
  const isTask = /\S\s+\S/.test(task) && isForNewcomer(task, known) && (isMarked || isPlain(task, known))
  return isTask ? said.slice(start) : undefined
}

/** A command for a new shell: "и запусти npm test", ": npm test". */
function shellCommandAt({ reader, said }: Command): string | undefined {
  const [mark] =
    reader.look(`\\s*:\\s*|(?:${GAP}(?:и|а|потом|затем)\\s)?${GAP}(?:там\\s+)?${EXECUTE}${END}\\s*:?\\s*`) ?? []
  if (mark === undefined) return undefined
  const start = reader.position() + mark.length
  const line = said.slice(start).trim()
  return isForShell(line, mark.includes(':')) ? line : undefined
}

function newPane(command: Command) {
  const { reader, snapshot, words, grammar } = command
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
  const workspace = readPlace(reader, snapshot) ?? command.workspace
  if (!workspace) return undefined

  // The menus call a plain shell "Терминал".
  const agent = (program && grammar.agents.get(program)) || (noun?.startsWith('терминал') ? 'shell' : 'claude')
  const creating = { kind: 'createPane', workspaceId: workspace.id, agent, background: true } as const
  const summary = `Новый ${agent}-терминал в «${workspace.name}»`
  if (reader.isAtEnd()) return understood(0.78, summary, creating)

  const known = { words, workspaces: snapshot.workspaces, workspace }
  const task = agent === 'shell' ? shellCommandAt(command) : taskAt(command, known)
  if (!task) return undefined
  const title = agent === 'shell' ? foldSpaces(task).slice(0, TITLE_LENGTH) : titleOf(task)
  const sending = { kind: 'sendPrompt', pane: LAST_PANE, text: task } as const
  const shown = foldSpaces(task).slice(0, TASK_SHOWN)
  return understood(0.92, `${summary}: ${shown}`, { ...creating, ...(title && { title }) }, sending)
}

/** A text for somebody goes to him as it is, with every word behind his name. */
function send(command: Command) {
  const { reader, said, text, snapshot, words } = command
  const [verb] = reader.take(TELL) ?? []
  const isAsked = !verb && reader.take(ASK) !== undefined
  const isInto = verb !== undefined && reader.take('в|во') !== undefined
  const named = paneIn(command, verb !== undefined && !isInto)
  if (!named) return undefined
  const spoken = said.slice(0, reader.position())
  const elsewhere = reader.attempt(() => {
    const found = readPlace(reader, snapshot)
    return found && reader.look('\\s*:') && found
  })
  const workspace = elsewhere ?? command.workspace
  const pane = workspace && resolvePane(named, workspace)
  // A dash in a new line begins a list, and a dot behind a blank a command.
  const [mark = ''] = reader.look('(?:\\s*[:,]|[;.!…]+(?=\\s)|[ \\t]*[—–-]+(?=\\s))?\\s*') ?? []
  const start = reader.position() + mark.length
  const message = text.slice(start).trim()
  if (!pane || !isTerminalKind(pane.agent) || !/[а-яa-z\d]/.test(message)) return undefined

  // A text in a line of its own stands apart as well.
  const isMarked = /[:\n]/.test(mark)
  const isTold = verb !== undefined || isAsked
  // "Напиши тесты, проверь корзину" may be said beside a pane that is called "Тесты".
  const isPointed = isTold || named.noun !== undefined
  const isSpelled = /^\p{Lu}/u.test(pane.title) && spoken.endsWith(pane.title)
  const isTitle = /["'»”“]$/.test(spoken) || (isPointed && (isSpelled || isMarked))
  if (named.title !== undefined && !isTitle) return undefined

  const task = said.slice(start).trim()
  const summary = `В терминал «${pane.title}»: ${foldSpaces(task).slice(0, TASK_SHOWN)}`
  const sending = understood(0.85, summary, { kind: 'sendPrompt', pane: pane.id, text: task })
  if (pane.agent === 'shell') return (isTold || isMarked) && isForShell(task, isMarked) ? sending : undefined

  const known = { words, workspaces: snapshot.workspaces, workspace, title: pane.title }
  // "Скажи claude code не менять", "скажи терминалу Оплата не проходит": the name may end before its last word.
  const isNameOpen = named.title === undefined ? /\s(?:code|код|cli)$/i.test(spoken) : !/["'»”“]$/.test(spoken)
  if (isNameOpen && !mark.trim() && !/^(?!не\s)\S+\s+\S/.test(message)) return undefined
  // "Терминал 1 нет", "клод чинить тесты": is he spoken to, or of?
  if (!isTold && !mark.trim()) return undefined
  const isSetApart = isMarked || isQuoted(message)
  // Without "скажи" a text behind a colon may also tell of him: "codex: command not found".
  return isPlain(message, known) || (isTold && isSetApart && isForReader(message, known)) ? sending : undefined
}

type Form = (command: Command) => Understood | undefined

const FORMS: readonly Form[] = [status, closeAll, closeOne, rename, showWorkspace, showPane, newPane, send]

/** The first form that accounts for every word gives the plan. */
function understand(given: Omit<Command, 'reader'>): Understood | undefined {
  for (const form of FORMS) {
    const reader = new Reader(given.text)
    reader.take('а|эй')
    const workspace = readPlace(reader, given.snapshot) ?? given.workspace
    const found = form({ ...given, reader, workspace })
    if (found) return found
  }
  return undefined
}

/** Understands a command without a model. A phrase of another kind gives a plan without actions. */
export function routeCommand(command: string, snapshot: Snapshot, grammar: Grammar): AgentPlan {
  const said = command.trim()
  const workspace = activeIn(snapshot)
  const given = { said, text: folded(said), snapshot, workspace, words: wordsOf(grammar), grammar }
  const found = said && said.length <= LONGEST_COMMAND ? understand(given) : undefined
  const plan = found ?? understood(0, foldSpaces(said).slice(0, 120))
  return { planId: newPlanId('p'), source: 'router', ...plan, needsConfirm: closesPanes(plan.actions) }
}
