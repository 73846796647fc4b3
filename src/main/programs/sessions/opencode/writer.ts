import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { newOpencodeSessionId } from '#shared/programs/harness'
import { known } from '../fields.ts'
import { encodeLines } from '../stream/write-lines.ts'
import type { AdapterWriteRequest, AdapterWriteResult } from '../types.ts'
import { buildOpencodeExport } from './document.ts'
import { modelFor } from './model.ts'
import { type Answer, commandName, failureOf, findOpencode, type Opencode, SESSION_ID_RE } from './program.ts'
import { IO_TIMEOUT_MS } from './run.ts'

const NOT_INSTALLED = 127

class OpencodeImportError extends Error {
  override name = 'OpencodeImportError'
  readonly warnings: string[]
  readonly stderr: string
  readonly exitCode: number

  constructor(message: string, warnings: string[], { stderr, code }: Pick<Answer, 'stderr' | 'code'>) {
    super(message)
    this.warnings = warnings
    this.stderr = stderr
    this.exitCode = code || 1
  }
}

let last = { stamp: 0, counter: 0 }

function newSessionId(): string {
  const stamp = Date.now()
  last = { stamp, counter: (stamp === last.stamp ? last.counter : 0) + 1 }
  return newOpencodeSessionId(stamp, last.counter)
}

/** The session that the write goes on with. Only 1.x adds to a session that it has. */
function reusedId({ mode, target }: AdapterWriteRequest, { major }: Opencode, warnings: string[]): string | undefined {
  if (mode !== 'append') return undefined
  const id = target?.sessionId ?? ''
  if (!SESSION_ID_RE.test(id)) {
    warnings.push('досинк без известного id сессии opencode — создаём новую')
    return undefined
  }
  warnings.push(
    major < 2
      ? 'opencode не умеет дозапись: повторный import с теми же id (сессия — upsert, сообщения — onConflictDoNothing)'
      : `opencode ${major}.x не дописывает в существующую беседу: перенос создал новую, ${id} осталась как была`,
  )
  return major < 2 ? id : undefined
}

async function runImport(opencode: Opencode, document: unknown, cwd: string): Promise<Answer> {
  const folder = await mkdtemp(join(tmpdir(), 'yelto-opencode-'))
  try {
    const file = join(folder, 'session.json')
    await writeFile(file, encodeLines([document]))
    const v2Words = ['session', 'import', '--standalone', '--directory', cwd, file]
    return await opencode.run(['import', file], v2Words, IO_TIMEOUT_MS)
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {}) // the system clears its temporary files
  }
}

/** An import that failed may have made the session without its messages. */
async function takeBack(opencode: Opencode, id: string, warnings: string[]) {
  const { code, stderr } = await opencode.run(['session', 'delete', id], ['session', 'delete', '--standalone', id])
  if (code !== 0 && !/not found/i.test(stderr)) warnings.push(`в opencode осталась пустая сессия ${id}`)
}

export async function writeOpencodeSession(request: AdapterWriteRequest): Promise<AdapterWriteResult> {
  const { session, ctx, handshake } = request
  const warnings: string[] = []
  const opencode = await findOpencode(ctx)
  if (!opencode) {
    const missing = { stderr: '', code: NOT_INSTALLED }
    throw new OpencodeImportError('opencode не найден в PATH — перенос в него невозможен', warnings, missing)
  }
  const { major } = opencode
  const reused = reusedId(request, opencode, warnings)
  const sessionId = reused ?? newSessionId()
  const model = request.namesModel ? undefined : await modelFor(opencode, session.meta, warnings)
  const from = reused ? request.appendFrom : 0
  const build = buildOpencodeExport(session, { major, sessionId, cwd: ctx.cwd, handshake, from, model })
  warnings.push(...build.warnings)

  const answer = await runImport(opencode, build.data, ctx.cwd)
  const failed = (reason: string) =>
    new OpencodeImportError(`${commandName(opencode, 'import')} ${reason}`, warnings, answer)
  if (answer.code !== 0) {
    if (!reused) await takeBack(opencode, sessionId, warnings)
    throw failed(failureOf(answer))
  }
  // 2.x also ends well when it has imported nothing.
  if (major >= 2 && !answer.stdout.includes(sessionId)) {
    throw failed(`не подтвердил импорт ${sessionId} (такая беседа уже есть?)`)
  }
  const cursor = known({ lines: build.written, lastNativeId: build.lastMessageId, mtime: Date.now() })
  return { provider: 'opencode', sessionId, written: build.written, cursor, warnings }
}
