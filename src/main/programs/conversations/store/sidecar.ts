import { readdir, rm, rmdir, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { jsonPieces, type OnProgress, withProgress } from '#main/base/timing'
import { readJsonLines } from '#main/programs/sessions'
import { isRecord, objectOrEmpty, parsedOrNothing, serialQueues, wholeNumber } from '#shared/base'
import { orMissing, readTextRetry, readWithRetry, sweepAtomicTemps, writeJsonAtomic } from '#shared/platform'
import {
  type CanonMessage,
  type CanonSession,
  emptyPending,
  emptyReport,
  transcriptPieces,
  YELTO_SESSION_SCHEMA,
} from '#shared/programs/canon'
import type { HandoffRecord } from '#shared/programs/conversations'
import { writePieces } from './write-pieces.ts'

const SIDECAR_SCHEMA = 'yelto-session-sidecar/1'

/** By `entryKey`: one fingerprint for each message that the session is known to hold. */
export type Delivered = Record<string, string[]>

interface SidecarMeta extends Pick<CanonSession, 'conversationId' | 'meta' | 'pending' | 'report'> {
  schema: string
  handoffs: HandoffRecord[]
  deliveredHash: Delivered
  count: number
  updatedAt: number
  /** messages that the file lacks at its start; we never write it */
  droppedHead?: number
}

export interface SidecarState {
  session: CanonSession
  delivered: Delivered
  droppedHead: number
  /** no message is missing */
  complete: boolean
}

interface SidecarExtra {
  handoffs?: HandoffRecord[]
  delivered?: Delivered
  /** told in messages */
  onProgress?: OnProgress
}

export function safeId(conversationId: string): string {
  const name = conversationId.replace(/[^\w.-]/g, '').slice(0, 64)
  return /^\.*$/.test(name) ? 'unknown' : name
}

const emptyMeta = (conversationId: string): SidecarMeta => ({
  schema: SIDECAR_SCHEMA,
  conversationId,
  meta: { sourceProvider: 'generic', sourceSessionId: '', cwd: '', title: '', updatedAt: Date.now() },
  pending: emptyPending(),
  report: emptyReport(),
  handoffs: [],
  deliveredHash: {},
  count: 0,
  updatedAt: Date.now(),
})

function* messageLines(messages: Iterable<CanonMessage>): Generator<string> {
  for (const message of messages) {
    yield* jsonPieces(message)
    yield '\n'
  }
}

async function readMessages(path: string, onProgress?: OnProgress) {
  const messages: CanonMessage[] = []
  let broken = 0
  function take(value: unknown) {
    if (isRecord(value) && Array.isArray(value.blocks)) messages.push(value as unknown as CanonMessage)
    else broken++
  }
  const { size } = await stat(path)
  await readJsonLines(path, take, (bytes) => onProgress?.(bytes, size))
  return { messages, broken }
}

/** Our own copy of every conversation that was collected, each in a folder of `sessionsDir`. */
export function createSidecars(sessionsDir: string) {
  const queues = serialQueues()
  const serialize = <T>(conversationId: string, task: () => Promise<T>) => queues.run(safeId(conversationId), task)

  function sidecarPaths(conversationId: string) {
    const dir = join(sessionsDir, safeId(conversationId))
    return {
      dir,
      canon: join(dir, 'canon.jsonl'),
      meta: join(dir, 'meta.json'),
      transcript: join(dir, 'transcript.md'),
    }
  }

  /** The defaults, when the file is missing or broken. Rejects for one that can't be read: they would be written over it. */
  async function readSidecarMeta(conversationId: string): Promise<SidecarMeta> {
    const stored = parsedOrNothing((await orMissing(readTextRetry(sidecarPaths(conversationId).meta))) ?? '')
    if (!isRecord(stored) || !stored.meta) return emptyMeta(conversationId)
    return {
      ...emptyMeta(conversationId),
      ...stored,
      pending: { ...emptyPending(), ...objectOrEmpty(stored.pending) },
      report: { ...emptyReport(), ...objectOrEmpty(stored.report) },
      handoffs: Array.isArray(stored.handoffs) ? stored.handoffs : [],
      deliveredHash: isRecord(stored.deliveredHash) ? (stored.deliveredHash as Delivered) : {},
    }
  }

  async function writeMeta(conversationId: string, session: CanonSession, extra: SidecarExtra) {
    const current = await readSidecarMeta(conversationId)
    const record: SidecarMeta = {
      ...current,
      schema: SIDECAR_SCHEMA,
      conversationId,
      meta: session.meta,
      pending: session.pending,
      report: session.report,
      handoffs: extra.handoffs ?? current.handoffs,
      deliveredHash: { ...current.deliveredHash, ...extra.delivered },
      count: session.messages.length,
      updatedAt: Date.now(),
      droppedHead: undefined,
    }
    await writeJsonAtomic(sidecarPaths(conversationId).meta, record, { backup: false })
  }

  return {
    readSidecarMeta,

    /** Nothing when there is no copy. One that can't be read is no such case: it would be written over. */
    async readSidecarState(conversationId: string, onProgress?: OnProgress): Promise<SidecarState | null> {
      const { canon } = sidecarPaths(conversationId)
      const read = await orMissing(readWithRetry(() => readMessages(canon, onProgress)))
      if (!read) return null
      const { messages, broken } = read
      const { meta, pending, report, deliveredHash, ...record } = await readSidecarMeta(conversationId)
      if (broken > 0) report.warnings = [...report.warnings, `сайдкар: пропущено битых строк — ${broken}`]
      const droppedHead = wholeNumber(record.droppedHead)
      return {
        session: { schema: YELTO_SESSION_SCHEMA, conversationId, meta, messages, pending, report },
        delivered: deliveredHash,
        droppedHead,
        complete: droppedHead === 0 && broken === 0,
      }
    },

    writeSidecar: (conversationId: string, session: CanonSession, extra: SidecarExtra = {}): Promise<void> =>
      serialize(conversationId, async () => {
        await writePieces(
          sidecarPaths(conversationId).canon,
          messageLines(withProgress(session.messages, extra.onProgress)),
        )
        await writeMeta(conversationId, session, extra)
      }),

    /** Adds to what `writeSidecar` stored of the same session, without writing its messages again. */
    amendSidecar: (conversationId: string, session: CanonSession, extra: SidecarExtra): Promise<void> =>
      serialize(conversationId, () => writeMeta(conversationId, session, extra)),

    /** Answers the file's path. */
    writeTranscript: (session: CanonSession): Promise<string> =>
      serialize(session.conversationId, async () => {
        const { transcript } = sidecarPaths(session.conversationId)
        await writePieces(transcript, transcriptPieces(session))
        return transcript
      }),

    /** Never fails. A folder that still holds a transcript stays for a while: an agent may have been told to read it. */
    deleteSidecar: (conversationId: string): Promise<void> =>
      serialize(conversationId, async () => {
        const { dir, canon, meta } = sidecarPaths(conversationId)
        await Promise.allSettled([rm(canon), rm(meta), sweepAtomicTemps(canon, 0)])
        await Promise.allSettled([rmdir(dir)])
      }),

    /** Removes the transcripts that conversations removed before `cutOff` have left. */
    async sweepTranscripts(isKnown: (conversationId: string) => boolean, cutOff: number): Promise<void> {
      const folders = await readdir(sessionsDir, { withFileTypes: true }).catch(() => []) // nothing was ever handed over
      for (const { name } of folders.filter((entry) => entry.isDirectory() && !isKnown(entry.name))) {
        const { dir, transcript } = sidecarPaths(name)
        const [left, ...others] = await readdir(dir).catch(() => [])
        // The folder has the time of the removal.
        const isOld = await stat(dir)
          .then(({ mtimeMs }) => mtimeMs < cutOff)
          .catch(() => false)
        if (!isOld || others.length > 0 || left !== basename(transcript)) continue
        await serialize(name, () => Promise.allSettled([rm(dir, { recursive: true })]))
      }
    },
  }
}

export type Sidecars = ReturnType<typeof createSidecars>
