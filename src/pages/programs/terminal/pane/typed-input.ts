import { foldSpaces } from '#shared/base'
import { PASTE_END, PASTE_START } from './paste.ts'

/** What was typed into a pane whose program can't take it yet. */
export interface TypedState {
  draft: string
  /** Lines sent with Enter, oldest first. */
  submitted: string[]
}

export const emptyTyped = (): TypedState => ({ draft: '', submitted: [] })

/** One whole escape sequence, also one cut off by the end of the data. */
const ESC_SEQ = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][\s\S]*?(?:\x07|\x1b\\|$)|P[\s\S]*?(?:\x1b\\|$)|O[\s\S]|[\s\S])?/
const ESC_SEQ_HERE = new RegExp(ESC_SEQ, 'y')
const ESC_SEQS = new RegExp(ESC_SEQ, 'g')

const dropLastChar = (text: string): string => text.replace(/[\s\S]$/u, '')

function enter({ draft, submitted }: TypedState): TypedState {
  // A backslash at the end continues the line, as in the agent programs.
  if (draft.endsWith('\\')) return { draft: `${draft.slice(0, -1)}\n`, submitted }
  return { draft: '', submitted: draft.trim() ? [...submitted, draft] : submitted }
}

function typeChar(state: TypedState, char: string): TypedState {
  const { draft, submitted } = state
  switch (char) {
    case '\r':
      return enter(state)
    case '\x7f':
    case '\b':
      return { draft: dropLastChar(draft), submitted }
    case '\x15':
      return { draft: '', submitted }
    case '\x17':
      return { draft: draft.replace(/\S*\s*$/, ''), submitted }
    default:
      return char === '\n' || char >= ' ' ? { draft: draft + char, submitted } : state
  }
}

/** The state after some typed data, with the editing keys that agent programs and shells share. */
export function feedTyped(state: TypedState, data: string): TypedState {
  let next = state
  for (let at = 0; at < data.length; ) {
    if (data.startsWith(PASTE_START, at)) {
      const from = at + PASTE_START.length
      const end = data.indexOf(PASTE_END, from)
      const pasted = data.slice(from, end < 0 ? undefined : end).replace(/\r\n?/g, '\n')
      next = { draft: next.draft + pasted, submitted: next.submitted }
      at = end < 0 ? data.length : end + PASTE_END.length
    } else if (data.startsWith('\x1b\r', at)) {
      next = typeChar(next, '\n')
      at += 2
    } else if (data[at] === '\x1b') {
      ESC_SEQ_HERE.lastIndex = at
      at += ESC_SEQ_HERE.exec(data)?.[0].length ?? 1
    } else {
      next = typeChar(next, data[at] ?? '')
      at++
    }
  }
  return next
}

/** Whether the data types anything; keys that only move or interrupt wake no pane. */
export const wakesPane = (data: string): boolean =>
  /[^\x00-\x1f\x7f]/.test(data.replaceAll(PASTE_START, '').replaceAll(PASTE_END, '').replace(ESC_SEQS, ''))

/** Arrows, Esc, Tab and the like: they answer what a program shows, and nobody types them ahead. */
export const isBareKey = (data: string): boolean => /^(?:\t|\x1b(?:\[[\d;]*[A-Z~]|O[A-Z])?)$/.test(data)

const PREVIEW_CHARS = 60

/** Submitted lines and draft in one line; of a long one the end, where the user types. */
export function typedPreview({ submitted, draft }: TypedState): string {
  const text = foldSpaces([...submitted, draft].filter((line) => line.trim()).join(' ⏎ '))
  return text.length > PREVIEW_CHARS ? `…${text.slice(1 - PREVIEW_CHARS)}` : text
}
