import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'
import {
  type CanonBlock,
  type CanonMessage,
  type CanonMeta,
  type CanonRole,
  type CanonSession,
  emptyPending,
  emptyReport,
  YELTO_SESSION_SCHEMA,
} from '#shared/programs/canon'
import type { ProviderId } from '#shared/programs/sessions'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import type { AdapterContext, SessionRef } from './types.ts'

/** A message of a program that has no records of its own. */
export const said = (role: CanonRole, ...blocks: (string | CanonBlock)[]): CanonMessage => ({
  id: '',
  role,
  seq: 0,
  blocks: blocks.map((block) => (typeof block === 'string' ? { type: 'text', text: block } : block)),
  origin: { provider: 'generic', sessionId: 'elsewhere' },
})

export const conversationOf = (messages: CanonMessage[], meta: Partial<CanonMeta> = {}): CanonSession => ({
  schema: YELTO_SESSION_SCHEMA,
  conversationId: 'c_1',
  meta: { sourceProvider: 'generic', sourceSessionId: 'elsewhere', cwd: '/p', title: 'Вход', updatedAt: 1, ...meta },
  messages: messages.map((message, seq) => ({ ...message, seq, id: message.id || `m_${seq}` })),
  pending: emptyPending(),
  report: emptyReport(),
})

export const refTo = (provider: ProviderId, sessionId: string, path?: string): SessionRef => ({
  provider,
  sessionId,
  path,
  title: '',
  mtime: 0,
  size: 0,
})

/** Texts stand as they are. */
export const jsonLines = (records: readonly unknown[]): string =>
  records.map((record) => `${typeof record === 'string' ? record : JSON.stringify(record)}\n`).join('')

export const linesOfFile = (path = '') =>
  readFileSync(path, 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line))

/** An empty store of a program, which ends with the test. */
export function createStore() {
  const home = mkdtempSync(join(tmpdir(), 'store-'))
  onTestFinished(() => removeFolder(home))
  const ctx: AdapterContext = { home, cwd: '/p', env: {}, cmd: '' }
  function put(file: string, content: string): string {
    const path = join(home, file)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
    return path
  }
  return { home, ctx, put }
}
