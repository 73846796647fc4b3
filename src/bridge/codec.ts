import { fromBase64, toBase64 } from './bytes.ts'

/** Stands before texts that hold marks; no JSON text begins with it, so plain ones need no second look. */
const MARKED = '~'
/** A record with this key is a mark: its value names what the record stands for. */
const MARK = '$'

type Mark =
  | { [MARK]: 'undefined' }
  | { [MARK]: 'number'; value: string }
  | { [MARK]: 'bytes' | 'buffer'; value: string }
  /** A record that has the mark's key itself. */
  | { [MARK]: 'record'; value: Record<string, unknown> }

/** Text of a value on its way between page and main process: JSON that also keeps bytes and `undefined`. */
export function encodeValue(value: unknown): string {
  return isPlain(value) ? JSON.stringify(value) : MARKED + JSON.stringify(mark(value))
}

export function decodeValue(text: string): unknown {
  return text.startsWith(MARKED) ? unmark(JSON.parse(text.slice(MARKED.length))) : JSON.parse(text)
}

/** Whether JSON alone keeps the value. */
function isPlain(value: unknown): boolean {
  if (typeof value === 'string' || typeof value === 'boolean' || value === null) return true
  if (typeof value === 'number') return Number.isFinite(value)
  if (typeof value !== 'object' || isBytes(value)) return false
  if (Array.isArray(value)) return value.every(isPlain)
  for (const key in value) if (!isPlain((value as Record<string, unknown>)[key])) return false
  return true
}

function isBytes(value: object): value is ArrayBuffer | ArrayBufferView {
  return value instanceof ArrayBuffer || ArrayBuffer.isView(value)
}

function mark(value: unknown): unknown {
  if (value === undefined) return { [MARK]: 'undefined' } satisfies Mark
  if (typeof value === 'number' && !Number.isFinite(value))
    return { [MARK]: 'number', value: String(value) } satisfies Mark
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof ArrayBuffer) return { [MARK]: 'buffer', value: toBase64(new Uint8Array(value)) } satisfies Mark
  if (ArrayBuffer.isView(value)) {
    const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
    return { [MARK]: 'bytes', value: toBase64(bytes) } satisfies Mark
  }
  if (Array.isArray(value)) return Array.from(value, mark)
  if ('toJSON' in value) return value
  const record = Object.fromEntries(Object.entries(value).map(([key, field]) => [key, mark(field)]))
  return MARK in record ? ({ [MARK]: 'record', value: record } satisfies Mark) : record
}

/** Works in place: the parsed value belongs to nobody else. */
function unmark(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (!Array.isArray(value) && MARK in value) return meaning(value as Mark)
  return unmarkFields(value as Record<string, unknown>)
}

function meaning(marked: Mark): unknown {
  switch (marked[MARK]) {
    case 'undefined':
      return undefined
    case 'number':
      return Number(marked.value)
    case 'bytes':
      return fromBase64(marked.value)
    case 'buffer':
      return fromBase64(marked.value).buffer
    case 'record':
      return unmarkFields(marked.value)
  }
}

function unmarkFields(record: Record<string, unknown>): Record<string, unknown> {
  for (const key of Object.keys(record)) record[key] = unmark(record[key])
  return record
}
