// In Codex's "paginated" files every line has a number, and what is shown of the past comes from events around each turn.

import { isRecord, objectOrEmpty } from '#shared/base'
import type { Json } from '../fields.ts'
import { readJsonLines } from '../stream/read-lines.ts'
import { rolloutLine, type Speaker, shownText } from './format.ts'
import { uuidV7 } from './session-id.ts'

const MIRRORS: readonly unknown[] = ['user_message', 'agent_message']

/** The number of the file's last line; nothing for a file without numbers. Throws when they have a gap. */
export async function lastOrdinal(path: string): Promise<number | undefined> {
  let paginated = false
  let damaged = false
  let last = -1
  await readJsonLines(path, (line) => {
    if (!isRecord(line)) return
    if (line.type === 'session_meta') {
      const { history_mode, history_base } = objectOrEmpty(line.payload)
      paginated = history_mode === 'paginated' || line.ordinal !== undefined
      if (history_base) last = Number(line.ordinal) - 1
    }
    if (paginated && line.ordinal !== ++last) damaged = true
  })
  if (damaged) throw new Error('История Codex содержит повреждённую нумерацию; дозапись отменена')
  return paginated ? last : undefined
}

const itemOf = (role: Speaker, text: string): Json =>
  role === 'user'
    ? { type: 'UserMessage', id: uuidV7(), content: [{ type: 'text', text, text_elements: [] }] }
    : { type: 'AgentMessage', id: uuidV7(), content: [{ type: 'Text', text }], phase: 'final_answer' }

/** The lines of one write as turns, each begun by a prompt. */
export function* packPaginatedTurns(body: Iterable<Json>, threadId: string, when: Date): Generator<Json> {
  const ms = when.getTime()
  const seconds = Math.floor(ms / 1000)
  const event = (payload: Json) => rolloutLine(when.toISOString(), 'event_msg', payload)
  let turn: { ids: { turn_id: string; root_turn_id: string }; last: string | null } | undefined

  function* close() {
    if (!turn) return
    const times = { started_at: seconds, completed_at: seconds, duration_ms: 0 }
    yield event({ type: 'task_complete', ...turn.ids, last_agent_message: turn.last, ...times })
    turn = undefined
  }

  function* show(role: Speaker, text: string) {
    if (!turn) {
      const id = uuidV7()
      turn = { ids: { turn_id: id, root_turn_id: id }, last: null }
      yield event({ type: 'task_started', ...turn.ids, started_at: seconds })
    }
    if (role === 'assistant') turn.last = text
    const place = { thread_id: threadId, turn_id: turn.ids.turn_id }
    yield event({ type: 'item_completed', ...place, item: itemOf(role, text), started_at_ms: ms, completed_at_ms: ms })
  }

  for (const line of body) {
    if (line.type === 'event_msg' && MIRRORS.includes(objectOrEmpty(line.payload).type)) continue
    const shown = shownText(line)
    if (shown?.role === 'user') {
      yield* close()
      yield* show('user', shown.text)
    }
    yield line
    if (shown?.role === 'assistant') yield* show('assistant', shown.text)
  }
  yield* close()
}
