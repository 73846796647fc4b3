import { escapeRegExp } from '#shared/programs/settings'
import type { Grammar } from './grammar.ts'

// Building blocks of the patterns. `\b` and `\w` know no Cyrillic.

const CHARACTER = '[a-zа-я0-9_]'
/** The rest of a word. */
export const REST = `${CHARACTER}*`
export const START = `(?<!${CHARACTER})`
/** "2-3" and "api.js" are one word. */
export const END = `(?!${CHARACTER}|[-.]${CHARACTER})`

/** What may stand between the words of a command without changing it. */
export const GAP = `(?:[\\s,]|(?:пожалуйста|плиз|плз|please|спасибо|ну|давай|слушай|сейчас|уже|мне)${END})*`

/** At least one blank: words that may join could be told apart in too many ways. */
const SPACE = `[\\s,]${GAP}`

/** Politeness changes no order: "закройте", "закрой-ка". */
export const order = (verbs: string): string => `(?:${verbs})(?:те)?(?:-ка)?`

export const WORKSPACE = `(?:(?:воркспейс|проект)(?:а|у|ом|е)?|рабоч${REST}\\s+(?:област|простран)${REST})`

/** As dictation writes them, in the order of their numbers from 1. */
const NUMBERS = ['один', 'два', 'три', 'четыре', 'пять', 'шесть', 'семь', 'восемь', 'девять', 'десять']

const NUMBER_SIGN = '(?:(?:№|#|номер)\\s*)?'
/** The noun and its number: "терминал 2", "терминал №2", "терминал два"; "2 раза" counts something else. */
export const numbered = (noun: string): string =>
  `(${noun})${GAP}${NUMBER_SIGN}(\\d{1,2}|${START}(?:${NUMBERS.join('|')})${END})(?!\\s*(?:раз|час|минут|секунд)${REST})`

/** Stems of ordinals, in the order of their numbers from 1. */
const ORDINALS = ['перв', 'втор', 'трет', 'четверт', 'пят', 'шест', 'седьм', 'восьм', 'девят', 'десят']
/** "второй", "2-й". */
export const ORDINAL = `(?:(?:${ORDINALS.join('|')})${REST}|\\d{1,2}-?[а-я]{1,3})`

export function positionOf(ordinal: string): number {
  if (NUMBERS.includes(ordinal)) return NUMBERS.indexOf(ordinal) + 1
  const stem = ORDINALS.findIndex((known) => ordinal.startsWith(known))
  return stem < 0 ? Number.parseInt(ordinal, 10) : stem + 1
}

/** Longer words first, or their beginnings would be found in their place. Nothing fits an empty list. */
export const anyOf = (words: Iterable<string>): string =>
  `(?:${
    [...words]
      .sort((a, b) => b.length - a.length)
      .map((word) => escapeRegExp(word).replaceAll(' ', '\\s+'))
      .join('|') || '(?!)'
  })`

/** What the last letters of a word become in its other cases. */
const CASES: readonly (readonly [ending: RegExp, cases: string])[] = [
  [/(?:ый|ий|ой|ая|яя|ое|ее|ые|ие)$/, '[а-я]{2,3}'],
  [/[ая]$/, '(?:[аяыиеую]|ой|ей)'],
  [/[ыи]$/, '(?:[ыи]|ов|ей|ами?|ями?|ах|ях)'],
  [/[ое]$/, '(?:[оеаяую]|ом|ем)'],
  [/[йь]$/, '(?:[йьяюеи]|ью|ем)'],
  [/(?<=[бвгджзклмнпрстфхцчшщ])$/, '(?:[ауе]|ом|ем)?'],
]

/** A name as it stands in a sentence: "Лавка" also in "покажи лавку" and "в лавке". */
export const declined = (name: string): string =>
  name
    .split(' ')
    .map((word) => {
      const [ending, cases = ''] = (/^[а-я]{3,}$/.test(word) && CASES.find(([known]) => known.test(word))) || []
      return ending ? word.replace(ending, '') + cases : escapeRegExp(word)
    })
    .join('\\s+')

/** Said to somebody, a word has one of these endings, unless it is a foreign one and doesn't decline. */
const isDative = (word: string): boolean => /[уюеи]$|^[a-z]/.test(word)

/** The patterns that the user's own words are a part of. */
export function wordsOf({ agents, taskVerbs, paneNouns, statusWords }: Grammar) {
  const nouns = anyOf(paneNouns)
  const status = `${anyOf(statusWords).replaceAll('\\s+', GAP)}${REST}`
  return {
    agent: anyOf(agents.keys()),
    /** Those that are spoken of by their names; a shell may be the subject of any task. */
    agentNamed: anyOf([...agents].flatMap(([word, agent]) => (agent === 'shell' ? [] : word))),
    agentTold: anyOf([...agents.keys()].filter(isDative)),
    taskVerb: `${order(anyOf(taskVerbs))}${END}`,
    pane: `${nouns}(?:ь|о|у|а)?`,
    paneTold: `${nouns}[уюеи]`,
    panes: `${nouns}${REST}`,
    status: `(?:(?:покажи|дай|скажи|какой|какие)${GAP})?${status}(?:${SPACE}${status})*(?:${SPACE}всех)?(?:${SPACE}${nouns}(?:ов|ей))?`,
  }
}

export type Words = ReturnType<typeof wordsOf>

/** As phrases and names are compared. Every character keeps its place, so that what is found here can be cut there. */
export const folded = (text: string): string =>
  Array.from(text, (character) => {
    const lower = character.toLowerCase()
    return lower.length === character.length ? lower : character
  })
    .join('')
    .replaceAll('ё', 'е')
