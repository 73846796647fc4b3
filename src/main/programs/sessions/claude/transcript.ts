import {
  idOrNothing,
  isRecord,
  objectOrEmpty,
  onlyObjects,
  onlyTexts,
  parsedOrNothing,
  textOrEmpty,
} from '#shared/base'
import { type Json, Tally } from '../fields.ts'
import { isoMs } from '../scan.ts'
import { blocksFromContent, userBlocks } from './blocks.ts'
import type { Spoken, Tree } from './chain.ts'
import { isClaudeRecord, isInterruption, isLocalCommand, typedCommand, unwrapped } from './user-words.ts'

/** What one pass over a transcript's lines gathers. */
export interface Transcript extends Tree {
  /** of each the last that was recorded */
  facts: Partial<Record<(typeof FACTS)[number] | 'aiTitle' | 'mode' | 'model' | 'effort', string>>
  firstTime?: number
  lastTime?: number
  /** prompts that were typed during a turn and not taken up */
  queue: string[]
  /** the one that was taken out of the queue last */
  unqueued?: string
  /** the user has typed a prompt that did not wait: whatever had waited before is forgotten */
  isQueueKnown?: boolean
  leftOut: Tally
  /** where the conversation went on from at each compaction, by its record */
  compacted: Map<string, string>
}

/** What stands in our records in the place of the program's version. */
export const OWN_VERSION = 'yelto'

const FACTS = ['cwd', 'version', 'gitBranch', 'permissionMode'] as const

export const emptyTranscript = (): Transcript => ({
  spoken: [],
  byUuid: new Map(),
  parents: new Map(),
  preserved: new Map(),
  facts: {},
  queue: [],
  leftOut: new Tally(),
  compacted: new Map(),
})

function noteFact({ facts }: Transcript, name: keyof Transcript['facts'], record: Json) {
  facts[name] = idOrNothing(record[name]) ?? facts[name]
}

function noteQueue(transcript: Transcript, { operation, content }: Json) {
  const { queue } = transcript
  const text = textOrEmpty(content)
  if (operation === 'enqueue') {
    if (text) queue.push(text)
  } else if (text || operation === 'dequeue') {
    // "dequeue" does not repeat the prompt that it takes.
    transcript.unqueued = queue.splice(Math.max(0, queue.indexOf(text)), 1)[0]
  }
}

/** Prompts that wait go before any new one. Where the user types another, their program had ended and forgotten them. */
function forgetQueue(transcript: Transcript, blocks: Spoken['blocks']) {
  const { queue, unqueued } = transcript
  const text = blocks.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n')
  if (!text || isInterruption(text) || (unqueued && text.includes(unqueued))) return
  queue.length = 0
  transcript.isQueueKnown = true
}

function noteService(transcript: Transcript, record: Json) {
  const { type } = record
  transcript.leftOut.add(idOrNothing(type) ?? 'untyped')
  if (type === 'ai-title') noteFact(transcript, 'aiTitle', record)
  if (type === 'mode') noteFact(transcript, 'mode', record)
  if (type === 'queue-operation') noteQueue(transcript, record)
  if (type === 'system' && record.subtype === 'compact_boundary') {
    const { anchorUuid, uuids } = objectOrEmpty(objectOrEmpty(record.compactMetadata).preservedMessages)
    const anchor = idOrNothing(anchorUuid)
    const kept = onlyTexts(uuids).filter(Boolean)
    if (anchor && kept.length > 0) transcript.preserved.set(anchor, kept)
    // "Summarize up to here" names the record before those that it kept. The last of them may be recorded only after this.
    // "Summarize from here" keeps what comes before the summary, and names nothing of what that stands for.
    const last =
      anchor === record.uuid ? transcript.spoken.at(-1)?.uuid : kept.findLast((uuid) => transcript.parents.has(uuid))
    transcript.compacted.set(textOrEmpty(record.uuid), last ?? textOrEmpty(record.logicalParentUuid))
  }
}

