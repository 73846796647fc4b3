import { existsSync } from 'node:fs'
import { withProgress } from '#main/base/timing'
import { cursorOf } from '../cursor.ts'
import type { Json } from '../fields.ts'
import { appendLines, encodeLines, writeWhole } from '../stream/write-lines.ts'
import type { AdapterWriteRequest, AdapterWriteResult } from '../types.ts'
import { rolloutLine } from './format.ts'
import { createLineMaker } from './lines.ts'
import { lastOrdinal, packPaginatedTurns } from './paginated.ts'
import { modelProviderOf, repairCodexSessionProvider } from './provider-repair.ts'
import { codexCliVersion, rememberCodexRollout, rolloutOf, rolloutPath } from './rollouts.ts'
import { uuidV7 } from './session-id.ts'

function freePlace(home: string, when: Date): { sessionId: string; path: string } {
  const sessionId = uuidV7()
  const path = rolloutPath(home, sessionId, when)
  return existsSync(path) ? freePlace(home, when) : { sessionId, path }
}

async function metaLine({ ctx, session }: AdapterWriteRequest, id: string, timestamp: string): Promise<Json> {
  return rolloutLine(timestamp, 'session_meta', {
    id,
    session_id: id,
    timestamp,
    cwd: ctx.cwd.trim() || session.meta.cwd.trim() || process.cwd(),
    originator: 'yeltocode',
    cli_version: await codexCliVersion(ctx.home),
    model_provider: modelProviderOf(ctx.cmd, ctx.home),
    source: 'cli',
    // With "paginated" Codex would look for the history in its database, and find none.
    history_mode: 'legacy',
  })
}

export async function writeRollout(request: AdapterWriteRequest): Promise<AdapterWriteResult> {
  const { session, ctx, mode, target, appendFrom, handshake } = request
  const when = new Date()
  const maker = createLineMaker(when.toISOString(), request.options)
  const warnings: string[] = []
  let written = 0
  let lines = 0

  function* body(from: number, first: Json[] = []): Generator<Json> {
    yield* first
    if (handshake) yield* maker.said('user', handshake)
    for (const message of withProgress(session.messages.slice(from), request.onProgress)) {
      const made = maker.linesOf(message)
      if (made.length > 0) written++
      yield* made
    }
  }

  /** Counts the lines, and numbers them on where the file's last has the number `after`. */
  function* counted(made: Iterable<Json>, after?: number): Generator<Json> {
    for (const line of made) {
      lines++
      yield after === undefined ? line : { ...line, ordinal: after + lines }
    }
  }

  async function create() {
    const place = freePlace(ctx.home, when)
    const meta = await metaLine(request, place.sessionId, when.toISOString())
    await writeWhole(place.path, encodeLines(counted(body(0, [meta]))))
    return place
  }

  async function append() {
    const path = target && (await rolloutOf(ctx.home, target.sessionId, target.path))
    if (!target || !path) {
      warnings.push('файл целевой сессии Codex не найден — беседа записана в новую сессию')
      return create()
    }
    const { sessionId } = target
    if (!appendFrom && session.messages.length > 0) {
      warnings.push('дозапись без appendFrom: в файл записана вся беседа целиком')
    }
    const after = await lastOrdinal(path)
    repairCodexSessionProvider(path, ctx.home)
    const plain = body(Math.max(0, appendFrom))
    const made = after === undefined ? plain : packPaginatedTurns(plain, sessionId, when)
    const { closedLine } = await appendLines(path, counted(made, after))
    if (closedLine) warnings.push('файл сессии не заканчивался переводом строки — добавлен перед дозаписью')
    lines += target.cursor.lines ?? 0
    return { sessionId, path }
  }

  const { sessionId, path } = await (mode === 'append' ? append() : create())
  rememberCodexRollout(sessionId, ctx.home, path)
  const cursor = { ...(await cursorOf(path)), lines }
  return { provider: 'codex', sessionId, path, written, cursor, warnings: [...warnings, ...maker.warnings()] }
}
