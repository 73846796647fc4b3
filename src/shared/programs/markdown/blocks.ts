import { foldSpaces } from '#shared/base'
import { type Inline, parseInline } from './inline.ts'
import { fenceAfter, isBlank, linesOf } from './lines.ts'

export type Block =
  | { kind: 'p'; children: Inline[] }
  | { kind: 'h'; level: number; children: Inline[] }
  | { kind: 'code'; lang: string; text: string }
  | { kind: 'list'; ordered: boolean; start: number; items: Block[][] }
  | { kind: 'quote'; blocks: Block[] }
  | { kind: 'table'; head: Inline[][]; rows: Inline[][][] }
  | { kind: 'hr' }

/** Quotes and lists within each other. Deeper ones would have no width left, and stay text. */
const MAX_DEPTH = 12

const HEADING = /^(#{1,6})\s/
/** Only after a space: the one of "C#" is part of the heading. */
const CLOSING_HASHES = /(?:^|\s)#+$/
const HR = /^\s{0,3}([-*_])(?:\s*\1){2,}\s*$/
const QUOTE = /^\s{0,3}>\s?/
const CODE_OR_BAR = /(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)|\\?\|/g
const SEPARATOR_CELL = /^:?-+:?$/
const MARKER = /^(\s*)(?:[-*+]|(\d{1,9})[.)])\s+/

/** The block that begins at a line, and the first line after it. */
type Rule = (lines: readonly string[], at: number, depth: number) => [block: Block, end: number] | undefined

const leading = (line: string): number => line.length - line.trimStart().length
const outdent = (line: string, columns: number): string => line.slice(Math.min(leading(line), columns))

function endOfRun(lines: readonly string[], from: number, belongs: (line: string) => boolean): number {
  let end = from
  while (end < lines.length && belongs(lines[end]!)) end++
  return end
}

/** The cells of a table's line. A "|" in inline code or after a backslash cuts nothing. */
const splitRow = (line: string): string[] =>
  line
    .trim()
    .replace(/^\||(?<!\\)\|$/g, '')
    .replace(CODE_OR_BAR, (found) => (found === '|' ? '\n' : found.replaceAll('\\|', '|')))
    .split('\n')
    .map((cell) => cell.trim())

const code: Rule = (lines, at) => {
  const fence = fenceAfter(lines[at]!)
  if (!fence || !isBlank(fence.before)) return undefined
  const end = endOfRun(lines, at + 1, (line) => fenceAfter(line, fence) !== undefined)
  const text = lines.slice(at + 1, end).map((line) => outdent(line, fence.before.length))
  return [{ kind: 'code', lang: fence.lang, text: text.join('\n') }, end + 1]
}

const heading: Rule = (lines, at) => {
  const level = HEADING.exec(lines[at]!)?.[1]?.length
  if (!level) return undefined
  const text = lines[at]!.slice(level).trim().replace(CLOSING_HASHES, '').trimEnd()
  return [{ kind: 'h', level, children: parseInline(text) }, at + 1]
}

const rule: Rule = (lines, at) => (HR.test(lines[at]!) ? [{ kind: 'hr' }, at + 1] : undefined)

const quote: Rule = (lines, at, depth) => {
  if (depth >= MAX_DEPTH) return undefined
  const end = endOfRun(lines, at, (line) => QUOTE.test(line))
  if (end === at) return undefined
  const quoted = lines.slice(at, end).map((line) => line.replace(QUOTE, ''))
  return [{ kind: 'quote', blocks: parseBlocks(quoted, depth + 1) }, end]
}

const cellsOf = (line: string): Inline[][] => splitRow(line).map((cell) => parseInline(cell))

const table: Rule = (lines, at) => {
  if (!lines[at]!.includes('|')) return undefined
  if (!splitRow(lines[at + 1] ?? '').every((cell) => SEPARATOR_CELL.test(cell))) return undefined
  const end = endOfRun(lines, at + 2, (line) => line.includes('|'))
  return [{ kind: 'table', head: cellsOf(lines[at]!), rows: lines.slice(at + 2, end).map(cellsOf) }, end]
}

function markerOf(line = '') {
  const match = MARKER.exec(line)
  if (!match) return undefined
  const [{ length: column }, spaces = '', number] = match
  return { indent: spaces.length, column, ordered: !!number, number: Number(number ?? 1), text: line.slice(column) }
}

const list: Rule = (lines, at, depth) => {
  const first = markerOf(lines[at])
  if (!first || depth >= MAX_DEPTH) return undefined
  const { indent, ordered } = first
  const inBody = (index: number) => {
    const line = lines[index]!
    return leading(isBlank(line) ? (lines[index + 1] ?? '') : line) > indent
  }
  const items: Block[][] = []
  let end = at
  for (let item = markerOf(lines[end]); item?.indent === indent && item.ordered === ordered; ) {
    const start = end + 1
    let fence = fenceAfter(item.text)
    for (end = start; end < lines.length && (fence || inBody(end)); end++) fence = fenceAfter(lines[end]!, fence)
    const body = lines.slice(start, end)
    // Some indent less than the item's text is.
    const column = Math.min(item.column, leading(body.find((line) => !isBlank(line)) ?? ''))
    items.push(parseBlocks([item.text, ...body.map((line) => outdent(line, column))], depth + 1))
    item = markerOf(lines[end])
  }
  return [{ kind: 'list', ordered, start: first.number, items }, end]
}

/** The first that applies wins: "- - -" is a rule and no list. */
const RULES: readonly Rule[] = [code, heading, rule, quote, table, list]

function blockAt(lines: readonly string[], at: number, depth: number): ReturnType<Rule> {
  for (const read of RULES) {
    const found = read(lines, at, depth)
    if (found) return found
  }
  return undefined
}

function parseBlocks(lines: readonly string[], depth: number): Block[] {
  const blocks: Block[] = []
  let paragraph: string[] = []
  function endParagraph() {
    const text = paragraph.join('\n').trim()
    if (text) blocks.push({ kind: 'p', children: parseInline(text) })
    paragraph = []
  }

  for (let at = 0; at < lines.length; ) {
    const line = lines[at]!
    const blank = isBlank(line)
    const [block, end = at + 1] = (!blank && blockAt(lines, at, depth)) || []
    if (block || blank) endParagraph()
    else paragraph.push(line)
    if (block) blocks.push(block)
    at = end
  }
  endParagraph()
  return blocks
}

export const parseMarkdown = (text: string): Block[] => parseBlocks(linesOf(text), 0)

function inlineText(inline: Inline): string {
  if ('text' in inline) return inline.text
  return 'children' in inline ? inline.children.map(inlineText).join('') : ' '
}

function blockText(block: Block): string {
  switch (block.kind) {
    case 'code':
      return block.text
    case 'list':
      return block.items.flat().map(blockText).join(' ')
    case 'quote':
      return block.blocks.map(blockText).join(' ')
    case 'table':
      return [block.head, ...block.rows].flat(2).map(inlineText).join(' ')
    case 'hr':
      return ''
    default:
      return block.children.map(inlineText).join('')
  }
}

/** What a reader sees of a text, on one line: for places that have no room for its form. */
export const plainText = (text: string): string => foldSpaces(parseMarkdown(text).map(blockText).join(' '))
