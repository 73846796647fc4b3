import type { CanonMessage, CanonSession } from '#shared/programs/canon'
import type { ConversationLink, LinkEntry } from '#shared/programs/conversations'
import { entryKey, nativeOf } from '../providers.ts'
import type { EntryPatch } from '../store/link-rules.ts'
import type { Delivered, SidecarState } from '../store/sidecar.ts'
import { type Joined, joinRead } from './join.ts'
import { readKnown } from './read-known.ts'
import { type Run, stepProgress } from './run.ts'
import { isLimitArtifact } from './working-context.ts'

export interface CollectedCanon extends Omit<Joined, 'messages' | 'headCount'> {
  session: CanonSession
  /** what is now known of the session that was read, for its link and for our copy; nothing when none could be */
  headPatch?: EntryPatch
  headDelivered: Delivered
}

const incompleteWarning = ({ droppedHead }: SidecarState): string =>
  droppedHead > 0
    ? `сайдкар неполон: в файл не поместилось сообщений — ${droppedHead}; история перечитана из нативного стора`
    : 'сайдкар неполон (битые строки), история перечитана из нативного стора'

/** The conversation as it stands now: our `stored` copy, joined with what the entry's session holds. Changes nothing. */
export async function collectCanon(
  run: Run,
  link: ConversationLink,
  entry: LinkEntry,
  { stored, tolerant }: { stored: SidecarState | null; tolerant?: boolean },
): Promise<CollectedCanon> {
  const onProgress = stepProgress(run, 'readSource')
  const base = stored?.complete ? stored.session.messages : []
  const seen = { delivered: stored?.delivered, isEmpty: base.length === 0 }
  const read = await readKnown(run, link, entry, seen, { keepRaw: run.cfg.keepRaw, onProgress })
  const { projection, fingerprints, known } = read

  const isLeftOut = (message: CanonMessage) => isLimitArtifact(message, run.isLimitLine)
  const { messages, headCount, ...joined } = joinRead({
    base,
    incoming: read.messages,
    entry,
    known,
    tolerant,
    isLeftOut,
  })
  const unusable = stored && !stored.complete && stored.session.messages.length > 0
  const warnings = [...(unusable ? [incompleteWarning(stored)] : []), ...joined.warnings]

  const { meta, report } = read.session
  return {
    ...joined,
    warnings,
    session: {
      ...read.session,
      conversationId: link.conversationId,
      meta: { ...meta, title: meta.title || link.title, cwd: meta.cwd || entry.cwd || link.cwd, updatedAt: Date.now() },
      messages,
      report: { ...report, warnings: [...report.warnings, ...warnings] },
    },
    headPatch: {
      ...nativeOf(entry),
      readCursor: read.cursor,
      nativeProjection: projection,
      writtenThrough: { msgId: messages[headCount - 1]?.id ?? '', count: headCount, at: Date.now() },
    },
    headDelivered: { [entryKey(entry)]: fingerprints },
  }
}
