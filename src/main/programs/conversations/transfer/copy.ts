import type { CanonSession } from '#shared/programs/canon'
import {
  type ConversationLink,
  failedHandoff,
  type HandoffCode,
  type HandoffResult,
} from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import { splitDiverged } from './branch.ts'
import { allWarnings, type Delivery, deliverCounted, recordDelivery, writtenSession } from './deliver.ts'
import { collectSource } from './kept.ts'
import { describeContext, prepareMove } from './prepare-move.ts'
import { DISABLED, type Run, stepProgress } from './run.ts'
import { ensureConversation, leftUnread, NO_SOURCE, requestedSource, whyLost } from './source.ts'
import { withWaiting } from './waiting.ts'

const DIVERGED =
  'Беседа разошлась: в источнике есть ход, которого нет в остальных CLI. Копия не сделана, создана ветка. Повторите перенос.'
const NOT_SEPARATED = 'копия не отделена в свою беседу — осталась записью исходной'

/** Makes the written session a conversation of its own; null when it stayed with the source. */
async function separateCopy(run: Run, source: ConversationLink, session: CanonSession, delivery: Delivery) {
  const { links, req } = run
  const title = source.title || session.meta.title
  await recordDelivery(run, delivery)
  const copy = await links.forkConversation({
    conversationId: source.conversationId,
    move: [delivery.entry],
    atMsgId: session.messages.at(-1)?.id ?? '',
    title: title ? `${title} (копия)` : 'Копия беседы',
  })
  if (!copy) return null
  const { conversationId } = copy
  const link = await links.upsertLink({ conversationId, paneId: req.paneId, cwd: req.cwd, handoff: delivery.record })
  await run.sidecars.writeSidecar(conversationId, session, { handoffs: link.handoffs, delivered: delivery.delivered })
  return link
}

/** Writes the conversation into a new session of the target program. The source and its pane go on as they are. */
export async function transferCopy(run: Run, target: ProviderId): Promise<HandoffResult> {
  const { conversationId, links } = run
  const failed = (code: HandoffCode, error: string) => failedHandoff(conversationId, code, error)
  if (!run.cfg.enabled) return failed('unsupported', DISABLED)
  const source = await ensureConversation(run)
  const head = await requestedSource(run, source)
  const collected = head && (await collectSource(run, source, head))
  if (!collected) return failed('no-source', head ? await whyLost(run, source, head) : NO_SOURCE)
  const { branch } = collected
  if (branch) return { ...failed('failed', DIVERGED), forkedTo: await splitDiverged(run, source, head, collected) }
  await run.sidecars.writeSidecar(conversationId, collected.session, { onProgress: stepProgress(run, 'storeCopy') })
  // The source will still take them up.
  const session = withWaiting(collected.session)

  const move = await prepareMove(run, session, target)
  const { session: prepared } = move
  const told = await describeContext(run, session, move)
  const extra = { copy: true, ...told.extra }
  const delivery = await deliverCounted(run, { link: source, prepared, from: head, target, extra })
  if (typeof delivery === 'string') return failed('failed', delivery)
  const copy = await separateCopy(run, source, session, delivery)
  const link = copy ?? (await links.upsertLink({ conversationId, handoff: delivery.record }))
  await links.flushLinks()
  const own = copy ? [] : [NOT_SEPARATED]
  const warnings = allWarnings(
    leftUnread(source, head),
    collected.warnings,
    own,
    told.warnings,
    delivery.record.warnings,
    prepared.report.warnings,
  )
  return { ok: true, conversationId: link.conversationId, ...writtenSession(delivery), warnings, link }
}
