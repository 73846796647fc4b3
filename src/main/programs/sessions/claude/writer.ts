import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { idOrNothing, objectOrEmpty, recordsOfLines } from '#shared/base'
import { cursorOf } from '../cursor.ts'
import { known } from '../fields.ts'
import { isProgramNote, ownRecords } from '../messages.ts'
import { readTailText } from '../scan.ts'
import { readJsonLines } from '../stream/read-lines.ts'
import { appendLines, encodeLines, writeWhole } from '../stream/write-lines.ts'
import type { AdapterWriteRequest, AdapterWriteResult } from '../types.ts'
import { locateTranscript, transcriptOf } from './listing.ts'
import { withFittingPictures } from './pictures.ts'
import { isSessionName, standardPath } from './project-key.ts'
import { createRecorder } from './records.ts'
import { speakerOf } from './transcript.ts'
import { resetClaudeSessionCache } from './transcript-index.ts'

const TAIL_BYTES = 262_144
const ID_TRIES = 5

interface Place {
  sessionId: string
  path: string
  exists: boolean
}

function spokenUuid(value: unknown): string | undefined {
  const record = objectOrEmpty(value)
  // What hangs on a sub-agent's record has the sub-agent's history in place of the conversation's.
  return speakerOf(record) && record.isSidechain !== true ? idOrNothing(record.uuid) : undefined
}

async function lastConversationalUuid(path: string): Promise<string | undefined> {
  const tail = await readTailText(path, (await stat(path)).size, TAIL_BYTES)
  let last = recordsOfLines(tail.text).map(spokenUuid).findLast(Boolean)
  if (last || !tail.cut) return last
  await readJsonLines(path, (record) => {
    last = spokenUuid(record) ?? last
  })
  return last
}

/** Claude Code finds a session by its file's name in all projects, so an id must be free in the whole store. */
async function newPlace(home: string, cwd: string, warnings: string[], wanted?: string): Promise<Place> {
  for (let tries = 0; tries < ID_TRIES; tries++) {
    const sessionId = (tries === 0 && wanted) || randomUUID()
    const taken = await locateTranscript(home, cwd, sessionId)
    if (!taken) return { sessionId, path: standardPath(home, cwd, sessionId), exists: false }
    warnings.push(`id ${sessionId} уже занят в сторе claude — взят новый`)
  }
  throw new Error('claude: не удалось подобрать свободный id сессии')
}

async function placeFor({ ctx: { home }, mode, target }: AdapterWriteRequest, cwd: string, warnings: string[]) {
  if (mode !== 'append' || !target || !isSessionName(target.sessionId)) return newPlace(home, cwd, warnings)
  const { sessionId } = target
  const path = (await transcriptOf(home, sessionId, target.path)) ?? standardPath(home, cwd, sessionId)
  if (existsSync(path)) return { sessionId, path, exists: true }
  warnings.push('целевой файл сессии исчез — создан заново с тем же id')
  return newPlace(home, cwd, warnings, sessionId)
}

export async function writeTranscript(request: AdapterWriteRequest): Promise<AdapterWriteResult> {
  const { session, ctx, appendFrom, handshake } = request
  const warnings: string[] = []
  const cwd = ctx.cwd.trim() || session.meta.cwd.trim()
  const { sessionId, path, exists } = await placeFor(request, cwd, warnings)

  const carried = session.messages
    .slice(exists ? Math.max(0, appendFrom) : 0)
    .filter((message) => !isProgramNote(message) || ownRecords(message, 'claude').length > 0)
  const messages = await withFittingPictures(carried, warnings)
  const parent = exists ? await lastConversationalUuid(path) : undefined
  if (exists && !parent) warnings.push('в целевом файле нет разговорных записей — цепочка начата заново')
  if (parent && !appendFrom) warnings.push('append с нулевого сообщения: история будет продублирована')
  const written = messages.length + (handshake ? 1 : 0)
  if (written === 0) warnings.push('переносить нечего — записана пустая сессия')

  const recorder = createRecorder(sessionId, cwd, parent ?? null, warnings)
  const records = recorder.records(request, messages, exists ? undefined : session.meta.title)
  await (exists ? appendLines(path, records) : writeWhole(path, encodeLines(records)))
  resetClaudeSessionCache()
  const cursor = known({ ...(await cursorOf(path)), lastNativeId: recorder.lastUuid() })
  return { provider: 'claude', sessionId, path, written, cursor, warnings }
}
