import { messageOf } from '#shared/base'
import type { CanonMessage } from '#shared/programs/canon'
import { type ConversationLink, failedSync, type LinkEntry, type SyncResult } from '#shared/programs/conversations'
import { nativeOf, sameSession } from '../providers.ts'
import { seeFile } from '../store/link-rules.ts'
import type { SidecarState } from '../store/sidecar.ts'
import { splitBranch, splitDiverged } from './branch.ts'
import { type CollectedCanon, collectCanon } from './collect.ts'
import { deliver, recordDelivery } from './deliver.ts'
import { checkTarget, fileGrew, wentOn } from './growth.ts'
import { checkedLink, locatePath, pathOf } from './native.ts'
import { prepareNative } from './prepare.ts'
import { DISABLED, type Run } from './run.ts'
import { sourceEntry } from './source.ts'

const UNKNOWN = 'Беседа не найдена в реестре связей.'
const DIVERGED = 'История головы разошлась с известной — синк не выполнен, отделена ветка.'
const OWN_TURN = 'в сессии появился свой ход, дописывать поверх него нельзя'

const usable = (link: ConversationLink): LinkEntry[] => link.links.filter(({ state }) => state === 'ok')

/** The link with the files looked at afresh, those too whose paths were not known yet. */
async function ensureEntryPaths(run: Run): Promise<ConversationLink | null> {
  const link = await checkedLink(run)
  if (!link) return null
  const lacking = link.links.filter(({ path, state }) => !path && state !== 'missing')
  const found = await Promise.all(lacking.map((entry) => pathOf(run, link, entry)))
  return found.some(Boolean) ? run.links.verifyLinks(run.conversationId) : link
}

/** The sessions in which the conversation went on, the latest first. Of one without a cursor nothing is known. */
async function grownEntries(run: Run, link: ConversationLink): Promise<LinkEntry[]> {
  const grown: LinkEntry[] = []
  for (const entry of usable(link).filter(fileGrew)) {
    if (!run.adapters.adapterFor(entry.provider).caps.canRead) continue
    if (!entry.readCursor || (await wentOn(run, link, entry))) grown.push(entry)
  }
  return grown.sort((one, other) => (other.lastSeenMtime ?? 0) - (one.lastSeenMtime ?? 0))
}

function lags({ writtenThrough }: LinkEntry, messages: readonly CanonMessage[]): boolean {
  const at = messages.findIndex(({ id }) => id === writtenThrough?.msgId)
  return at >= 0 && messages.slice(at + 1).some(({ handoff }) => !handoff)
}

async function splitGrown(run: Run, link: ConversationLink, grown: LinkEntry[], stored: SidecarState | null) {
  const atMsgId = stored?.session.messages.at(-1)?.id ?? ''
  const forkedTo = await splitBranch(run, link, grown.slice(1), atMsgId, stored?.complete ? stored.session : undefined)
  const error = `Беседа выросла сразу в ${grown.length} CLI — синк не выполнен, отделена ветка.`
  return { ...failedSync(link.conversationId, 'diverged', error), forkedTo }
}

/** Among the warnings of what was done they would pass for one. */
function withFailures<Result extends Pick<SyncResult, 'error' | 'warnings'>>(
  result: Result,
  failures: string[],
): Result {
  const error = [...failures, result.error].filter(Boolean).join('; ')
  return { ...result, warnings: [...failures, ...result.warnings], ...(error && { error }) }
}

