// What a text for somebody tells of itself. The texts are in the form in which phrases are compared. Only one that is
// plainly meant for its reader goes to him at once: every doubt is for a model, which knows what was said before.

import type { ListedWorkspace } from '#bridge'
import { nameOf } from './places.ts'
import { anyOf, declined, END, numbered, ORDINAL, order, REST, START, WORKSPACE, type Words } from './words.ts'

/** Wholly in quotes, it is a text whatever it says. */
const isQuoted = (text: string): boolean => /^["'«“„][^"'»”“]+["'»”“]$/.test(text)

/** What is quoted tells nothing of the sentence around it. */
const unquoted = (text: string): string => text.replace(/"[^"]*"|«[^»]*»|[“„][^“”]*[“”]|(?<!\S)'[^']*'(?!\S)/g, '""')

const holds = (text: string, ...patterns: string[]): boolean =>
  new RegExp(patterns.map((pattern) => `(?:${pattern})`).join('|')).test(text)

const beginsWith = (text: string, words: string): boolean => new RegExp(`^(?:${words})${END}`).test(text)

/** Orders that are no tasks for a new agent. */
const ORDERS = order(
  anyOf(
    `останови закрой открой покажи выбери ответь отправь отмени откати верни выложи залей запушь запуши закончи заверши
    подожди жди включи выключи отключи перезапусти перезагрузи вынеси внеси вставь поменяй забудь вспомни учти возьми
    начни повтори пройди спроси уточни поставь пиши учти смотри ищи исключи распиши раздели объедини слей поищи подними
    опусти скрой следи отложи пропусти разреши запрети подтверди прими отклони сохрани очисти почисти доведи заполни
    сократи увеличь уменьши выдели оформи введи загрузи выкати разверни сверни приведи выведи выполни вызови прекрати
    перестань помни держи пересобери проследи доложи сообщи убей`.split(/\s+/),
  ),
)
/** "Продолжай", "остановись": no other word ends like this. */
const ORDER_ENDING = `(?!(?:случай|чай|край|май)${END})${REST}(?:[ауюя]й(?:те|ся|тесь)?|[иь](?:сь|тесь))`

const NOUNS_LIKE_INFINITIVES = `${REST}ост[иь]|(?:сет|част|памят|печат|ноч|реч|пут|пят|шест|десят)[иь]|почти`
const INFINITIVE = `(?!(?:${NOUNS_LIKE_INFINITIVES})${END})${REST}(?:ть|ти|чь)(?:ся|сь)?`

/** "Что кодекс закончил" is news; "что сказал кодекс" is something to be looked up. */
const NEWS = `что(?!\\s+(?!если\\s)(?:${REST}л[аои]?(?:с[ья])?|${INFINITIVE}|в|во|на|у|с|там|тут|мне|нового)${END})`
/** What may be chosen of, and no one to speak to: "второй вариант". */
const THING = '(?:вариант|пункт|шаг|тест|файл|способ|раз|этап|экран|абзац|коммит|вопрос|ответ|делом)[а-я]*'
const REPLY = 'да|нет|не|ни|ок|окей|ага|хорошо|ладно|отлично|стоп|привет|спасибо|хватит|отбой|отмена|молодец|никогда'
const BEGINNINGS = [
  NEWS,
  REPLY,
  'сначала|только|просто|лучше|срочно|обязательно|надо|нужно|можно|если|когда|пока\\s+не|я|ты|мы|там\\s+(?:в|на)',
  `(?:все|больше\\s+не)\\s+(?:${INFINITIVE})`,
  `${ORDINAL}\\s+${THING}`,
].join('|')

/** Nothing but an order to its reader can begin so. */
export const isOrder = (text: string, { taskVerb }: Words): boolean =>
  beginsWith(text, `(?:не\\s+)?(?:${taskVerb}|${ORDERS}|${ORDER_ENDING})|чтобы|чтоб|пусть`)

/** Words to be passed on, and no thing, place or time: "передай кодексу план", "скажи клоду в лавке". */
export const isSaying = (text: string, words: Words): boolean =>
  isQuoted(text) ||
  isOrder(text, words) ||
  beginsWith(text, `${BEGINNINGS}|${INFINITIVE}`) ||
  /^(?:почему|зачем|как|где|сколько|какой|какие)\s[^.!;]*\?$/.test(text)

/** What the application does itself. */
const OWN_ORDER = `${order(
  'закрой(?:ся)?|открой|переименуй|переназови|назови|переключи(?:сь)?|перейди|останови|убей|прибей|заверши|скажи|передай|спроси|попроси|напомни|сообщи|сверни|разверни|покажи(?!\\s+(?:что|как)\\s)|закрыть|остановить|переименовать',
)}${END}`

