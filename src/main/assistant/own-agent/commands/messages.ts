// What a text for somebody tells of itself. The texts are in the form in which phrases are compared.
//
// Where a text isn't set apart, its words may as well belong to the one who is addressed, name somebody else, say when it
// is to be sent or take it back, and no list holds all the ways to do that. So only a few plain shapes are taken at once:
// a short reply, or orders of known kinds, each with an object. Everything else is for a model.

import type { ListedWorkspace } from '#bridge'
import { nameOf } from './places.ts'
import { anyOf, declined, END, ORDINAL, REST, START, type Words } from './words.ts'

const list = (text: string): string => anyOf(text.trim().split(/\s+/))

const holds = (text: string, ...patterns: string[]): boolean =>
  new RegExp(patterns.map((pattern) => `(?:${pattern})`).join('|')).test(text)

/** Wholly in quotes, it is a text whatever it says. */
export const isQuoted = (text: string): boolean => /^["'«“„][^"'»”“]+["'»”“]$/.test(text)

/** What is quoted tells nothing of the sentence around it. */
const unquoted = (text: string): string => text.replace(/"[^"]*"|«[^»]*»|[“„][^“”]*[“”]|(?<!\S)'[^']*'(?!\S)/g, '""')

const REPLY = `(?:${list(`да нет ок окей ага хорошо ладно отлично верно согласен стоп привет спасибо хватит молодец
  продолжай продолжать продолжи продолжить остановись остановиться подожди подождать`)}|(?:первый|второй|третий)\\s+вариант)`

/** Infinitives of work, beside the orders that the grammar knows. */
const WORK = list(`проверить проверять починить чинить исправить исправлять поправить добавить обновить собрать сделать
  доделать написать переписать дописать найти посмотреть изучить разобрать прогнать протестировать запустить объяснить
  описать сравнить оптимизировать ускорить упростить отрефакторить`)

/** "Не трогай", "ничего не менять": whatever is forbidden is for its reader. */
const FORBIDDEN = '(?:(?:ничего|никогда|больше)\\s+)?не\\s+(?!весь)[а-я]+(?:й|и|ть|ти|чь|ь)(?:те)?(?:с[яь])?'

/** A word too many behind them may spare what they would destroy: "удали базу нельзя". */
const DELETING = '(?:удал|задепло)'

/** What the application does itself. */
const OWN_ORDERS = `${list(`закр откро откры останов заверш перезап перезагр переим переназ назов переключ перейд перейт
  скаж переда спроси попроси напомн сообщ сверн разверн покажи позов отправ нажм нажим убей прибей`)}${REST}`

/** Of the panes and programs, and not of the work in them. */
const OWN_THINGS = `(?:${list(`окн панел вкладк област сесси разговор модел режим опус сонет хайку opus sonnet haiku доступ
  подтвержд разрешен вопрос фон экран холст лимит статус расклад размер назван звук worktree ворктри справа слева рядом вправо
  влево вверх вниз наверх поровну`)}${REST}|(?:чат|проект)(?:а|е|у|ом|ы|ов)${END})`

/** Only who was there before knows what they stand for. */
const SAID_BEFORE = `(?:${list(`он она они его ее их ему ей им ним ней них нему то того тоже так там тут здесь как сам самое
  же сюда туда мой мою мои моих мне ли`)}${END}|${list(`эт следующ последн прошл предыдущ вчераш обычн стар раньше снова
  заново опять еще`)}${REST}|по[а-я]+[шжчр]е${END})`

/** Times, places and conditions. */
const TERMS = `(?:${list('в во по без под до к час часа часов часик среду пока если когда')}${END}|${list(`кажд ежедн через спустя
  после перед завтра сегодня утр вечер ноч обед полдень полдн полноч полчас выходн позже попозже потом минут секунд недел месяц понедельник
  вторник четверг пятниц суббот воскресен`)}${REST})`

