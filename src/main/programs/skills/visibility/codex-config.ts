// Codex keeps its switches in `[[skills.config]]` blocks of config.toml, the user's own file. They are edited line by
// line, so that every other line stays as it is, and the TOML parser checks each edit before it is written.

import { resolve } from 'node:path'
import { parse } from 'smol-toml'
import { isRecord, objectOrEmpty, onlyObjects, parsedOrNothing, textOnly } from '#shared/base'
import { pathKey, userMessage } from '#shared/platform'

interface SkillsConfigBlock {
  /** The line of its header, and the line after its last one. */
  start: number
  end: number
  /** The skill's file; none where Codex has noted a skill by its name. */
  path?: string
  enabledLine?: number
  enabled: boolean
}

interface CodexConfigDocument {
  /** Each with its own line end: a file may have both kinds. */
  written: string[]
  lines: string[]
  eol: string
  blocks: SkillsConfigBlock[]
}

const SKILL_HEADER = /^\s*\[\[skills\.config\]\]\s*(?:#.*)?$/
/** Codex notes folders by their paths, in which a bracket may stand. */
const TABLE_HEADER = /^\s*\[{1,2}(?:"(?:[^"\\]|\\.)*"|'[^']*'|[^\]"'])+\]{1,2}\s*(?:#.*)?$/
const BLANK_OR_COMMENT = /^\s*(?:#.*)?$/
const PATH = /^\s*path\s*=\s*(.*)$/
const NAME = /^\s*name\s*=/
const ENABLED = /^\s*enabled\s*=\s*([^\s#]*)\s*(?:#.*)?$/

const damaged = (key: string) => new Error(`В config.toml найден повреждённый блок [[skills.config]] (${key}).`)

/** A string on one line; nothing for any other value. */
function parseTomlString(value: string): string | undefined {
  const text = value.trim().replace(/\s+#.*$/, '')
  if (/^'.*'$/.test(text) && text.length > 1) return text.slice(1, -1)
  return /^".*"$/.test(text) ? textOnly(parsedOrNothing(text)) : undefined
}

function readBlock(lines: readonly string[], start: number, end: number): SkillsConfigBlock {
  const inside = Array.from({ length: end - start - 1 }, (_, at) => start + 1 + at)
  const paths = inside.flatMap((at) => PATH.exec(lines[at]!)?.[1] ?? [])
  const path = paths.length === 1 ? parseTomlString(paths[0]!) : undefined
  const isNamed = paths.length === 0 && inside.some((at) => NAME.test(lines[at]!))
  if (path === undefined && !isNamed) throw damaged('path')
  const [enabledLine, second] = inside.filter((at) => /^\s*enabled\s*=/.test(lines[at]!))
  const value = enabledLine === undefined ? 'true' : ENABLED.exec(lines[enabledLine]!)?.[1]
  if (second !== undefined || (value !== 'true' && value !== 'false')) throw damaged('enabled')
  return { start, end, path, enabledLine, enabled: value === 'true' }
}

/** Fails as a whole on one damaged block. */
function parseCodexDocument(text: string): CodexConfigDocument {
  const written = text.match(/[^\n]*\n|[^\n]+$/g) ?? []
  const lines = written.map((line) => line.replace(/\r?\n$/, ''))
  const blocks: SkillsConfigBlock[] = []
  for (const [start, line] of lines.entries()) {
    if (!SKILL_HEADER.test(line)) continue
    const next = lines.findIndex((other, at) => at > start && TABLE_HEADER.test(other))
    let end = next < 0 ? lines.length : next
    // Blank lines and comments at the end belong to what follows.
    while (end > start + 1 && BLANK_OR_COMMENT.test(lines[end - 1]!)) end--
    blocks.push(readBlock(lines, start, end))
  }
  return { written, lines, eol: text.includes('\r\n') ? '\r\n' : '\n', blocks }
}

function matchingBlock({ blocks }: CodexConfigDocument, skillFile: string): SkillsConfigBlock | undefined {
  const [block, another] = blocks.filter(({ path }) => path !== undefined && pathKey(path) === pathKey(skillFile))
  if (another) throw new Error('В config.toml найдено несколько настроек для одного скилла.')
  return block
}

function parsed(text: string, failure: string) {
  try {
    return parse(text)
  } catch (error) {
    throw new Error(`${failure}: ${userMessage(error)}`, { cause: error })
  }
}

/** The lines may be edited only where they say the same as the parser. */
function assertCodexToml(text: string, { blocks }: CodexConfigDocument): void {
  const { skills } = parsed(text, 'config.toml не разобрался, поправьте его вручную')
  const config = isRecord(skills) ? skills.config : undefined
  if (config === undefined) {
    if (blocks.length > 0) throw new Error('config.toml: [[skills.config]] разобрался неоднозначно.')
  } else if (!Array.isArray(config) || config.length !== blocks.length) {
    throw new Error(
      'В config.toml skills.config задан не блоками [[skills.config]] (например, инлайн-массивом). Измените его вручную.',
    )
  }
}

const BROKEN = 'Правка сломала бы config.toml, не записываю'

/** All that a text says but for the one skill. */
function besides(skillFile: string, text: string): string {
  const { skills, ...others } = parsed(text, BROKEN)
  const { config = [], ...rest } = objectOrEmpty(skills)
  const isAnother = ({ path }: Record<string, unknown>) =>
    typeof path !== 'string' || pathKey(path) !== pathKey(skillFile)
  return JSON.stringify([others, rest, Array.isArray(config) ? onlyObjects(config).filter(isAnother) : config])
}

interface Edit {
  /** The first line that is replaced, and how many are. */
  start: number
  count: number
  by?: readonly string[]
}

/** The edited text, once it is certain that the edit has changed nothing else. */
function editedText({ written, eol }: CodexConfigDocument, { start, count, by = [] }: Edit, skillFile: string): string {
  const withEnd = (line: string) => (line.endsWith('\n') ? line : line + eol)
  const edited = written
    .toSpliced(start, count, ...by)
    .map(withEnd)
    .join('')
  if (besides(skillFile, edited) !== besides(skillFile, written.join('')))
    throw new Error(`${BROKEN}: она задела бы другие настройки`)
  return edited
}

/** A "#" in a path would read as the start of a comment. */
const quotedPath = (path: string): string => JSON.stringify(resolve(path)).replaceAll('#', '\\u0023')

/** The skill files that Codex is told of, each with whether it may see the skill. */
export function codexSwitches(text: string): (skillFile: string) => boolean {
  const document = parseCodexDocument(text)
  return (skillFile) => matchingBlock(document, skillFile)?.enabled ?? true
}

/** The text of config.toml with the skill switched on or off. */
export function setCodexEnabled(text: string, skillFile: string, enabled: boolean): string {
  const document = parseCodexDocument(text)
  assertCodexToml(text, document)
  const { lines } = document
  const block = matchingBlock(document, skillFile)
  const change = (edit: Edit) => editedText(document, edit, skillFile)
  if (!block) {
    const gap = lines.at(-1)?.trim() ? [''] : []
    const by = [...gap, '[[skills.config]]', `path = ${quotedPath(skillFile)}`, `enabled = ${enabled}`]
    return change({ start: lines.length, count: 0, by })
  }
  const at = block.enabledLine
  if (at === undefined) return change({ start: block.end, count: 0, by: [`enabled = ${enabled}`] })
  const [, indent = '', comment = ''] = /^(\s*).*?(\s+#.*)?$/.exec(lines[at]!) ?? []
  return change({ start: at, count: 1, by: [`${indent}enabled = ${enabled}${comment}`] })
}

/** The text of config.toml without what it says of the skill. */
export function removeCodexOverride(text: string, skillFile: string): string {
  const document = parseCodexDocument(text)
  const block = matchingBlock(document, skillFile)
  if (!block) return text
  assertCodexToml(text, document)
  const { lines } = document
  const isBlank = (at: number) => lines[at]?.trim() === ''
  const start = isBlank(block.start - 1) ? block.start - 1 : block.start
  const end = start === block.start && isBlank(block.end) ? block.end + 1 : block.end
  return editedText(document, { start, count: end - start }, skillFile)
}
