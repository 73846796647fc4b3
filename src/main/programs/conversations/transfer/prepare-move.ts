import { SESSION_STORES } from '#main/programs/sessions'
import { messageOf } from '#shared/base'
import { blocksText, type CanonSession } from '#shared/programs/canon'
import type { LinkEntry } from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import { heldBy, prepareNative, withOnlySummary } from './prepare.ts'
import type { Run } from './run.ts'
import { type WorkingContext, workingContext } from './working-context.ts'

type Prepared = WorkingContext | { session: CanonSession }

/** Whether the program can take all that it does not hold yet. */
function fits({ messages }: CanonSession, target: ProviderId, entry?: LinkEntry): boolean {
  const { continueBudget, mostChars = continueBudget } = SESSION_STORES[target]
  let room = mostChars
  return messages.slice(heldBy(entry, messages)).every(({ blocks }) => {
    room -= blocksText(blocks).length
    return room >= 0
  })
}

/**
 * The conversation as the target gets it. It also has what was said before each compaction, so a long one may be several
 * times what a model takes, and the program would only refuse the next prompt: of such a one it gets the working context.
 */
export async function prepareMove(
  run: Run,
  session: CanonSession,
  target: ProviderId,
  entry?: LinkEntry,
): Promise<Prepared> {
  const whole = await prepareNative(session, run.cfg, { target, entry })
  if (fits(whole, target, entry)) return { session: whole }
  const context = await workingContext(session, target, run.isLimitLine)
  return context.compacted ? { ...context, session: withOnlySummary(context.session) } : context
}

/** What the hand-off text says of a working context. What that leaves out of the `whole` is written into a file. */
export async function describeContext(run: Run, whole: CanonSession, prepared: Prepared) {
  const warnings: string[] = []
  if (!('omitted' in prepared)) return { extra: {}, warnings }
  const { session: _, lastRequest, ...context } = prepared
  let transcriptPath: string | undefined
  try {
    if (context.omitted > 0) transcriptPath = await run.sidecars.writeTranscript(whole)
  } catch (error) {
    warnings.push(`полный транскрипт не записан: ${messageOf(error)}`)
  }
  return { extra: { context: { ...context, transcriptPath }, lastRequest }, warnings }
}
