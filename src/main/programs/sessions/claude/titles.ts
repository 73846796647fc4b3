// What the first and the last bytes of a transcript tell of its session.

import { idOrNothing, isRecord, objectOrEmpty, onlyObjects, parsedOrNothing, textOrEmpty } from '#shared/base'
import { asTitle, type Json, TITLE_SOURCE_LENGTH } from '../fields.ts'
import { fieldPrefix } from '../scan.ts'
import { EMPTY_USER_TEXT } from './user-words.ts'

export interface ClaudeNames {
  customTitle?: string
  agentName?: string
  aiTitle?: string
}

export interface ClaudeHead extends ClaudeNames {
  firstType?: string
  entrypoint?: string
  cwd?: string
  gitBranch?: string
  /** the first prompt that waited in the queue */
  queued?: string
  /** the first prompt */
  title?: string
}

const NAME_FIELDS = new Map<unknown, keyof ClaudeNames>([
  ['custom-title', 'customTitle'],
  ['agent-name', 'agentName'],
  ['ai-title', 'aiTitle'],
])

const PASTED = /<pasted_content\b[^>]*>([\s\S]*?)(?:<\/pasted_content\b[^>]*>|$)/g
const SERVICE = /<((?:command|local-command|bash)-[a-z-]+|system-reminder)>[\s\S]*?(?:<\/\1>|$)/g
const IMAGE_MARK = /\[Image #\d+\]/g

/** A title from the text of a user record, without what Claude Code put around the user's words. */
export function cleanClaudeTitle(recorded: string): string {
  const text = recorded.slice(0, TITLE_SOURCE_LENGTH)
  const words = asTitle(text.replace(PASTED, ' ').replace(SERVICE, ' ').replace(IMAGE_MARK, ' '))
  if (words && words !== EMPTY_USER_TEXT && !words.startsWith('<')) return words
  const [paste] = text.matchAll(PASTED)
  return paste ? asTitle(`Вставка: ${paste[1]}`) : ''
}

function noteName(names: ClaudeNames, record: Json) {
  const field = NAME_FIELDS.get(record.type)
  if (field) names[field] = idOrNothing(record[field]) ?? names[field]
}

function promptOf({ message }: Json): string {
  const { content } = objectOrEmpty(message)
  if (typeof content === 'string') return content
  return onlyObjects(content)
    .filter(({ type }) => type === 'text')
    .map(({ text }) => textOrEmpty(text))
    .join(' ')
}

function noteRecord(head: ClaudeHead, record: Json) {
  head.firstType ??= idOrNothing(record.type)
  for (const field of ['entrypoint', 'cwd', 'gitBranch'] as const) head[field] ??= idOrNothing(record[field])
  noteName(head, record)
  if (record.type === 'queue-operation') head.queued ??= cleanClaudeTitle(textOrEmpty(record.content)) || undefined
  if (record.type === 'user' && record.isMeta !== true) head.title ??= cleanClaudeTitle(promptOf(record)) || undefined
}

/** As much of a record as stands before the cut. */
function salvage(line: string): Json {
  const content = fieldPrefix(line, 'content')
  return {
    type: line.includes('"type":"user"') ? 'user' : /^\{"type":"([a-z-]+)"/.exec(line)?.[1],
    isMeta: line.includes('"isMeta":true'),
    entrypoint: fieldPrefix(line, 'entrypoint', 40),
    cwd: fieldPrefix(line, 'cwd', 1000),
    gitBranch: fieldPrefix(line, 'gitBranch', 200),
    content,
    // The output of a tool is the content of a user record too.
    message: line.includes('"type":"tool_result"') ? {} : { content: content || fieldPrefix(line, 'text') },
  }
}

export function parseClaudeHead(text: string): ClaudeHead {
  const head: ClaudeHead = {}
  for (const line of text.split('\n').filter((piece) => piece.trim())) {
    const record = parsedOrNothing(line)
    noteRecord(head, isRecord(record) ? record : salvage(line))
  }
  return head
}

export function tailTitles(text: string): ClaudeNames {
  const names: ClaudeNames = {}
  const lines = text.split('\n').filter((line) => line.includes('-title"') || line.includes('"agent-name"'))
  for (const record of onlyObjects(lines.map(parsedOrNothing))) noteName(names, record)
  return names
}