/** Gives the head's conversation to every other session. One that fails is a warning and stops no other. */
async function deliverToOthers(run: Run, link: ConversationLink, head: LinkEntry, { session }: CollectedCanon) {
  const { conversationId, links } = run
  const targets = usable(link).filter((entry) => !sameSession(entry, head))
  const result: Pick<SyncResult, 'delivered' | 'warnings'> = { delivered: [], warnings: [] }
  const failures: string[] = []
  const delivered = {}
  for (const [done, target] of targets.entries()) {
    run.progress('write', done, targets.length)
    try {
      // A session that is no file shows its own turns only now.
      const { entry, advanced } = await checkTarget(run, link, target)
      if (advanced) throw new Error(OWN_TURN)
      const prepared = await prepareNative(session, run.cfg, { entry })
      const delivery = await deliver(run, { link, prepared, from: head, target: target.provider, entry })
      await recordDelivery(run, delivery)
      Object.assign(delivered, delivery.delivered)
      result.delivered.push({ ...nativeOf(delivery.entry), written: delivery.record.messages })
      result.warnings.push(...delivery.record.warnings)
    } catch (error) {
      failures.push(`${target.provider}: досинк не удался — ${messageOf(error)}`)
    }
  }
  const synced = await links.upsertLink({ conversationId, head })
  await run.sidecars.amendSidecar(conversationId, session, { handoffs: synced.handoffs, delivered })
  await links.flushLinks()
  return { ...withFailures(result, failures), link: synced }
}

/** Appends the turns of the one session that grew to all others. `full`: also when the read brought nothing new. */
export async function syncConversation(run: Run, full = false): Promise<SyncResult> {
  const { conversationId, links } = run
  if (!run.cfg.enabled) return failedSync(conversationId, 'nothing', DISABLED)
  const checked = await ensureEntryPaths(run)
  if (!checked) return failedSync(conversationId, 'unknown-conversation', UNKNOWN)
  const nothing: SyncResult = {
    ok: true,
    code: 'nothing',
    conversationId,
    added: 0,
    delivered: [],
    warnings: [],
    link: checked,
  }

  const grown = await grownEntries(run, checked)
  const stored = await run.sidecars.readSidecarState(conversationId)
  const lagging = usable(checked).filter((entry) => lags(entry, stored?.session.messages ?? []))
  if (grown.length > 1) return splitGrown(run, checked, grown, stored)
  const head = grown[0] ?? (lagging.length > 0 ? sourceEntry(run, checked) : undefined)
  if (head?.state !== 'ok') return nothing

  let collected: CollectedCanon
  run.progress('read', 0, 1)
  try {
    collected = await collectCanon(run, checked, head, { stored })
  } catch (error) {
    return failedSync(conversationId, 'failed', messageOf(error))
  }
  const { session, branch, added, warnings } = collected
  if (branch) {
    const forkedTo = await splitDiverged(run, checked, head, collected)
    return { ...failedSync(conversationId, 'diverged', DIVERGED), forkedTo }
  }
  await run.sidecars.writeSidecar(conversationId, session, { delivered: collected.headDelivered })
  const link = await links.upsertLink({ conversationId, entry: collected.headPatch })
  if (added === 0 && !full && lagging.every((entry) => entry === head)) return { ...nothing, warnings, link }

  const written = await deliverToOthers(run, link, head, collected)
  return { ok: true, conversationId, added, ...written, warnings: [...warnings, ...written.warnings] }
}

/** Looks for the files that were lost sight of, and then syncs in full. */
export async function repairConversation(run: Run): Promise<SyncResult> {
  const { conversationId, links } = run
  const link = await links.verifyLinks(conversationId)
  if (!link) return failedSync(conversationId, 'unknown-conversation', UNKNOWN)
  const lost: string[] = []
  for (const entry of link.links) {
    if ((entry.path && entry.state === 'ok') || !run.adapters.adapterFor(entry.provider).locate) continue
    const path = await locatePath(run, link, entry)
    const seen = path && (await seeFile(path))
    if (!seen) {
      const what = path ? `файл сессии ${entry.sessionId} повреждён` : `сессия ${entry.sessionId} не найдена на диске`
      lost.push(`${entry.provider}: ${what}`)
      continue
    }
    // The file may be another than the one that the cursor was taken from.
    const found = { ...nativeOf(entry), path, readCursor: undefined, ...seen }
    await links.upsertLink({ conversationId, entry: { ...found, state: 'ok' } })
  }
  return withFailures(await syncConversation(run, true), lost)
}
