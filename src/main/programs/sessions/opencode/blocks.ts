// The parts of a message in an export of 1.x, and the content of a record in one of 2.x.

import { idOrNothing, objectOrEmpty, onlyObjects, textOnly, textOrEmpty } from '#shared/base'
import type { AttachmentBlock, CanonBlock } from '#shared/programs/canon'
import { type Json, known } from '../fields.ts'

const ATTACHMENT_KINDS = [
  ['image/', 'image'],
  ['audio/', 'audio'],
  ['text/', 'file'],
  ['application/', 'file'],
] as const

const firstText = (...values: unknown[]): string | undefined => values.map(idOrNothing).find(Boolean)

/** 1.x has a pasted picture as a data address, 2.x its content and, in `source`, the file that it came from. */
function placeOf({ url, path, uri, data, source }: Json, mime = 'application/octet-stream') {
  const place = firstText(url, path, uri, objectOrEmpty(source).uri)
  const content = idOrNothing(data)
  if (content) return { path: place, url: `data:${mime};base64,${content}` }
  return place && /^(?:data|https?):/i.test(place) ? { url: place } : { path: place }
}

/** What 1.x notes beside that which was said: each step of an answer, the state of the files, who was mentioned. */
const MARKS: readonly unknown[] = ['step-start', 'step-finish', 'snapshot', 'patch', 'agent', 'retry']

export function attachmentOf(file: Json): CanonBlock {
  const mime = firstText(file.mime, file.mediaType)
  const name = firstText(file.filename, file.name)
  return known<AttachmentBlock>({
    type: 'attachment',
    kind: ATTACHMENT_KINDS.find(([start]) => mime?.startsWith(start))?.[1] ?? 'other',
    name,
    ...placeOf(file, mime),
    mime,
    placeholder: `[вложение: ${name ?? mime ?? 'файл'}]`,
  })
}

const errorText = (error: unknown): string => textOnly(error) ?? textOrEmpty(objectOrEmpty(error).message)

const contentText = (content: unknown): string =>
  onlyObjects(content)
    .filter(({ type }) => type === 'text' || typeof type !== 'string')
    .flatMap(({ text }) => idOrNothing(text) ?? [])
    .join('\n')

/** Where the versions keep what belongs to a tool's use. */
const TOOLS = {
  1: {
    callId: (part: Json) => firstText(part.callID, part.id),
    // A tool that failed has only the reason.
    result: ({ output, error }: Json) => textOnly(output) ?? (errorText(error) || JSON.stringify(output ?? '')),
  },
  2: {
    callId: (part: Json) => firstText(part.id, part.callID),
    result: ({ content, output, error }: Json) => contentText(content) || textOrEmpty(output) || errorText(error),
  },
}

function toolBlocks(part: Json, shape: 1 | 2, fallbackId: string): CanonBlock[] {
  const callId = TOOLS[shape].callId(part) ?? fallbackId
  const tool = { callId, nativeCallId: callId, name: firstText(part.name, part.tool) ?? 'tool' }
  const state = objectOrEmpty(part.state)
  const call: CanonBlock = { type: 'tool_call', ...tool, input: state.input }
  if (state.status !== 'completed' && state.status !== 'error') return [call]
  const text = TOOLS[shape].result(state)
  return [call, { type: 'tool_result', ...tool, text, ...(state.status === 'error' && { isError: true }) }]
}

const COMPACTED = 'OpenCode сжал контекст: дальше его сводка'

/** `key` names the message in the ids of calls that have none. */
export function partsToBlocks(parts: unknown, shape: 1 | 2, key: string): CanonBlock[] {
  return onlyObjects(parts).flatMap((part, at): CanonBlock[] => {
    const { type } = part
    if (MARKS.includes(type)) return []
    if (type === 'text') return part.ignored === true ? [] : [{ type, text: textOrEmpty(part.text) }]
    if (type === 'reasoning') return [{ type, text: textOrEmpty(part.text) }]
    if (type === 'file' && shape === 1) return [attachmentOf(part)]
    // A command of the user's that a sub-agent was to do.
    if (type === 'subtask') return [{ type: 'text', text: textOrEmpty(part.prompt) }]
    if (type === 'compaction') return [{ type: 'system_note', channel: 'other', text: COMPACTED }]
    if (type === 'tool') return toolBlocks(part, shape, `${key}#${at}`)
    return [{ type: 'raw', providerType: idOrNothing(type) ?? 'part', payload: part }]
  })
}
