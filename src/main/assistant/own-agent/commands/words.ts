import { foldSpaces } from '#shared/base'
import { escapeRegExp } from '#shared/programs/settings'
import type { Grammar } from './grammar.ts'

// Building blocks of the patterns. `\b` and `\w` know no Cyrillic.

const LETTER = '[a-zа-яё_]'
const CHARACTER = '[a-zа-яё0-9_]'
/** The rest of a word. */
export const REST = `${CHARACTER}*`
export const START = `(?<!${CHARACTER})`
export const END = `(?!${CHARACTER})`

const workspaceWord = (rest: string) => `(?:(?:воркспейс|проект)${rest}|рабоч${CHARACTER}+ (?:област|простран)${rest})`
export const WORKSPACE = workspaceWord(REST)
/** "проект 2", "проект №2", "проект2". */
export const NUMBERED_WORKSPACE = `${workspaceWord(`${LETTER}*`)} ?(?:№ ?)?`

/** Longer words first, or their beginnings would be found in their place. */
const anyOf = (words: Iterable<string>) =>
  `(?:${[...words]
    .sort((a, b) => b.length - a.length)
    .map(escapeRegExp)
    .join('|')})`

/** The patterns that the user's own words are a part of. */
export function wordsOf({ agents, taskVerbs, paneNouns, statusWords }: Grammar) {
  return {
    agent: `${anyOf(agents.keys())}${END}`,
    taskVerb: `${START}${anyOf(taskVerbs)}${REST}${END}`,
    pane: `${anyOf(paneNouns)}${REST}`,
    numberedPane: `${anyOf(paneNouns)}${LETTER}* ?(?:№ ?)?`,
    status: `${START}${anyOf(statusWords)}`,
  }
}

export type Words = ReturnType<typeof wordsOf>

/** Each stands for its position, from 1. */
const ORDINALS = ['перв', 'втор', 'трет', 'четверт', 'пят', 'шест', 'седьм', 'восьм', 'девят', 'десят']

/** The position that an ordinal names right before the pattern: "второй терминал". */
export function ordinalBefore(text: string, pattern: string): number | undefined {
  const stem = new RegExp(`${START}(${ORDINALS.join('|')})${REST} ${pattern}`).exec(text)?.[1]
  return stem === undefined ? undefined : ORDINALS.indexOf(stem) + 1
}

export function numberIn(text: string, pattern: string): number | undefined {
  const digits = new RegExp(pattern).exec(text)?.[1]
  return digits === undefined ? undefined : Number(digits)
}

/** As phrases and names are compared. Every character keeps its place, so that what is found here can be cut there. */
export const folded = (text: string): string =>
  Array.from(foldSpaces(text), (character) => {
    const lower = character.toLowerCase()
    return lower.length === character.length ? lower : character
  })
    .join('')
    .replaceAll('ё', 'е')
