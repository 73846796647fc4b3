import {
  type ConversationLink,
  failedHandoff,
  type HandoffCode,
  type HandoffResult,
  type LinkEntry,
  type NativeSession,
  REST_LEFT,
} from '#shared/programs/conversations'
import { agentForProvider, type ProviderId } from '#shared/programs/sessions'
import { entryOf, nativeOf } from '../providers.ts'
import { seeFile } from '../store/link-rules.ts'
import { splitAdvanced, splitDiverged } from './branch.ts'
import type { CollectedCanon } from './collect.ts'
import {
  allWarnings,
  type Delivery,
  deliverCounted,
  recordDelivery,
  sessionInTarget,
  withPaneCommand,
  writtenSession,
} from './deliver.ts'
import { checkTarget, wentOn } from './growth.ts'
import { collectSource, whatIsLeft } from './kept.ts'
import { ctxForEntry, pathOf } from './native.ts'
import { describeContext, prepareMove } from './prepare-move.ts'
import { DISABLED, type Run, stepProgress } from './run.ts'
import { ensureConversation, leftUnread, NO_SOURCE, requestedSource, whyLost } from './source.ts'
import { withWaiting } from './waiting.ts'
import { workingContext } from './working-context.ts'

const DIVERGED =
  'Беседа разошлась: в источнике есть ход, которого нет в остальных CLI. Перенос не выполнен, создана ветка. Повторите перенос.'

const ownTurn = (provider: ProviderId) =>
  `В сессии ${provider} появился свой ход после прошлого переноса. Дописывать поверх него нельзя — перенос не выполнен, эта сессия отделена в ветку. Повторите перенос.`

/** How often a hand-off takes along what was said meanwhile: an agent at work always has more, and each time costs a write. */
const MAX_LOOKS = 2

type Done = HandoffResult & { provider: ProviderId; link: ConversationLink }

/** What is written, and what the hand-off text says of it. */
async function prepareHandoff(
  run: Run,
  { session, ownMessages }: Pick<CollectedCanon, 'session' | 'ownMessages'>,
  target: ProviderId,
  entry?: LinkEntry,
) {
  const { purpose, reason } = run.req
  const source = ownMessages ? withWaiting({ ...session, messages: [...ownMessages] }) : session
  const prepared =
    purpose === 'continue'
      ? await workingContext(source, target, run.isLimitLine)
      : await prepareMove(run, session, target, entry)
  const { extra, warnings } = await describeContext(run, session, prepared)
  return { prepared: prepared.session, extra: { reason, ...extra }, warnings }
}

async function recordHandoff(run: Run, before: ConversationLink, collected: CollectedCanon, delivery: Delivery) {
  const { conversationId, links, req } = run
  const { headPatch, headDelivered } = collected
  const session = withWaiting(collected.session)
  await recordDelivery(run, delivery)
  const link = await links.upsertLink({
    conversationId,
    paneId: req.paneId,
    cwd: before.cwd || req.cwd,
    title: before.title || session.meta.title,
    head: delivery.entry,
    entry: headPatch,
    handoff: delivery.record,
  })
  const delivered = { ...headDelivered, ...delivery.delivered }
  const isStored = session.messages.length === collected.session.messages.length
  const store = isStored ? run.sidecars.amendSidecar : run.sidecars.writeSidecar
  await Promise.all([links.flushLinks(), store(conversationId, session, { handoffs: link.handoffs, delivered })])
  return link
}

/** The conversation is in the target program already: its session only has to be opened. */
async function resumeHead(run: Run, link: ConversationLink, head: LinkEntry): Promise<HandoffResult> {
  return {
    ok: true,
    conversationId: run.conversationId,
    ...nativeOf(head),
    path: await pathOf(run, link, head),
    patch: run.adapters.adapterFor(head.provider).resumeSpec(head.sessionId, ctxForEntry(run, link, head)),
    messages: 0,
    warnings: leftUnread(link, head),
    link,
  }
}

/**
 * Whether more was said in the source than was handed on: its program runs until the pane is restarted, and a slow target
 * takes half a minute. To read a session that is no file takes as long as writing the target, so those are not looked at.
 */