const OTHERS = [
  '^(?:и|или|плюс)\\s',
  `${START}(?:терминал|агент|воркспейс)`,
  numbered(WORKSPACE),
  `${START}${ORDINAL}\\s+${WORKSPACE}`,
  // "А второму остановиться", "второй пусть ждёт"
  `${START}(?:перв|втор|четверт|пят|шест)(?:ый|ой|ого|ому|ым)${END}(?!\\s+${THING})`,
  `${START}трет(?:ий|ьего|ьему|ьим)${END}(?!\\s+${THING})`,
  `${START}(?:остальн|соседн)`,
  `${START}(?:другому|другим|обоим|каждому|всем)${END}`,
  `${START}${ORDINAL}\\s+окн`,
  `${START}друг[а-я]+\\s+(?:проект|окн|панел|вкладк|пусть)`,
  `${START}еще\\s+(?:одн(?:ого|ому)|один(?=\\s*(?:$|[.!,]|(?:и|на|пусть)\\s)))${END}`,
  // A second order is for the application rather than for the reader of the first.
  `\\s(?:${OWN_ORDER}|позови\\s+меня|(?:убери|верни)\\s+(?:его|ее)${END}|следи\\s+за\\s+(?:ним|ней))`,
].join('|')

/** Whom else a text may name, beside the one to whom it goes. */
export interface Known {
  words: Words
  workspaces: readonly ListedWorkspace[]
  /** Where its reader works. */
  workspace: ListedWorkspace
}

/** "В лавке", "а оплате остановиться": only in such places a name that is an ordinary word stands for the thing itself. */
function namesKnown(text: string, { workspaces, workspace }: Known): boolean {
  const forms = (names: string[]) => `(?:${names.map(nameOf).filter(Boolean).map(declined).join('|') || '(?!)'})${END}`
  const projects = forms(workspaces.filter(({ id }) => id !== workspace.id).map(({ name }) => name))
  const panes = forms(workspace.panes.map(({ title }) => title))
  return holds(
    text,
    `${START}(?:в|во|из|на|для|к|с|со|от|по|у|${WORKSPACE})\\s+["«]?${projects}`,
    `^${projects}`,
    `${START}(?:у|после|вместо|вместе\\s+с|кроме|вслед\\s+за|если|когда|пока)\\s+${panes}`,
    `(?:[,;.\\n]|\\s(?:и|а|но))\\s*(?:${panes}|${projects})\\s+(?:${INFINITIVE}|${ORDER_ENDING}|${ORDERS}|тоже|пусть)${END}`,
  )
}

const DAYTIME = '(?:утр|дн|вечер|ноч|обед|ужин|полноч|полуноч|выходн)[а-я]+'
const WEEKDAY = '(?:понедельник|вторник|сред|четверг|пятниц|суббот|воскресень)[а-я]*'
const SPAN = '(?:секунд|минут|час|полчаса|ден|дн|недел)'
const CONDITIONS = [
  `${START}через\\s+(?:\\S+\\s+){0,4}${SPAN}`,
  `${START}${SPAN}[а-я]*\\s+через${END}`,
  `${START}(?:завтра|послезавтра|утром|вечером|ночью|попозже|позже|потом(?=[\\s.!]*$))${END}`,
  `${START}(?:в|во|к|ко|по|после|перед)\\s+(?:\\d{1,2}:\\d\\d|(?:\\S+\\s+)?(?:час(?:а|ов)?|${DAYTIME}|${WEEKDAY})${END}|\\d+[\\s.!]*$)`,
  `${START}на\\s+(?:следующ[а-я]+|этой)\\s+недел`,
  `${START}как\\s+(?:закончит|освободится|доделает)`,
  // Of himself its reader knows when he is ready.
  `${START}(?:когда|как\\s+только|после\\s+того\\s+как)\\s+(?!(?:ты\\s+)?(?:все\\s+)?${REST}(?:шь|ете|ите)(?:ся)?${END})`,
  `${START}(?:если|пока)\\s+(?:он|она|они)${END}`,
].join('|')

/** "А" sets one against another: who is the other? */
const CONTRAST = `\\sа\\s+(?!(?:не|только|потом|затем|также|лишь|именно|если)${END})`

/**
 * Whether a text plainly concerns the one to whom it goes, and now. It may name other panes and projects, hold an order for
 * the application, or say when it is to be sent. `isMarked`: behind a colon, times belong to the text.
 */
export function isForReader(text: string, known: Known, isMarked = false): boolean {
  if (isQuoted(text)) return true
  const plain = unquoted(text)
  if (holds(plain, OTHERS, `${START}${known.words.agentNamed}${END}`) || namesKnown(plain, known)) return false
  return isMarked || !holds(plain, CONTRAST, ...(/^что\s/.test(text) ? [] : [CONDITIONS]))
}

