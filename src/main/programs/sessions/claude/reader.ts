import { dirname, join } from 'node:path'
import { forEachPaced } from '#main/base/timing'
import { type CanonMessage, type CanonSession, newConversationId, YELTO_SESSION_SCHEMA } from '#shared/programs/canon'
import { cursorOf } from '../cursor.ts'
import { ifAnyKnown, known, Tally } from '../fields.ts'
import { pendingOf, readMessage, roleOf, titleFrom } from '../messages.ts'
import { readJsonLines } from '../stream/read-lines.ts'
import type { SessionAdapter } from '../types.ts'
import { chainOf, groupsOf, type Spoken, type Tree } from './chain.ts'
import { transcriptOf, transcriptsIn } from './listing.ts'
import { isSessionName, standardPath } from './project-key.ts'
import { cleanClaudeTitle } from './titles.ts'
import { emptyTranscript, noteLine, type Transcript } from './transcript.ts'

async function messagesOf(chain: Spoken[], { parents }: Transcript, sessionId: string): Promise<CanonMessage[]> {
  const messages: CanonMessage[] = []
  await forEachPaced(groupsOf(chain), (group) => {
    const { type, uuid, time, raw } = group[0]
    const blocks = group.flatMap(({ blocks }) => blocks)
    const lastId = group.at(-1)?.uuid
    messages.push(
      readMessage({
        role: roleOf(type, blocks),
        seq: messages.length,
        ts: group.at(-1)?.time ?? time,
        blocks,
        origin: {
          provider: 'claude',
          sessionId,
          nativeId: uuid || undefined,
          lastNativeId: lastId && lastId !== uuid ? lastId : undefined,
          nativeParentId: parents.get(uuid) ?? null,
          raw: raw && group.map((record) => record.raw),
        },
      }),
    )
  })
  return messages
}

/** The tree as if none of its compactions had cut it. */
function asBeforeCompactions({ parents, compacted, ...transcript }: Transcript): Tree {
  const whole = new Map(parents)
  for (const [uuid, parent] of compacted) if (uuid && parent) whole.set(uuid, parent)
  return { ...transcript, parents: whole, preserved: new Map() }
}

async function extraOf({ leftOut, facts }: Transcript, messages: readonly CanonMessage[]) {
  const counts = new Tally()
  await forEachPaced(messages, ({ blocks }) => {
    for (const block of blocks) {
      if (block.type === 'raw' && block.providerType !== 'claude:redacted_thinking') counts.add('unknownBlocks')
      if (block.type === 'attachment') counts.add('attachments')
    }
  })
  return ifAnyKnown({
    claudeService: ifAnyKnown(Object.fromEntries(leftOut)),
    mode: facts.mode,
    ...Object.fromEntries(counts),
  })
}

/** Always reads the whole file: any record may be the parent of the last. */
export const readTranscript: SessionAdapter['read'] = async (ref, ctx, since, options = {}) => {
  const { keepRaw = true, beforeSummary, onProgress } = options
  const { sessionId } = ref
  if (!isSessionName(sessionId)) throw new Error(`недопустимый id сессии claude: ${sessionId}`)
  const cwd = ref.cwd || ctx.cwd
  const path = (await transcriptOf(ctx.home, sessionId, ref.path)) ?? standardPath(ctx.home, cwd, sessionId)
  const file = await cursorOf(path)
  const transcript = emptyTranscript()
  const { bytes, lines } = await readJsonLines(
    path,
    (record) => noteLine(transcript, record, keepRaw),
    (done) => onProgress?.(done, Math.max(done, file.bytes)),
  )

  const { spoken, facts, leftOut } = transcript
  const chain = await chainOf(beforeSummary ? asBeforeCompactions(transcript) : transcript)
  const inFileOrder = chain.length === 0 && spoken.length > 0
  const unchained = inFileOrder ? 0 : spoken.length - chain.length
  const messages = await messagesOf(inFileOrder ? spoken : chain, transcript, sessionId)
  const sidechains = (await transcriptsIn(join(dirname(path), sessionId, 'subagents'))).length

  const session: CanonSession = {
    schema: YELTO_SESSION_SCHEMA,
    conversationId: newConversationId(),
    meta: known({
      sourceProvider: 'claude',
      sourceSessionId: sessionId,
      cwd: facts.cwd ?? cwd,
      title: facts.aiTitle ?? (titleFrom(messages, cleanClaudeTitle) || ref.title),
      model: facts.model,
      effort: facts.effort,
      permissionMode: facts.permissionMode,
      cliVersion: facts.version,
      gitBranch: facts.gitBranch,
      createdAt: transcript.firstTime,
      updatedAt: transcript.lastTime ?? file.mtime,
      extra: await extraOf(transcript, messages),
    }),
    messages,
    pending: await pendingOf(messages, { queued: transcript.queue }),
    report: {
      warnings: [
        (since?.bytes ?? 0) > file.bytes && 'файл транскрипта усечён с прошлого чтения — перечитан целиком',
        inFileOrder && 'в транскрипте нет uuid — лента собрана по порядку строк',
      ].filter((warning) => warning !== false),
      dropped: [
        ...(unchained > 0 ? [`unchained:${unchained}`] : []),
        ...leftOut.dropped(),
        ...(sidechains > 0 ? [`sidechains:${sidechains}`] : []),
      ],
      truncated: [],
    },
  }
  const lastNativeId = spoken.findLast(({ uuid }) => uuid)?.uuid
  return { session, cursor: known({ ...file, bytes, lines, lastNativeId }) }
}
