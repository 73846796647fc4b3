export type Emphasis = 'strong' | 'em' | 'del'

export type Inline =
  | { kind: 'text' | 'code'; text: string }
  | { kind: 'link'; href: string; children: Inline[] }
  | { kind: Emphasis; children: Inline[] }
  | { kind: 'br' }

/** Every level reads its text again, so the depth bounds the work. Deeper markup stays text. */
const MAX_DEPTH = 8

/** Longer ones first: "**" is no pair of "*". */
const DELIMITERS: readonly [delimiter: string, kind: Emphasis][] = [
  ['**', 'strong'],
  ['__', 'strong'],
  ['~~', 'del'],
  ['*', 'em'],
  ['_', 'em'],
]

const MARKUP = /[`[*_~\n\\]|https?:\/\/|www\./g
const BACKTICKS = /`+/g
/** Pairs of parentheses belong to a target: folders and articles have them in their names. */
const TARGET = /\(((?:\([^\s()]*\)|[^\s)])*)(?:\s+"[^"]*")?\)/y
const ADDRESS = /(https?:\/\/|www\.)[^\s<>()[\]{}"'`]*/y
const NOT_SPACE = /\S*/y
const ESCAPED = /[\\`*_{}[\]()#+\-.!|>~]/

/** One text being read. What was searched in vain is remembered: unmatched openers would else cost a search each. */
interface Reading {
  text: string
  depth: number
  inLink: boolean
  unclosed: Set<string>
  /** The "]" that was found last; past the end when there is none. */
  labelEnd: number
  /** No link has its target before this place. */
  targetsFrom: number
}

/** What stands at a place, and where it ends. A string is plain text. */
type Match = [found: Inline | string, end: number] | undefined

function execAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at
  return pattern.exec(text)
}

const isSpace = (char = ' '): boolean => /\s/.test(char)
const isWord = (char = ' '): boolean => /\w/.test(char)

function matchCode({ text }: Reading, at: number): Match {
  const size = execAt(BACKTICKS, text, at)![0].length
  let longest = 0
  for (let run = BACKTICKS.exec(text); run; run = BACKTICKS.exec(text)) {
    if (run[0].length >= size) {
      const code = text.slice(at + size, run.index)
      const padded = code.length > 1 && code.startsWith(' ') && code.endsWith(' ') && !code.includes('\n')
      return [{ kind: 'code', text: padded ? code.slice(1, -1) : code }, run.index + size]
    }
    longest = Math.max(longest, run[0].length)
  }
  // What is left of the run may still find its closer.
  return ['`'.repeat(size - longest), at + size - longest]
}

function matchLink(reading: Reading, at: number): Match {
  const { text, depth } = reading
  if (reading.labelEnd <= at) {
    const found = text.indexOf(']', at)
    reading.labelEnd = found < 0 ? text.length : found
  }
  const from = reading.labelEnd + 1
  if (text[from] !== '(' || from < reading.targetsFrom) return undefined
  const target = execAt(TARGET, text, from)
  if (!target) {
    reading.targetsFrom = from + execAt(NOT_SPACE, text, from)![0].length
    return undefined
  }
  const children = parseInline(text.slice(at + 1, from - 1), depth + 1, true)
  return [{ kind: 'link', href: target[1]!, children }, from + target[0].length]
}

function matchAddress({ text, inLink }: Reading, at: number): Match {
  if (inLink) return undefined
  const [run, prefix = ''] = execAt(ADDRESS, text, at)!
  let size = run.length
  while ('.,;:!?'.includes(run.charAt(size - 1))) size--
  if (size <= prefix.length) return undefined
  const shown = run.slice(0, size)
  const href = prefix === 'www.' ? `https://${shown}` : shown
  return [{ kind: 'link', href, children: [{ kind: 'text', text: shown }] }, at + size]
}

function findCloser(text: string, delimiter: string, from: number): number {
  for (let at = text.indexOf(delimiter, from); at >= 0; at = text.indexOf(delimiter, at + delimiter.length)) {
    while (text[at + delimiter.length] === delimiter[0]) at++
    const withinWord = delimiter === '_' && isWord(text[at + 1])
    if (at > from && !isSpace(text[at - 1]) && !withinWord) return at
  }
  return -1
}

function matchEmphasis({ text, depth, inLink, unclosed }: Reading, at: number): Match {
  for (const [delimiter, kind] of DELIMITERS) {
    const from = at + delimiter.length
    if (unclosed.has(delimiter) || !text.startsWith(delimiter, at) || isSpace(text[from])) continue
    if (delimiter === '_' && isWord(text[at - 1])) continue
    const closer = findCloser(text, delimiter, from)
    if (closer < 0) unclosed.add(delimiter)
    else
      return [{ kind, children: parseInline(text.slice(from, closer), depth + 1, inLink) }, closer + delimiter.length]
  }
  return undefined
}

function matchEscape({ text }: Reading, at: number): Match {
  const next = text.charAt(at + 1)
  return ESCAPED.test(next) ? [next, at + 2] : undefined
}

/** By the first character of what `MARKUP` found. */
const RULES: Partial<Record<string, (reading: Reading, at: number) => Match>> = {
  '`': matchCode,
  '[': matchLink,
  h: matchAddress,
  w: matchAddress,
  '*': matchEmphasis,
  _: matchEmphasis,
  '~': matchEmphasis,
  '\\': matchEscape,
}

export function parseInline(text: string, depth = 0, inLink = false): Inline[] {
  if (depth > MAX_DEPTH) return [{ kind: 'text', text }]
  const reading: Reading = { text, depth, inLink, unclosed: new Set(), labelEnd: -1, targetsFrom: 0 }
  const nodes: Inline[] = []
  let plain: string[] = []

  function endText() {
    const joined = plain.join('')
    if (joined) nodes.push({ kind: 'text', text: joined })
    plain = []
  }

  /** Takes the mark of a hard break off the text before a line feed. */
  function matchBreak(at: number): Match {
    const last = plain.at(-1) ?? ''
    const mark = ['  ', '\\'].find((end) => last.endsWith(end))
    if (!mark) return undefined
    plain[plain.length - 1] = last.slice(0, -mark.length)
    return [{ kind: 'br' }, at + 1]
  }

  for (let from = 0; from < text.length; ) {
    const at = execAt(MARKUP, text, from)?.index ?? text.length
    if (at > from) plain.push(text.slice(from, at))
    const char = text.charAt(at)
    const [found, end] = (char === '\n' ? matchBreak(at) : RULES[char]?.(reading, at)) ?? [char, at + 1]
    if (typeof found === 'string') plain.push(found)
    else {
      endText()
      nodes.push(found)
    }
    from = end
  }
  endText()
  return nodes
}
