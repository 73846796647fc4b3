import { fromBase64, toBase64 } from './bytes.ts'

/** Prefixes encoded values that contain marks. No JSON begins with it, so plain JSON is decoded in one pass. */
const MARKED = '~'
/** An object with this key is a mark: a placeholder for a value that JSON cannot hold. */
const MARK = '$'

/** From this length on a text may travel beside the JSON text, which spares it the escaping. */
const LONG_TEXT = 1_000

type Mark =
  | { [MARK]: 'undefined' }
  | { [MARK]: 'number'; value: string }
  | { [MARK]: 'bytes' | 'buffer'; value: string }
  /** The place of a long text in the list beside. */
  | { [MARK]: 'text'; value: number }
  /** An ordinary object that happens to have the mark's key. */
  | { [MARK]: 'record'; value: Record<string, unknown> }

/**
 * Text of a value on its way between page and main process: JSON that also keeps bytes and `undefined`.
 * Where long texts have a way of their own they are added to `beside`.
 */
export function encodeValue(value: unknown, beside?: string[]): string {
  return isPlain(value, beside ? LONG_TEXT : Number.POSITIVE_INFINITY)
    ? JSON.stringify(value)
    : MARKED + JSON.stringify(mark(value, beside))
}

export function decodeValue(text: string, beside: readonly string[] = []): unknown {
  return text.startsWith(MARKED) ? unmark(JSON.parse(text.slice(MARKED.length)), beside) : JSON.parse(text)
}

/** Whether JSON alone keeps the value, and no text in it is long. */
function isPlain(value: unknown, longText: number): boolean {
  if (typeof value === 'string') return value.length < longText
  if (typeof value === 'boolean' || value === null) return true
  if (typeof value === 'number') return Number.isFinite(value)
  if (typeof value !== 'object' || isBytes(value)) return false
  if (Array.isArray(value)) return value.every((item) => isPlain(item, longText))
  for (const key in value) if (!isPlain((value as Record<string, unknown>)[key], longText)) return false
  return true
}

function isBytes(value: object): value is ArrayBuffer | ArrayBufferView {
  return value instanceof ArrayBuffer || ArrayBuffer.isView(value)
}

function mark(value: unknown, beside?: string[]): unknown {
  if (typeof value === 'string') {
    if (!beside || value.length < LONG_TEXT) return value
    return { [MARK]: 'text', value: beside.push(value) - 1 } satisfies Mark
  }
  if (value === undefined) return { [MARK]: 'undefined' } satisfies Mark
  if (typeof value === 'number' && !Number.isFinite(value))
    return { [MARK]: 'number', value: String(value) } satisfies Mark
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof ArrayBuffer) return { [MARK]: 'buffer', value: toBase64(new Uint8Array(value)) } satisfies Mark
  if (ArrayBuffer.isView(value)) {
    const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
    return { [MARK]: 'bytes', value: toBase64(bytes) } satisfies Mark
  }
  if (Array.isArray(value)) return Array.from(value, (item) => mark(item, beside))
  if ('toJSON' in value) return value
  const record = Object.fromEntries(Object.entries(value).map(([key, field]) => [key, mark(field, beside)]))
  return MARK in record ? ({ [MARK]: 'record', value: record } satisfies Mark) : record
}

/** Works in place: the parsed value belongs to nobody else. */
function unmark(value: unknown, beside: readonly string[]): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (!Array.isArray(value) && MARK in value) return meaning(value as Mark, beside)
  return unmarkFields(value as Record<string, unknown>, beside)
}

function meaning(marked: Mark, beside: readonly string[]): unknown {
  switch (marked[MARK]) {
    case 'undefined':
      return undefined
    case 'number':
      return Number(marked.value)
    case 'text':
      return beside[marked.value]
    case 'bytes':
      return fromBase64(marked.value)
    case 'buffer':
      return fromBase64(marked.value).buffer
    case 'record':
      return unmarkFields(marked.value, beside)
  }
}

function unmarkFields(record: Record<string, unknown>, beside: readonly string[]): Record<string, unknown> {
  for (const key of Object.keys(record)) record[key] = unmark(record[key], beside)
  return record
}