async function wentOnMeanwhile(run: Run, link: ConversationLink, source: NativeSession, target: ProviderId) {
  const { paneId, fork } = run.req
  const entry = entryOf(link, source)
  if (fork || source.provider === target || !paneId || !run.isPaneAlive(paneId) || !entry?.path) return false
  return wentOn(run, link, { ...entry, ...(await seeFile(entry.path)) })
}

/** Moves the conversation into the target program. Rejects when its source cannot be read or our copy not be stored. */
export async function handoff(run: Run, target: ProviderId, looks = MAX_LOOKS): Promise<HandoffResult> {
  const { conversationId, req } = run
  const failed = (code: HandoffCode, error: string) => failedHandoff(conversationId, code, error)
  if (!run.cfg.enabled) return failed('unsupported', DISABLED)
  const link = await ensureConversation(run, req.paneId)
  if (req.withoutHistory) {
    const patch = withPaneCommand({ agent: agentForProvider(target), resume: false }, req)
    return { ok: true, conversationId, provider: target, patch, messages: 0, warnings: [] }
  }

  const head = await requestedSource(run, link, req.fork ? undefined : target)
  if (!head) return failed('no-source', NO_SOURCE)
  const existing = req.fork ? undefined : sessionInTarget(run, link, head, target)
  const claim = await run.links.claimSession(
    { conversationId, paneId: req.paneId ?? '', provider: target, sessionId: existing?.sessionId },
    run.isPaneAlive,
    { assign: false },
  )
  if (!claim.ok) return failed('busy', claim.message)
  const left = existing === head ? await whatIsLeft(run, link, head) : undefined
  if (left === 'session') return resumeHead(run, link, head)
  if (left === 'nothing') return failed('no-source', await whyLost(run, link, head))

  const checked = existing && (await checkTarget(run, link, existing))
  if (checked?.advanced) {
    return { ...failed('failed', ownTurn(target)), forkedTo: await splitAdvanced(run, link, checked.entry) }
  }
  const collected = await collectSource(run, link, head, { tolerant: req.purpose === 'continue' })
  if (!collected) return failed('no-source', await whyLost(run, link, head))
  if (collected.branch)
    return { ...failed('failed', DIVERGED), forkedTo: await splitDiverged(run, link, head, collected) }
  await run.sidecars.writeSidecar(conversationId, collected.session, { onProgress: stepProgress(run, 'storeCopy') })

  // Only now: had the hand-off failed, its program would still have taken them up.
  const whole = { ...collected, session: withWaiting(collected.session) }
  const { prepared, extra, warnings } = await prepareHandoff(run, whole, target, checked?.entry)
  const delivery = await deliverCounted(run, { link, prepared, from: head, target, entry: checked?.entry, extra })
  if (typeof delivery === 'string') return failed('failed', delivery)
  const after = await recordHandoff(run, link, collected, delivery)
  const told = allWarnings(
    leftUnread(link, head),
    collected.warnings,
    warnings,
    delivery.record.warnings,
    prepared.report.warnings,
  )
  const done = { ok: true, conversationId, ...writtenSession(delivery), warnings: told, link: after } as const
  return looks > 0 ? withRest(run, done, head, looks - 1) : done
}

/** Adds what was said meanwhile. The conversation has arrived already: that this fails must not undo it. */
async function withRest(run: Run, done: Done, source: NativeSession, looks: number): Promise<HandoffResult> {
  const { provider, messages, warnings, link } = done
  try {
    if (!(await wentOnMeanwhile(run, link, source, provider))) return done
    const more = await handoff(
      { ...run, req: { ...run.req, from: undefined, inPane: nativeOf(source) } },
      provider,
      looks,
    )
    if (more.ok) return { ...more, messages: messages + more.messages, warnings: allWarnings(warnings, more.warnings) }
    throw new Error(more.error)
  } catch (error) {
    console.warn('[session] сказанное во время переноса не перенесено:', error)
    return { ...done, warnings: [...warnings, REST_LEFT], link: (await run.links.getLink(run.conversationId)) ?? link }
  }
}