/** Said behind an order, they change it or take it back. */
const TAKEN_BACK = `${list(`не нет да ой хотя отмена отбой стоп шучу забудь забей погоди подожди вернее точнее есть надо хватит
  лучше`)}${END}`

const OTHERS = `(?:${list('терминал агент воркспейс остальн сосед')}${REST}|${list(
  'другому другим другой обоим каждому всем всех',
)}${END})`

/** Where a clause begins, one may be spoken to: "да, 2: нет", "а второму остановиться". */
const OTHERS_IN_ORDER = `(?:^|[,;.\\n]|\\s(?:и|а|но))\\s*(?:\\d{1,2}\\s*(?:[):—–-]|\\s(?:${REPLY}|${FORBIDDEN}|[а-я]+(?:й|ть|сь|ся))${END})|(?:перв|втор|трет|четверт|пят)(?:ый|ой|ий|ому|ьему)${END}(?!\\s+вариант))`

/** Whom else a text may name, beside the one to whom it goes. */
export interface Known {
  words: Words
  workspaces: readonly ListedWorkspace[]
  /** Where its reader works. */
  workspace: ListedWorkspace
  /** What its reader's own pane is called. */
  title?: string
}

/** Panes are called after their work: behind these the name stands for the thing itself. */
const WORKED_ON = `${list(`проверь проверить почини починить исправь исправить поправь поправить объясни объяснить разбери
  разобрать`)}\\s+`

function namesOthers(text: string, { words, workspaces, workspace, title = '' }: Known): boolean {
  const forms = (names: string[]) => `(?:${names.map(nameOf).filter(Boolean).map(declined).join('|') || '(?!)'})${END}`
  const projects = workspaces.filter(({ id }) => id !== workspace.id).map(({ name }) => name)
  const panes = workspace.panes.map((pane) => pane.title).filter((name) => nameOf(name) !== nameOf(title))
  const others = `${START}(?:${OTHERS}|${words.agentNamed}${END}|${forms(projects)}|(?<!${WORKED_ON})${forms(panes)})`
  return holds(text, others, OTHERS_IN_ORDER)
}

const AND = 'и|а|но|потом|затем'

/** Orders with their objects: "сначала объясни план, потом исправь скидку". */
function ordersOf({ taskVerb }: Words): string {
  const unclear = [`${REPLY}${END}`, OTHERS, ORDINAL, OWN_ORDERS, OWN_THINGS, SAID_BEFORE, TERMS, TAKEN_BACK].join('|')
  const another = `(?:${taskVerb}|[а-я]+(?:[ауюя]й|ть|(?<!ос)ти|ться|тись|сь)(?:те)?${END}|(?:что|чтобы|чтоб|пусть|котор[а-я]+|все)${END})`
  const object = `(?:\\s+(?!${unclear}|${another})[a-zа-я"«./_][^\\s,;:!?()]*(?<!\\.))`
  const first = '(?:(?:сначала|срочно|обязательно)\\s+)?'
  const order = `${first}(?:(?!${DELETING})(?:${taskVerb}|${WORK}${END})${object}{1,5}|(?!не\\s+(?:отправ|наж))${FORBIDDEN}${END}${object}{0,5})`
  const wish = `${first}(?:(?:ничего|никогда|больше)\\s+)?(?:не\\s+|(?!${OWN_ORDERS}|${DELETING}))[а-я]+(?:ла?|[еи]т)(?:с[яь])?${END}(?:(?!\\s+(?:${AND})\\s)${object}){0,5}`
  const link = `(?:[,.;]\\s+|\\s+(?=(?:${AND})\\s))(?:(?:${AND})\\s+)*`
  const rowOf = (one: string) => `${one}(?:${link}${one})*`
  return `(?:${rowOf(order)}|(?:чтобы|чтоб|пусть)\\s+(?:(?:он|она)\\s+)?(?:без\\s+меня\\s+)?${rowOf(wish)})`
}

