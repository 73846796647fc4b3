import { plural } from '#shared/base'
import { blocksText } from '#shared/programs/canon'
import { emptyPlan, type HandoffCode, type HandoffPlan, sessionErrorText } from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import { nativeOf } from '../providers.ts'
import { allWarnings, sessionInTarget } from './deliver.ts'
import { takesMore } from './growth.ts'
import { HistoryChanged } from './join.ts'
import { collectSource } from './kept.ts'
import { countBlocks, lossesFor } from './prepare.ts'
import { prepareMove } from './prepare-move.ts'
import { DISABLED, type Run } from './run.ts'
import { leftUnread, NO_SOURCE, requestedSource, virtualLink, whyLost } from './source.ts'
import { withWaiting } from './waiting.ts'

/** The dry run of a hand-off. */
export async function planHandoff(run: Run, target: ProviderId): Promise<HandoffPlan> {
  const { caps } = run.adapters.adapterFor(target)
  const link = await virtualLink(run)
  // A copy into the program that cannot be read is made from the session before it too.
  const head = await requestedSource(run, link)
  const plan: HandoffPlan = {
    ...emptyPlan(run.conversationId, { provider: target, level: caps.level, verifiedAgainst: caps.verifiedAgainst }),
    title: link.title,
    cwd: link.cwd || run.req.cwd || '',
    ...(head && { from: nativeOf(head) }),
  }
  const failed = (code: HandoffCode, error: string): HandoffPlan => ({ ...plan, code, error })
  if (!run.cfg.enabled) return failed('unsupported', DISABLED)
  if (!head) return failed('no-source', NO_SOURCE)

  try {
    const collected = await collectSource(run, link, head)
    if (!collected) return failed('no-source', await whyLost(run, link, head))
    const { warnings, headPatch } = collected
    const session = withWaiting(collected.session)
    const held = run.req.fork || run.req.fromPaneId ? undefined : sessionInTarget(run, link, head, target)
    const entry = held && (await takesMore(run, link, held)) ? held : undefined
    const { session: prepared } = await prepareMove(run, session, target, entry)
    // Not by the lengths of the two lists: the answers that are made up for open calls would hide dropped messages.
    const dropped = session.messages.length - prepared.messages.filter(({ synthetic }) => !synthetic).length
    const losses = lossesFor(prepared, caps)
    if (dropped > 0)
      losses.push(
        `не поместилось в бюджет переноса — ${dropped} ${plural(dropped, 'сообщение', 'сообщения', 'сообщений')}`,
      )
    return {
      ...plan,
      ok: true,
      from: { ...plan.from, cliVersion: session.meta.cliVersion },
      messages: prepared.messages.length,
      bytes:
        headPatch?.readCursor?.bytes ??
        prepared.messages.reduce((sum, { blocks }) => sum + blocksText(blocks).length, 0),
      reasoningBlocks: countBlocks(session, ({ type }) => type === 'reasoning'),
      toolPairs: countBlocks(session, ({ type }) => type === 'tool_call'),
      openToolCalls: session.pending.openToolCalls.length,
      truncated: dropped > 0 || prepared.report.truncated.length > 0,
      losses,
      warnings: allWarnings(leftUnread(link, head), warnings, prepared.report.warnings),
    }
  } catch (error) {
    return { ...failed('failed', sessionErrorText(error)), rewritten: error instanceof HistoryChanged }
  }
}