/** Whether a text begins with what may still belong to the name: "клоду, который чинит корзину". */
export const continuesName = (text: string): boolean => /^(?:\d|\(|котор)/.test(text)

const KEY = '(?:enter|esc|escape|tab|space|энтер|эскейп|таб|пробел)'
const MODIFIER = '(?:ctrl|control|alt|shift|контрол|контрл|альт|шифт)'
const NO_TEXT = [
  '(?:все\\s+)?(?:это|то\\s+же|тоже|так\\s+же|его|ее|их)(?:\\s+сам[а-я]+)?',
  `(?:нажми\\s+|нажать\\s+)?(?:${KEY}|${MODIFIER}(?:[\\s+-]+\\S+){1,2})`,
  'закройся|закрыться',
]
const IS_NO_TEXT = new RegExp(`^(?:${NO_TEXT.join('|')})[\\s.!?]*$`)
const NOT_ENTERED = new RegExp(
  `(?:${START}не\\s+(?:отправляй|нажимай)|без\\s+(?:отправки|энтера|enter))${REST}[\\s.!]*$`,
)
const SAID_BEFORE = new RegExp(`${START}(?:то\\s+же|тоже|так\\s+же)\\s+сам`)
const TAKEN_BACK = /\s(?:отмена|отбой|погоди|шучу|не\s+надо)[\s.!]*$/

/** Whether a text stands for something that was said before, for keys, or for nothing any more. */
export const standsForMore = (text: string): boolean =>
  IS_NO_TEXT.test(text) || TAKEN_BACK.test(text) || NOT_ENTERED.test(text) || SAID_BEFORE.test(text)

const UNKNOWN = [
  `^\\S+\\s+(?:\\S+\\s+ли\\s+)?(?:он|она|его|ее|их|ему|ей|им|ним|нему|ней|то\\s+(?:же|что)|так\\s+же|(?:вот\\s+)?эт[а-я]+|как\\s+(?:я|мы|раньше|обычно|всегда|в\\s+прошлый))${END}`,
  `${START}(?:старый|старого)[\\s.!]*$`,
  `${START}если${END}`,
  '^не\\s+(?:надо|нужно)',
  // What to say, rather than what to write: "запусти клода и напиши привет"
  `^напиши\\s+(?:привет|спасибо|что|чтобы|чтоб|пусть)${END}`,
  // Of the pane or the program, and not of the work.
  `^\\S+\\s+(?:вправо|влево|вниз|вверх|наверх|название|модель)${END}`,
  '\\s(?:справа|слева|рядом|в\\s+фоне|на\\s+весь\\s+экран|в\\s+режиме\\s+\\S+|без\\s+разрешений)[\\s.!]*$',
  '\\s(?:на|с\\s+моделью)\\s+(?:опус|сонет|хайку|opus|sonnet|haiku)[а-я]*[\\s.!]*$',
].join('|')

/** Whether a task means something that an agent can't know who was only just started: "перенеси его вправо". */
export function namesUnknown(task: string, { workspace }: Known): boolean {
  const titles = workspace.panes.map(({ title }) => nameOf(title)).filter(Boolean)
  const removed = titles.length > 0 ? [`^(?:удали|убери|замени)\\s+(?:${titles.map(declined).join('|')})[\\s.!]*$`] : []
  return holds(task, UNKNOWN, ...removed)
}

const PROGRAMS =
  `npm npx pnpm yarn bun deno node tsc vite git gh docker docker-compose podman kubectl helm terraform make
  cmake cargo go python python3 pip pip3 pytest poetry uv ruby bundle rails php composer java mvn gradle dotnet ls cd cat
  tail head less grep rg find echo printf curl wget ping ssh scp htop top rm mkdir rmdir cp mv touch chmod chown sudo
  brew apt apt-get env export source which pwd ps kill killall df du tar zip unzip bash sh zsh clear history man code
  dir type cls set psql mysql redis-cli sqlite3 systemctl journalctl tmux`.split(/\s+/)
const COMMAND = new RegExp(`^(?:${anyOf(PROGRAMS)}(?=\\s|$)|(?:~|\\.{0,2})/|\\.\\s)`)
const PROSE =
  /(?:^|\s)(?:the|but|not|and|then|please|when|if|only|except|unless|after|before|it|them|this|that|all|everything)(?=\s|$)/

/**
 * Whether a text is a command and nothing else. A shell takes every word for a part of it, so that "но не трогай src"
 * would delete what was to be spared. `isMarked`: behind a colon any program may stand.
 */
export function isForShell(text: string, isMarked: boolean): boolean {
  const plain = text.replace(/"[^"]*"|'[^']*'/g, '""')
  const isSentence = /[а-я«»“”„]/.test(plain) || PROSE.test(plain) || /[^\s./*][.?!…]$/.test(plain)
  return !isSentence && !standsForMore(text) && (COMMAND.test(text) || (isMarked && /^[a-z~./\\$&]/.test(text)))
}
