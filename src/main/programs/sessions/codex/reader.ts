import { idOrNothing, isRecord, numberOnly, objectOrEmpty, textOnly } from '#shared/base'
import {
  blocksTextStart,
  type CanonMessage,
  type CanonSession,
  newConversationId,
  YELTO_SESSION_SCHEMA,
} from '#shared/programs/canon'
import { cursorOf } from '../cursor.ts'
import { ifAnyKnown, type Json, known, NO_TITLE, Tally, timeOrNothing } from '../fields.ts'
import { pendingOf, readMessage, titleFrom } from '../messages.ts'
import { readJsonLines } from '../stream/read-lines.ts'
import type { SessionAdapter } from '../types.ts'
import { contentTexts, promptTitle } from './format.ts'
import { createItemReader, type Item } from './items.ts'
import { partsOf } from './parts.ts'
import { rolloutOf } from './rollouts.ts'
import { codexTitlesFor } from './thread-names.ts'

const compaction = (text = 'Codex сжал контекстное окно (compaction)'): Item => ({
  role: 'system',
  blocks: [{ type: 'system_note', channel: 'compaction', text }],
})

/** What an earlier Codex recorded in the user's name beside his prompts, such as that he has stopped a turn. */
const NO_PROMPT = /^\s*<(?:turn_aborted|user_shell_command|skill|subagent_notification)>/
const START_CHARS = 100

const isPrompt = ({ role, blocks }: CanonMessage): boolean =>
  role === 'user' && !NO_PROMPT.test(blocksTextStart(blocks, START_CHARS))

/** Codex asks its model for a summary and records that like an answer. */
const isSummary = ({ metadata }: Json): boolean => objectOrEmpty(metadata).compaction_output === true

function createRolloutBuilder(sessionId: string, keepRaw: boolean) {
  const messages: CanonMessage[] = []
  const metas: Json[] = []
  /** Of each field the last that a turn named. */
  const turn: { count: number; model?: string; effort?: string; approval_policy?: string } = { count: 0 }
  const skipped = new Tally()
  const readItem = createItemReader(skipped)

  function add(item: Item, line: Json) {
    const nativeId = idOrNothing(objectOrEmpty(line.payload).id)
    const origin = { provider: 'codex' as const, sessionId, nativeId, raw: keepRaw ? [line] : undefined }
    messages.push(readMessage({ ...item, seq: messages.length, ts: timeOrNothing(line.timestamp), origin }))
  }

  /** The user went back in the session. Codex counts each of his prompts as a turn. */
  function takeBack(turns: number) {
    const prompts = messages.flatMap((message, at) => (isPrompt(message) ? [at] : []))
    messages.length = prompts[Math.max(0, prompts.length - turns)] ?? messages.length
  }

  function onLine(line: unknown) {
    if (!isRecord(line)) return skipped.add('unparsable')
    const payload = objectOrEmpty(line.payload)
    if (line.type === 'session_meta') {
      metas.push(payload)
    } else if (line.type === 'turn_context') {
      turn.count++
      for (const name of ['model', 'effort', 'approval_policy'] as const) {
        turn[name] = idOrNothing(payload[name]) ?? turn[name]
      }
    } else if (line.type === 'response_item') {
      if (isSummary(line)) add(compaction(contentTexts(payload.content).join('\n')), line)
      else if (isRecord(line.payload)) add(readItem(payload, messages.length), line)
    } else {
      if (line.type === 'compacted') add(compaction(), line)
      // Today's Codex begins a further file instead.
      if (payload.type === 'thread_rolled_back') takeBack(numberOnly(payload.num_turns) ?? 0)
      skipped.add(idOrNothing(line.type) ?? 'unknown')
    }
  }

  return { messages, metas, turn, skipped, onLine }
}

const originOf = ({ originator, source, history_mode, thread_source }: Json) =>
  ifAnyKnown({
    originator: idOrNothing(originator),
    source: textOnly(source),
    historyMode: idOrNothing(history_mode),
    threadSource: idOrNothing(thread_source),
  })

/** Always reads the whole file: most lines have no id, and their messages are known by their places. */
export const readRollout: SessionAdapter['read'] = async (ref, ctx, since, { keepRaw = true, onProgress } = {}) => {
  const { sessionId } = ref
  const path = await rolloutOf(ctx.home, sessionId, ref.path)
  if (!path) throw new Error(`сессия Codex ${sessionId} не найдена в ${ctx.home}`)
  const file = await cursorOf(path)
  const { messages, metas, turn, skipped, onLine } = createRolloutBuilder(sessionId, keepRaw)
  for (const part of (await partsOf(ctx.home, path)).slice(0, -1)) {
    await readJsonLines(part.path, (line) => {
      if (isRecord(line) && line.type !== 'session_meta' && Number(line.ordinal) < part.end) onLine(line)
    })
  }
  const read = await readJsonLines(path, onLine, (done) => onProgress?.(done, Math.max(done, file.bytes)))

  const meta = metas[0] ?? {}
  const names = await codexTitlesFor(ctx.home, [sessionId], new Set([sessionId]))
  const warnings = [
    skipped.has('compacted') &&
      'в исходной сессии была компакция контекста: часть ранней истории Codex уже заменил своей сводкой',
    metas.length > 1 && 'в файле несколько session_meta (сабагентский тред) — взята первая',
    metas.length === 0 && 'в файле нет session_meta — Codex такую сессию не откроет',
    (since?.bytes ?? 0) > file.bytes && 'файл сессии Codex усечён или подменён — перечитан целиком',
  ].filter((warning) => warning !== false)
  const session: CanonSession = {
    schema: YELTO_SESSION_SCHEMA,
    conversationId: newConversationId(),
    meta: known({
      sourceProvider: 'codex',
      sourceSessionId: sessionId,
      cwd: idOrNothing(meta.cwd) ?? (ref.cwd || ctx.cwd),
      title: names.get(sessionId)?.title || titleFrom(messages, promptTitle) || ref.title || NO_TITLE,
      updatedAt: file.mtime,
      model: turn.model,
      modelProvider: idOrNothing(meta.model_provider),
      effort: turn.effort,
      permissionMode: turn.approval_policy,
      cliVersion: idOrNothing(meta.cli_version),
      gitBranch: idOrNothing(objectOrEmpty(meta.git).branch),
      createdAt: timeOrNothing(meta.timestamp),
      extra: ifAnyKnown({ codex: originOf(meta), codexTurnContexts: turn.count || undefined }),
    }),
    messages,
    pending: await pendingOf(messages),
    report: { warnings, dropped: skipped.dropped('codex:'), truncated: [] },
  }
  // The cursor stops before a line that is not finished.
  const lines = read.lines - (read.cutBytes > 0 ? 1 : 0)
  return { session, cursor: { ...file, bytes: read.bytes - read.cutBytes, lines } }
}
