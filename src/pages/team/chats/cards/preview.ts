import { asWritten, inWrittenOrder, textOrEmpty } from '#shared/base'

type Input = Record<string, unknown>

const MAX_LENGTH = 1200
const MAX_VALUES = 4

/** A file's content is too long for a line, and ids tell the user nothing. */
const NOT_SHOWN = ['content', 'threadId', 'turnId', 'itemId']

/** Codex names a request by its method, of which only the middle is the tool. */
export const toolLabel = (toolName: string): string => toolName.replace(/^item\/(\w+)\/requestApproval$/, '$1')

function clip(value: unknown, lines: number): string {
  const first = textOrEmpty(value).split('\n', lines + 1)
  return (first.length > lines ? first.with(-1, '…') : first).join('\n').slice(0, MAX_LENGTH)
}

/** Never cut: the user allows all of it. */
const command = (input: Input) => asWritten(textOrEmpty(input.command))

function edit(input: Input): string {
  const [before, after] = [clip(input.old_string, 6), clip(input.new_string, 6)]
  return before || after ? `− ${before}\n+ ${after}` : ''
}

type Previews = ReadonlyMap<string, (input: Input) => string>

/** All that counts of the input. */
const WHOLE: Previews = new Map([
  ['bash', command],
  ['powershell', command],
  ['commandexecution', command],
  ['permissions', (input) => JSON.stringify(input.permissions, null, 2) ?? ''],
  ['webfetch', (input) => textOrEmpty(input.url)],
])
const BEGINNINGS: Previews = new Map([
  ['write', (input) => clip(input.content, 14)],
  ['edit', edit],
  ['multiedit', edit],
])

const firstValues = (input: Input): string =>
  Object.entries(input)
    .filter(([name, value]) => !NOT_SHOWN.includes(name) && typeof value === 'string')
    .slice(0, MAX_VALUES)
    .map(([name, value]) => `${name}: ${clip(value, 2)}`)
    .join('\n')

const keyOf = (toolName: string) => toolLabel(toolName).toLowerCase()

/** What a card shows of a tool's input; empty when there is nothing to show. */
export function previewInput(toolName: string, input: Input = {}): string {
  const key = keyOf(toolName)
  return inWrittenOrder((WHOLE.get(key) ?? BEGINNINGS.get(key) ?? firstValues)(input))
}

/** The whole input, when `shown` lacks a part of it: the user allows all of it. */
export function longerInput(toolName: string, input: Input = {}, shown: string): string {
  if (WHOLE.has(keyOf(toolName))) return ''
  const values = Object.entries(input).flatMap(([name, value]) => {
    const text = typeof value === 'string' ? value : (JSON.stringify(value, null, 2) ?? '')
    return text && value !== null && value !== false ? [{ name, text: inWrittenOrder(text) }] : []
  })
  return values.every(({ text }) => shown.includes(text))
    ? ''
    : values.map(({ name, text }) => `${name}: ${text}`).join('\n')
}
