export type Emphasis = 'strong' | 'em' | 'del'

export type Inline =
  | { kind: 'text' | 'code'; text: string }
  | { kind: 'link'; href: string; children: Inline[] }
  | { kind: Emphasis; children: Inline[] }
  | { kind: 'br' }

/** What may begin or end emphasis, and else is text. */
interface Delimiters {
  kind: 'delimiters'
  text: string
  opens: boolean
  closes: boolean
}

type Part = Inline | Delimiters

/** Openers that wait for their closers. Older ones stay text: so emphasis nests only so deep, and no search is long. */
const MAX_OPEN = 8

const EMPHASIS: Partial<Record<string, Emphasis>> = { '**': 'strong', __: 'strong', '~~': 'del', '*': 'em', _: 'em' }

const MARKUP = /[`[\]*_~\n\\]|https?:\/\/|www\./g
const BACKTICKS = /`+/g
const DELIMITERS = /([*_~])\1*/y
/** Pairs of parentheses belong to a target: folders and articles have them in their names. */
const TARGET = /\((?:<([^<>\n]*)>|((?:\([^\s()]*\)|[^\s)])*))(?:\s+"[^"]*")?\)/y
const ADDRESS_CHARACTER = /(?!\*\*)[^\s<>()[\]{}"'`«»“”„]/.source
const ADDRESS = new RegExp(`(https?://|www\\.)(?:${ADDRESS_CHARACTER}|\\(${ADDRESS_CHARACTER}*\\))*`, 'y')
const NOT_SPACE = /\S*/y
const ESCAPED = /[\\`*_{}[\]()#+\-.!|>~]/

interface Reading {
  text: string
  parts: Part[]
  /** Where a link may begin among the parts. */
  labels: number[]
  /** No link has its target before this place: each of them would else be searched for to its end. */
  targetsFrom: number
}

/** What stands at a place, and where it ends. A string is plain text. */
type Match = [found: Part | string, end: number] | undefined

function execAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at
  return pattern.exec(text)
}

const isSpace = (char = ' '): boolean => /\s/.test(char)
/** Accents may be characters of their own: files of a Mac have them in their names. */
const isWord = (char = ' '): boolean => /[\p{L}\p{M}\p{N}]/u.test(char)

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

function beginLabel({ parts, labels }: Reading, at: number): Match {
  labels.push(parts.length)
  return ['[', at + 1]
}

/** An address in a link's label is a part of that link. */
const withoutLinks = (nodes: Inline[]): Inline[] =>
  nodes.flatMap((node) => {
    if (!('children' in node)) return node
    return node.kind === 'link' ? node.children : { ...node, children: withoutLinks(node.children) }
  })

function matchLink(reading: Reading, at: number): Match {
  const { text, parts, labels, targetsFrom } = reading
  const start = labels.pop()
  const from = at + 1
  if (start === undefined || text[from] !== '(' || from < targetsFrom) return undefined
  const target = execAt(TARGET, text, from)
  if (!target) {
    reading.targetsFrom = from + execAt(NOT_SPACE, text, from)![0].length
    return undefined
  }
  // No link holds another.
  labels.length = 0
  const [, ...label] = parts.splice(start)
  const href = target[1] ?? target[2]!
  return [{ kind: 'link', href, children: withoutLinks(withEmphasis(label)) }, from + target[0].length]
}

function matchAddress({ text }: Reading, at: number): Match {
  const [run, prefix = ''] = execAt(ADDRESS, text, at)!
  let size = run.length
  while ('.,;:!?…*_~'.includes(run.charAt(size - 1))) size--
  if (size <= prefix.length) return undefined
  const shown = run.slice(0, size)
  const href = prefix === 'www.' ? `https://${shown}` : shown
  return [{ kind: 'link', href, children: [{ kind: 'text', text: shown }] }, at + size]
}

/**
 * Whether delimiters can stand for what is on their inner side. Within a word "_" is a part of its name, and "*" before a
 * sign one of a pattern: `test*.ts`.
 */
function clings(delimiters: string, inner: string | undefined, outer: string | undefined): boolean {
  if (isSpace(inner)) return false
  return !isWord(outer) || (!delimiters.startsWith('_') && (delimiters.length > 1 || isWord(inner)))
}

function matchDelimiters({ text }: Reading, at: number): Match {
  const delimiters = execAt(DELIMITERS, text, at)![0]
  const end = at + delimiters.length
  if (delimiters.startsWith('~') ? delimiters.length !== 2 : delimiters.length > 3) return [delimiters, end]
  const [before, after] = [text[at - 1], text[end]]
  const opens = clings(delimiters, after, before)
  return [{ kind: 'delimiters', text: delimiters, opens, closes: clings(delimiters, before, after) }, end]
}

/** Takes the mark of a hard break off the text before a line feed. */
function matchBreak({ parts }: Reading, at: number): Match {
  const last = parts.at(-1)
  if (last?.kind !== 'text') return undefined
  const mark = ['  ', '\\'].find((end) => last.text.endsWith(end))
  if (!mark) return undefined
  last.text = last.text.slice(0, -mark.length)
  return [{ kind: 'br' }, at + 1]
}

function matchEscape({ text }: Reading, at: number): Match {
  const next = text.charAt(at + 1)
  return ESCAPED.test(next) ? [next, at + 2] : undefined
}

/** By the first character of what `MARKUP` found. */
const RULES: Partial<Record<string, (reading: Reading, at: number) => Match>> = {
  '`': matchCode,
  '[': beginLabel,
  ']': matchLink,
  h: matchAddress,
  w: matchAddress,
  '*': matchDelimiters,
  _: matchDelimiters,
  '~': matchDelimiters,
  '\n': matchBreak,
  '\\': matchEscape,
}

function joined(nodes: readonly Inline[]): Inline[] {
  const result: Inline[] = []
  for (const node of nodes) {
    const last = result.at(-1)
    if (node.kind !== 'text') result.push(node)
    else if (last?.kind === 'text') last.text += node.text
    else if (node.text) result.push(node)
  }
  return result
}

/** Each closer ends what the nearest fitting opener began. */
function withEmphasis(parts: readonly Part[]): Inline[] {
  const nodes: Inline[] = []
  const openers: { text: string; at: number }[] = []

  function open(text: string) {
    if (text) openers.push({ text, at: nodes.length })
    if (openers.length > MAX_OPEN) openers.shift()
    nodes.push({ kind: 'text', text })
  }

  /** Gives back what is left of the delimiters. */
  function close(text: string): string {
    // "*" is no half of "**": patterns of paths have both in them.
    const found = openers.findLastIndex(
      (opener) => opener.text[0] === text[0] && opener.text.length + text.length !== 3,
    )
    const opener = openers[found]
    if (!opener) return text
    openers.length = found
    const [, ...children] = nodes.splice(opener.at)
    const size = Math.min(opener.text.length, text.length) % 2 || 2
    open(opener.text.slice(size))
    nodes.push({ kind: EMPHASIS[text.slice(0, size)]!, children: joined(children) })
    return close(text.slice(size))
  }

  for (const part of parts) {
    if (part.kind !== 'delimiters') nodes.push(part)
    else {
      const rest = part.closes ? close(part.text) : part.text
      if (part.opens) open(rest)
      else nodes.push({ kind: 'text', text: rest })
    }
  }
  return joined(nodes)
}

export function parseInline(text: string): Inline[] {
  const reading: Reading = { text, parts: [], labels: [], targetsFrom: 0 }
  for (let from = 0; from < text.length; ) {
    const at = execAt(MARKUP, text, from)?.index ?? text.length
    if (at > from) reading.parts.push({ kind: 'text', text: text.slice(from, at) })
    const char = text.charAt(at)
    const [found, end] = RULES[char]?.(reading, at) ?? [char, at + 1]
    reading.parts.push(typeof found === 'string' ? { kind: 'text', text: found } : found)
    from = end
  }
  return withEmphasis(reading.parts)
}
