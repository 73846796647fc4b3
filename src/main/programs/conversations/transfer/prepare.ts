import { createPacer } from '#main/base/timing'
import { SESSION_STORES } from '#main/programs/sessions'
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
import type { AdapterCaps, ProviderId } from '#shared/programs/sessions'
import type { BridgeConfig } from '../types.ts'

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

/** Within the limits, and with an answer for every call, also for those whose results were dropped. */
export const prepareForWrite = async (session: CanonSession, limits: CarryLimits): Promise<CanonSession> =>
  sealOpenToolCalls(await applyCarryLimits(whole(session), limits))

export const prepareNative = async (
  session: CanonSession,
  cfg: BridgeConfig,
  target?: ProviderId,
): Promise<CanonSession> =>
  isUniversal(session.meta.sourceProvider) && (!target || isUniversal(target))
    ? whole(session)
    : prepareForWrite(session, { maxMessages: cfg.maxCarryMessages })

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
        : `рассуждения (thinking) не переносятся — ${reasoning} блоков`,
    ],
    [calls, `вызовы инструментов станут текстом — ${calls} пар`],
    [attachments, `вложения станут текстовой заглушкой — ${attachments}`],
    [notes, `системные врезки не переносятся, целевой CLI сгенерирует свои — ${notes}`],
    [open, `незакрытых вызовов будет закрыто заглушкой — ${open}`],
  ]
  return losses.flatMap(([count, line]) => (count > 0 ? line : []))
}
