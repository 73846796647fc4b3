import type { OnProgress } from '#main/base/timing'
import { SESSION_STORES } from '#main/programs/sessions'
import { fileFailure } from '#shared/platform'
import { buildHandshake, type CanonSession, type HandshakeOptions } from '#shared/programs/canon'
import type {
  ConversationLink,
  HandoffRecord,
  LinkEntry,
  NativeProjection,
  NativeSession,
} from '#shared/programs/conversations'
import type { LaunchPatch, ProviderId } from '#shared/programs/sessions'
import { entryKey, nativeOf } from '../providers.ts'
import { seeFile } from '../store/link-rules.ts'
import type { Delivered } from '../store/sidecar.ts'
import { ctxForEntry, readNative } from './native.ts'
import { heldBy } from './prepare.ts'
import { deliveredFingerprints, project } from './recognise.ts'
import { type Run, stepProgress } from './run.ts'

/** The pane's command is that of the program it leaves: Claude Code and Codex have a command of their own. */
export const withPaneCommand = (patch: LaunchPatch, { customCommand }: Run['req']): LaunchPatch =>
  patch.agent === 'custom' ? { ...patch, customCommand: patch.customCommand ?? customCommand } : patch

interface DeliveryInput {
  link: ConversationLink
  prepared: CanonSession
  from: NativeSession
  target: ProviderId
  /** the session to continue; without it a new one is made */
  entry?: LinkEntry
  /** for the hand-off text */
  extra?: Omit<HandshakeOptions, 'from' | 'to'>
  onWrite?: OnProgress
  onReadBack?: OnProgress
}

export interface Delivery {
  entry: LinkEntry
  /** the session that could not be continued */
  replaced?: NativeSession
  record: HandoffRecord
  patch: LaunchPatch
  delivered: Delivered
}

/** The program stores our messages in its own way: only reading them back tells how they will look next time. */
async function readBack(
  run: Run,
  { link, onReadBack }: DeliveryInput,
  entry: LinkEntry,
): Promise<NativeProjection | undefined> {
  if (!run.adapters.adapterFor(entry.provider).caps.canRead) return undefined
  try {
    return (await project((await readNative(run, link, entry, { keepRaw: false, onProgress: onReadBack })).messages))
      .projection
  } catch (error) {
    if (entry.path) throw error
    // The program took the conversation and only failed to show it. The fingerprints will have to do.
    console.warn(`[session] записанная сессия ${entry.provider} не перечитана:`, error)
    return undefined
  }
}

const newEntry = ({ req }: Run, link: ConversationLink, provider: ProviderId): LinkEntry => ({
  provider,
  sessionId: '',
  cwd: req.cwd || link.cwd,
  state: 'ok',
})

/** The session that the target has of the conversation. A pane finds none in the store of another account. */
export function sessionInTarget(run: Run, link: ConversationLink, head: LinkEntry, target: ProviderId) {
  const ownStore = run.req.paneId && SESSION_STORES[target].homeVariable
  const { home } = ctxForEntry(run, link, newEntry(run, link, target))
  return [head, ...link.links].find(
    (entry) => entry.provider === target && (!ownStore || ctxForEntry(run, link, entry).home === home),
  )
}

/** Writes the conversation into the target program, after what it holds already when that can be done. */
export async function deliver(run: Run, input: DeliveryInput): Promise<Delivery> {
  const { cfg, req } = run
  const { link, prepared, target } = input
  const { messages, meta } = prepared
  const adapter = run.adapters.adapterFor(target)
  const before = input.entry ?? newEntry(run, link, target)
  const { sessionId, path, readCursor = {} } = before
  const held = heldBy(before, messages)
  const appends = held > 0
  const ctx = ctxForEntry(run, link, before)
  const from = nativeOf(input.from)
  const crossAccount =
    req.crossAccount ||
    link.links.some((entry) => entry.provider === target && ctxForEntry(run, link, entry).home !== ctx.home)

  const written = await adapter.write({
    session: prepared,
    ctx,
    ...(appends
      ? { mode: 'append', target: { sessionId, path, cursor: readCursor }, appendFrom: held }
      : { mode: 'create', appendFrom: 0 }),
    handshake: buildHandshake(prepared, {
      from: { ...from, cliVersion: meta.cliVersion, model: meta.model },
      to: { provider: target, sessionId: sessionId || undefined },
      ...input.extra,
    }),
    onProgress: input.onWrite,
    namesModel: req.inChat,
    options: {
      structuredTools: cfg.codexStructuredTools,
      prettyTranscript: cfg.codexPrettyTranscript,
      ...(crossAccount && { rawFirst: false }),
    },
  })

  const last = messages.findLast(({ synthetic }) => !synthetic) ?? messages.at(-1)
  const entry: LinkEntry = {
    ...before,
    sessionId: written.sessionId,
    path: written.path ?? path,
    home: ctx.home,
    state: 'ok',
    readCursor: written.cursor,
    lastSeenMtime: written.cursor.mtime,
    ...(written.path && (await seeFile(written.path))),
    writtenThrough: last && {
      msgId: last.id,
      count: messages.length,
      at: Date.now(),
      ...(last !== messages.at(-1) && { sealed: true }),
    },
  }
  const patch = adapter.resumeSpec(entry.sessionId, ctx)
  const warnings = allWarnings(written.warnings)
  return {
    entry: { ...entry, nativeProjection: await readBack(run, input, entry) },
    replaced: sessionId && sessionId !== entry.sessionId ? nativeOf(before) : undefined,
    record: {
      at: Date.now(),
      from,
      to: nativeOf(entry),
      messages: written.written,
      mode: adapter.caps.level,
      warnings,
    },
    patch: withPaneCommand(patch, req),
    delivered: { [entryKey(entry)]: await deliveredFingerprints(messages) },
  }
}

/** The one delivery of a hand-off or a copy, with its progress in messages. A failure is answered as its text. */
export async function deliverCounted(run: Run, input: DeliveryInput): Promise<Delivery | string> {
  const total = input.prepared.messages.length
  run.progress('write', 0, total)
  const onWrite = stepProgress(run, 'writeTarget', total)
  return deliver(run, { ...input, onWrite, onReadBack: stepProgress(run, 'readBack', total) }).catch(fileFailure)
}

/** Puts the written session into its conversation's link, in the place of the one that it replaced. */
export async function recordDelivery({ links, conversationId }: Run, { entry, replaced }: Delivery) {
  if (replaced) await links.removeLinkEntry(conversationId, replaced)
  return links.upsertLink({ conversationId, entry })
}

/** What the answer of a hand-off or a copy says of the written session. */
export const writtenSession = ({ entry, patch, record }: Delivery) => ({
  ...nativeOf(entry),
  path: entry.path,
  patch,
  messages: record.messages,
})

/** Writers repeat a warning for every message, and the report repeats the collection's: the user reads each once. */
export const allWarnings = (...lists: string[][]): string[] => [...new Set(lists.flat())]
