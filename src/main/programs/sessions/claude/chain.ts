// A transcript is a tree: every record names its parent, and a prompt that was edited leaves a dead branch behind.

import { forEachPaced } from '#main/base/timing'
import type { CanonBlock } from '#shared/programs/canon'
import type { Json } from '../fields.ts'

/** A record of the user or the model. */
export interface Spoken {
  type: 'user' | 'assistant'
  /** empty when it has none */
  uuid: string
  /** shared by the records of one answer; empty when it has none */
  messageId: string
  time?: number
  blocks: CanonBlock[]
  raw?: Json
}

export interface Tree {
  /** in the order of the file */
  spoken: Spoken[]
  byUuid: Map<string, Spoken>
  /** of records of every type */
  parents: Map<string, string>
  /** the records that a compaction kept, by the record after which they belong */
  preserved: Map<string, string[]>
}

/** The records of one message: an answer is recorded block by block. */
export type Group = [Spoken, ...Spoken[]]

const callIds = ({ blocks }: Spoken, type: 'tool_call' | 'tool_result'): string[] =>
  blocks.flatMap((block) => (block.type === type ? [block.callId] : []))

function* wayBack(last: string | undefined, parents: Tree['parents'], walked: Set<string>): Generator<string> {
  for (let uuid = last; uuid && !walked.has(uuid); uuid = parents.get(uuid)) {
    walked.add(uuid)
    yield uuid
  }
}

/**
 * The result of each of several calls in one answer hangs on the record of its own call, so the way back from the last
 * record meets only one of them. Claude Code sends them all to the model.
 */
async function withParallelCalls(chain: Spoken[], beside: readonly Spoken[]): Promise<Spoken[]> {
  const strayParts = new Map<string, Spoken[]>()
  const strayResults = new Map<string, Spoken>()
  await forEachPaced(beside, (record) => {
    const { type, messageId } = record
    if (type === 'assistant' && messageId) strayParts.set(messageId, [...(strayParts.get(messageId) ?? []), record])
    for (const callId of callIds(record, 'tool_result')) strayResults.set(callId, record)
  })
  const answers = new Map<string, Spoken[]>()
  await forEachPaced(chain, (record) => {
    const { type, messageId } = record
    if (type === 'assistant' && messageId) answers.set(messageId, [...(answers.get(messageId) ?? []), record])
    for (const callId of callIds(record, 'tool_result')) strayResults.delete(callId)
  })
  const whole: Spoken[] = []
  await forEachPaced(chain, (record) => {
    whole.push(record)
    const answer = answers.get(record.messageId)
    if (answer?.at(-1) !== record) return
    const parts = strayParts.get(record.messageId) ?? []
    const calls = [...answer, ...parts].flatMap((part) => callIds(part, 'tool_call'))
    whole.push(...parts, ...new Set(calls.flatMap((callId) => strayResults.get(callId) ?? [])))
  })
  return whole
}

/** The conversation as it stands at the last record; nothing when no record has an id. Re-links `parents`. */
export async function chainOf({ spoken, byUuid, parents, preserved }: Tree): Promise<Spoken[]> {
  for (const [anchor, uuids] of preserved) {
    for (const [at, uuid] of uuids.entries()) parents.set(uuid, uuids[at - 1] ?? anchor)
  }
  const walked = new Set<string>()
  const backwards: string[] = []
  await forEachPaced(wayBack(spoken.findLast(({ uuid }) => uuid)?.uuid, parents, walked), (uuid) => {
    backwards.push(uuid)
  })

  const chain: Spoken[] = []
  await forEachPaced(backwards.reverse(), (uuid) => {
    const kept = preserved.get(uuid) ?? []
    // Where the way comes through some of them, the user has gone back to before the others.
    const others = kept.some((each) => walked.has(each)) ? [] : kept
    for (const each of [uuid, ...others]) {
      const record = byUuid.get(each)
      walked.add(each)
      if (record) chain.push(record)
    }
  })
  if (chain.length === spoken.length) return chain

  const beside: Spoken[] = []
  await forEachPaced(byUuid.values(), (record) => walked.has(record.uuid) || beside.push(record))
  return withParallelCalls(chain, beside)
}

export function* groupsOf(chain: readonly Spoken[]): Generator<Group> {
  let group: Group | undefined
  for (const record of chain) {
    if (group && record.messageId && group[0].messageId === record.messageId && group[0].type === record.type) {
      group.push(record)
    } else {
      if (group) yield group
      group = [record]
    }
  }
  if (group) yield group
}
