import { createPacer } from '#main/base/timing'
import { SESSION_STORES } from '#main/programs/sessions'
import { plural } from '#shared/base'
import {
  type CanonBlock,
  type CanonMessage,
  type CanonSession,
  type CarryLimits,
  cutLongBlocks,
  dropMiddle,
  renumber,
  sealOpenToolCalls,
  stripHandoffs,
} from '#shared/programs/canon'
import type { LinkEntry } from '#shared/programs/conversations'
import type { AdapterCaps, ProviderId } from '#shared/programs/sessions'
import type { BridgeConfig } from '../types.ts'
import { isCompactSummary } from './message-kinds.ts'

const isUniversal = (provider: ProviderId): boolean => SESSION_STORES[provider].universal === true

const whole = (session: CanonSession): CanonSession =>
  sealOpenToolCalls({ ...session, messages: renumber(stripHandoffs(session.messages)) })

/** Lets other work in while it cuts. */
async function applyCarryLimits(session: CanonSession, limits: CarryLimits): Promise<CanonSession> {
  const report = structuredClone(session.report)
  const pacer = createPacer()
  const messages: CanonMessage[] = []
  for (const message of session.messages) {
    messages.push(cutLongBlocks(message, limits, report.truncated))
    if (pacer.due()) await pacer.rest()
  }
  return dropMiddle({ ...session, messages, report }, limits)
}

/** How many of the messages the session holds, as the first of them; nothing for one that cannot be continued. */
export function heldBy(entry: LinkEntry | undefined, messages: readonly CanonMessage[]): number {
  const { sessionId, state, writtenThrough } = entry ?? {}
  if (!entry || !sessionId || state !== 'ok' || !SESSION_STORES[entry.provider].adapter.caps.canAppend) return 0
  const held = messages.findIndex(({ id }) => id === writtenThrough?.msgId) + 1
  if (held === 0 || !writtenThrough?.sealed) return held
  const next = messages.findIndex(({ synthetic }, at) => at >= held && !synthetic)
  return next < 0 ? messages.length : next
}

/**
 * Within the limits, and with an answer for every call, also for those whose results were dropped. The limits are for what
 * is new to the target: cutting what it holds would only hide where it has to go on.
 */
export async function prepareForWrite(
  session: CanonSession,
  limits: CarryLimits,
  target?: LinkEntry,
): Promise<CanonSession> {
  const all = whole(session)
  const held = heldBy(target, all.messages)
  const fresh = await applyCarryLimits({ ...all, messages: all.messages.slice(held) }, limits)
  return sealOpenToolCalls({ ...fresh, messages: renumber([...all.messages.slice(0, held), ...fresh.messages]) })
}

const ONLY_SUMMARY = 'источник сжал контекст: от ранней части беседы переносится только его сводка'

export const withOnlySummary = (session: CanonSession): CanonSession => ({
  ...session,
  report: { ...session.report, warnings: [...session.report.warnings, ONLY_SUMMARY] },
})

/**
 * `entry`: the session that is to be continued. Into Claude Code and Codex a conversation moves whole, wherever it comes
 * from: after a day's work in another program the limit would cost them the middle of that day. Whether their models can
 * take it all is up to `prepareMove`.
 */
export async function prepareNative(
  session: CanonSession,
  cfg: BridgeConfig,
  { target, entry }: { target?: ProviderId; entry?: LinkEntry },
): Promise<CanonSession> {
  const goesTo = target ?? entry?.provider
  const isWhole = (goesTo && isUniversal(goesTo)) || (!target && isUniversal(session.meta.sourceProvider))
  const prepared = isWhole
    ? whole(session)
    : await prepareForWrite(session, { maxMessages: cfg.maxCarryMessages }, entry)
  const { messages } = prepared
  return isCompactSummary(messages[0]) && heldBy(entry, messages) === 0 ? withOnlySummary(prepared) : prepared
}

export const countBlocks = ({ messages }: CanonSession, counts: (block: CanonBlock) => boolean): number =>
  messages.reduce((sum, { blocks }) => sum + blocks.filter(counts).length, 0)

/** What a program of these abilities would not get as it is, in words for the user. */
export function lossesFor(session: CanonSession, caps: AdapterCaps): string[] {
  const universal = isUniversal(caps.provider)
  const reasoning = caps.keepsReasoning ? 0 : countBlocks(session, ({ type }) => type === 'reasoning')
  const calls = caps.keepsToolCalls ? 0 : countBlocks(session, ({ type }) => type === 'tool_call')
  const attachments = countBlocks(
    session,
    (block) => block.type === 'attachment' && !(universal && block.kind === 'image' && block.url),
  )
  const notes = countBlocks(session, ({ type }) => type === 'system_note')
  const open = session.pending.openToolCalls.length
  const losses: [count: number, line: string][] = [
    [
      reasoning,
      universal
        ? `рассуждения будут сохранены текстом; подписи провайдера — в общем архиве (${reasoning})`
        : `рассуждения (thinking) не переносятся — ${reasoning} ${plural(reasoning, 'блок', 'блока', 'блоков')}`,
    ],
    [calls, `вызовы инструментов станут текстом — ${calls} ${plural(calls, 'пара', 'пары', 'пар')}`],
    [attachments, `вложения станут текстовой заглушкой — ${attachments}`],
    [notes, `системные врезки не переносятся, целевой CLI сгенерирует свои — ${notes}`],
    [open, `незакрытых вызовов будет закрыто заглушкой — ${open}`],
  ]
  return losses.flatMap(([count, line]) => (count > 0 ? line : []))
}