/** Who says a record; nobody a service record. */
export function speakerOf(record: Json): Spoken['type'] | undefined {
  const { type } = record
  return type === 'user' || type === 'assistant' ? type : isTakenUp(record) ? 'user' : undefined
}

/** A prompt that was typed during a turn and taken up in it, so that no record of the user's has it. */
function isTakenUp({ type, attachment }: Json): boolean {
  const { type: kind, commandMode = 'prompt', origin } = objectOrEmpty(attachment)
  const byHuman = !isRecord(origin) || origin.kind === 'human'
  return type === 'attachment' && kind === 'queued_command' && commandMode === 'prompt' && byHuman
}

const messageOf = (record: Json): Json =>
  isTakenUp(record) ? { content: objectOrEmpty(record.attachment).prompt } : objectOrEmpty(record.message)

/** What the user asks in a record; nothing where he doesn't speak, or Claude Code does in his name. */
export function claudeRequest(record: Json): string {
  const { isMeta, isSidechain, isCompactSummary } = record
  if (speakerOf(record) !== 'user' || [isMeta, isSidechain, isCompactSummary].includes(true)) return ''
  const { content } = messageOf(record)
  const texts = typeof content === 'string' ? [content] : onlyObjects(content).map(({ text }) => text)
  return texts
    .map((text) => textOrEmpty(typedCommand(text)))
    .map((text) => (isClaudeRecord(text) ? '' : unwrapped(text).trim()))
    .filter(Boolean)
    .join(' ')
}

export function noteLine(transcript: Transcript, record: unknown, keepRaw: boolean) {
  if (!isRecord(record)) return transcript.leftOut.add('unparsable')
  const type = speakerOf(record)
  const uuid = textOrEmpty(record.uuid)
  const parent = textOrEmpty(record.parentUuid)
  if (uuid && parent) transcript.parents.set(uuid, parent)
  const time = isoMs(record.timestamp)
  transcript.firstTime ??= time
  transcript.lastTime = time ?? transcript.lastTime
  for (const name of FACTS) if (record[name] !== OWN_VERSION) noteFact(transcript, name, record)

  if (!type) return noteService(transcript, record)
  if (record.isMeta === true) return transcript.leftOut.add('isMeta')
  if (record.isSidechain === true) return transcript.leftOut.add('sidechain-record')
  const message = messageOf(record)
  if (type === 'assistant') {
    noteFact(transcript, 'model', message)
    noteFact(transcript, 'effort', record)
  }
  if (type === 'user' && isLocalCommand(message.content)) return transcript.leftOut.add('local-command')
  const blocks = type === 'user' ? userBlocks(message.content) : blocksFromContent(message.content)
  if (record.type === 'user' && record.isCompactSummary !== true) forgetQueue(transcript, blocks)
  const raw = keepRaw ? record : undefined
  const spoken: Spoken = { type, uuid, messageId: textOrEmpty(message.id), time, blocks, raw }
  transcript.spoken.push(spoken)
  if (uuid) transcript.byUuid.set(uuid, spoken)
}

/** Tool results are most of a long turn, and say nothing of what waits. */
const mayTellOfQueue = (line: string): boolean =>
  /"type":"(?:queue-operation|user)"/.test(line) && !line.includes('"type":"tool_result"')

/**
 * What the user has sent during the turn and Claude Code has not taken up, by the end of the session's file. Nothing when
 * more of the file is needed: something may have begun to wait before.
 */
export function queuedClaudePrompts(tail: string, isCut: boolean): string[] | undefined {
  const transcript = emptyTranscript()
  // The first line of a tail is cut.
  for (const line of tail.split('\n')) if (mayTellOfQueue(line)) noteLine(transcript, parsedOrNothing(line), false)
  if (isCut && !transcript.isQueueKnown) return undefined
  return transcript.queue.filter((text) => !isClaudeRecord(text)).map(unwrapped)
}
