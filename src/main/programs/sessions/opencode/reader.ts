import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { forEachPaced } from '#main/base/timing'
import { idOrNothing, isRecord, objectOrEmpty, onlyObjects, textOnly, textOrEmpty } from '#shared/base'
import {
  blocksText,
  type CanonBlock,
  type CanonMessage,
  type CanonSession,
  newConversationId,
  YELTO_SESSION_SCHEMA,
} from '#shared/programs/canon'
import { type Json, known, Tally, timeOrNothing } from '../fields.ts'
import { pendingOf, readMessage, roleOf } from '../messages.ts'
import type { SessionAdapter } from '../types.ts'
import { attachmentOf, partsToBlocks } from './blocks.ts'
import { folderOf } from './listing.ts'
import { checkedSessionId, commandName, failureOf, findOpencode, jsonOf } from './program.ts'
import { IO_TIMEOUT_MS, NoAnswerInTime } from './run.ts'
import { NO_VERSION } from './version.ts'

function flatBlocks({ type, content, text, files }: Json, key: string): CanonBlock[] {
  if (type === 'assistant') return partsToBlocks(content, 2, key)
  const words = textOrEmpty(text)
  return [...(words ? [{ type: 'text' as const, text: words }] : []), ...onlyObjects(files).map(attachmentOf)]
}

/**
 * The first message that "/undo" has taken back. It and all behind it stay in the session until the user's next prompt,
 * with which OpenCode removes them.
 */
const takenBackFrom = (info: Json): string | undefined => idOrNothing(objectOrEmpty(info.revert).messageID)

function standing(entries: readonly Json[], takenBack: string | undefined): readonly Json[] {
  const at = takenBack ? entries.findIndex(({ id, info }) => (objectOrEmpty(info).id ?? id) === takenBack) : -1
  return at < 0 ? entries : entries.slice(0, at)
}

/** 1.x gives a message as its record and its parts, 2.x as one flat record, among records of other types. */
async function messagesOf(entries: readonly Json[], sessionId: string) {
  const messages: CanonMessage[] = []
  const dropped: string[] = []
  const skipped = new Tally()
  await forEachPaced(entries, (entry) => {
    const flat = !isRecord(entry.info) && typeof entry.type === 'string'
    const record = flat ? entry : objectOrEmpty(entry.info)
    const role = flat ? record.type : record.role
    if (role !== 'user' && role !== 'assistant') {
      if (flat && role !== 'idle') skipped.add(idOrNothing(role) ?? 'record')
      return
    }
    const seq = messages.length
    const nativeId = idOrNothing(record.id)
    const key = nativeId ?? `#${seq}`
    const blocks = flat ? flatBlocks(entry, key) : partsToBlocks(entry.parts, 1, key)
    const unknown = blocks.filter(({ type }) => type === 'raw').length
    if (unknown > 0) dropped.push(`opencode-parts:${unknown}`)
    const origin = { provider: 'opencode' as const, sessionId: textOnly(record.sessionID) ?? sessionId, nativeId }
    messages.push(
      readMessage({
        role: roleOf(role, blocks),
        seq,
        ts: timeOrNothing(objectOrEmpty(record.time).created),
        blocks,
        origin,
      }),
    )
  })
  return { messages, dropped: [...dropped, ...skipped.dropped('opencode-')] }
}

export async function parseExport(document: unknown, fallbackCwd: string): Promise<CanonSession> {
  const root = objectOrEmpty(document)
  const info = objectOrEmpty(root.info)
  const [model, time, metadata] = [objectOrEmpty(info.model), objectOrEmpty(info.time), objectOrEmpty(info.metadata)]
  const sessionId = textOrEmpty(info.id)
  const { messages, dropped } = await messagesOf(standing(onlyObjects(root.messages), takenBackFrom(info)), sessionId)
  const own = { slug: idOrNothing(info.slug), projectID: idOrNothing(info.projectID), agent: idOrNothing(info.agent) }
  return {
    schema: YELTO_SESSION_SCHEMA,
    conversationId: idOrNothing(metadata.yelto_conversation_id) ?? newConversationId(),
    meta: known({
      sourceProvider: 'opencode',
      sourceSessionId: sessionId,
      cwd: folderOf(info) ?? fallbackCwd,
      title: textOrEmpty(info.title),
      model: idOrNothing(model.id) ?? idOrNothing(model.modelID),
      modelProvider: idOrNothing(model.providerID),
      cliVersion: info.version === NO_VERSION ? undefined : idOrNothing(info.version),
      createdAt: timeOrNothing(time.created),
      updatedAt: timeOrNothing(time.updated) ?? Date.now(),
      extra: { opencode: { ...known(own), metadata } },
    }),
    messages,
    pending: await pendingOf(messages, { preview: (call) => blocksText([call]) }),
    report: { warnings: [], dropped, truncated: [] },
  }
}

export const readOpencodeSession: SessionAdapter['read'] = async (ref, ctx) => {
  // Its project may have been moved, or was the copy of a closed pane. The program finds the session from anywhere.
  const cwd = existsSync(ctx.cwd) ? ctx.cwd : homedir()
  const opencode = await findOpencode({ ...ctx, cwd })
  if (!opencode) throw new Error('opencode не найден в PATH — прочитать сессию нечем')
  const id = checkedSessionId(ref.sessionId)
  const answer = await opencode.run(['export', id], ['session', 'export', '--standalone', id], IO_TIMEOUT_MS)
  if (answer.code !== 0) {
    throw new (answer.late ? NoAnswerInTime : Error)(`${commandName(opencode, 'export')} ${failureOf(answer)}`)
  }
  const document = await jsonOf(answer, 'opencode export')
  const session = await parseExport(document, ref.cwd || ctx.cwd)
  const { messages, meta } = session
  const lastNativeId = messages.at(-1)?.origin.nativeId
  const takesNoMore = takenBackFrom(objectOrEmpty(objectOrEmpty(document).info)) !== undefined
  return { session, cursor: known({ lines: messages.length, lastNativeId, mtime: meta.updatedAt }), takesNoMore }
}
