// What a text for somebody tells of itself. The texts are in the form in which phrases are compared.

import { anyOf, END, numbered, ORDINAL, REST, START, WORKSPACE, type Words } from './words.ts'

/** Not tabs and windows, which a task may be about. */
const OTHER = '(?:терминал|агент)[а-я]*'
const OTHERS = [
  '^(?:и|или|плюс)\\s',
  `${START}(?:${numbered(OTHER)}|${ORDINAL}\\s+${OTHER}|${numbered(WORKSPACE)})${END}`,
  `${START}(?:терминалу|агенту|клоду|кодексу|клодом|кодексом)${END}`,
]
const NAMES_OTHERS = new RegExp(OTHERS.join('|'))

/** Wholly in quotes, it is a text whatever it says. */
const isQuoted = (text: string): boolean => /^["'«“„][^"'»”“]+["'»”“]$/.test(text)

/** Whether a text concerns other panes or projects, unknown to its reader: "а терминалу 3 собрать проект". */
export const namesOthers = (text: string): boolean => !isQuoted(text) && NAMES_OTHERS.test(text)

const NUMBER_WORDS = anyOf([
  'один',
  'одному',
  'два',
  'двум',
  'три',
  'трем',
  'четыре',
  'пять',
  'шесть',
  'семь',
  'восемь',
])
const COUNTS = new RegExp(`^(?:${NUMBER_WORDS}|${ORDINAL})${END}`)

/** Whether a text begins with what may still belong to the name: "терминалу два", "клоду, который чинит корзину". */
export const continuesName = (text: string, isNumbered: boolean): boolean =>
  /^(?:\d|\(|котор)/.test(text) || (!isNumbered && COUNTS.test(text))

const NO_TEXT = [
  '(?:все\\s+)?(?:это|то\\s+же|тоже|так\\s+же|его|ее|их)(?:\\s+самое)?',
  '(?:enter|esc|escape|tab|энтер|эскейп|ctrl\\s?\\+\\s?[a-z])',
]
const IS_NO_TEXT = new RegExp(`^(?:${NO_TEXT.join('|')})[\\s.!?]*$`)

/** Whether a text stands for something that was said before, or for a key. */
export const standsForMore = (text: string): boolean => IS_NO_TEXT.test(text)

const UNKNOWN = [
  `${START}(?:терминал|агент|клод|кодекс)[а-я]*${END}`,
  `^\\S+\\s+(?:\\S+\\s+ли\\s+)?(?:он|она|его|ее|их|то\\s+же|так\\s+же|эт[а-я]+|как\\s+(?:я|мы|раньше|обычно|всегда|в\\s+прошлый))${END}`,
  '\\s(?:старый|старого|еще\\s+од[а-я]+)[\\s.!]*$',
]
const NAMES_UNKNOWN = new RegExp(UNKNOWN.join('|'))

/** Whether a task means something that an agent can't know who was only just started: "перенеси его вправо". */
export const namesUnknown = (task: string): boolean => NAMES_UNKNOWN.test(task)

const beginsWith = (text: string, words: string): boolean => new RegExp(`^(?:${words})${END}`).test(text)

/** Nothing but an order to its reader can begin so. */
export const isOrder = (text: string, { taskVerb }: Words): boolean => beginsWith(text, `${taskVerb}|чтобы|чтоб|пусть`)

/** Words to be passed on, and no thing: "передай кодексу план". */
export const isSaying = (text: string, words: Words): boolean =>
  isQuoted(text) || isOrder(text, words) || beginsWith(text, `что|не|${REST}(?:ть|ти|чь)(?:ся)?`)

/** A shell takes commands and no sentences. */
export const isForShell = (text: string): boolean => /^[a-z~./\\$&]/i.test(text)