/** "Да, продолжай" */
const AGREED = '(?:(?:да|ок|хорошо|ладно|отлично|спасибо),?\\s+)?'
const POLITE_END = '(?:,?\\s+(?:пожалуйста|плиз|спасибо))?[\\s.!]*$'

/** Nothing but orders to its reader, or a short reply. */
export const isPlain = (text: string, known: Known): boolean =>
  holds(unquoted(text), `^(?:/[a-z][a-z\\d:-]*|${AGREED}(?:${REPLY}|${ordersOf(known.words)}))${POLITE_END}`) &&
  !namesOthers(unquoted(text), known)

const KEYS =
  '(?:enter|esc|escape|tab|space|энтер|эскейп|таб|пробел|(?:ctrl|control|alt|shift|контрол|контрл|альт|шифт)[\\s+-].*)'
const NO_TEXT = `^(?:закройся|закрыться|(?:нажми\\s+|нажать\\s+)?${KEYS}|(?:все\\s+)?(?:это|то\\s+же|тоже|так\\s+же|его|ее|их)(?:\\s+сам[а-я]+)?)[\\s.!?]*$`
const ENDS_TAKEN_BACK = `${START}(?:отмена|отбой|погоди|шучу|забудь|(?:ой|хотя|а)\\s+нет|не\\s+(?:надо|отправляй))[\\s.!]*$`

/** Whether a text that is set apart goes to its reader as it is. It may still hold a second order, or none at all. */
export const isForReader = (text: string, known: Known): boolean =>
  isQuoted(text) ||
  (!holds(unquoted(text), `\\s${OWN_ORDERS}`, NO_TEXT, ENDS_TAKEN_BACK) && !namesOthers(unquoted(text), known))

/** Whether an agent who was only just started can know what is meant. */
export const isForNewcomer = (text: string, known: Known): boolean =>
  isForReader(text, known) && !holds(unquoted(text), `${START}(?:${OWN_THINGS}|${SAID_BEFORE})`)

// Programs tell capital letters from small ones, so that these texts are as they were written.

/**
 * What only shows or builds something, with options, paths and numbers behind it. Each word fits in one way only: a search
 * through several ways for each of a dozen paths would take minutes.
 */
const HARMLESS =
  /^(?:(?:npm|pnpm|yarn|bun) (?:test|start|install|ci|run [a-z][\w:-]*)|git (?:status|log|diff|fetch|show)|docker ps|make|ls|pwd|pytest|cargo (?:test|build)|go test)(?: (?:-\S*(?: \d+)?|(?!-)[^\s./]*[./]\S*))*$/
/** What deletes, publishes or can't be taken back. */
const RISKY =
  /(?<![a-z])(?:rm|rmdir|rd|del|erase|unlink|shred|dd|mkfs|truncate|format|drop|delete|clean|reset|restore|checkout|switch|rebase|revert|stash|merge|push|publish|deploy|release|prune|p?kill|killall|shutdown|reboot|uninstall|remove|down|apply|destroy|mv|sudo)(?![a-z])|>/i
const PROSE = /\s(?:the|but|not|and|then|please|when|if|only|except|unless|after|before|without|later)(?=\s|$)/

/**
 * Whether a text is a command that may run at once. A shell takes every word for a part of it, so that "но не трогай src"
 * would delete what was to be spared. `isMarked`: behind a colon any program may stand.
 */
export function isForShell(text: string, isMarked: boolean): boolean {
  if (RISKY.test(text) || holds(text, NO_TEXT)) return false
  if (text.split(/\s*&&\s*/).every((part) => HARMLESS.test(part))) return true
  const plain = text.replace(/"[^"]*"|'[^']*'/g, '""')
  return isMarked && /^[a-z~./\\$&]/.test(text) && !/[а-яё«»“”„]|[^\s./*][.?!…]$/i.test(plain) && !PROSE.test(plain)
}
