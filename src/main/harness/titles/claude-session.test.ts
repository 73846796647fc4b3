import { expect, test } from 'vitest'
import { createNoteClaudeSession } from './claude-session.ts'

const SESSION = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'

test('a pane is bound to each new session once', () => {
  const delivered: string[] = []
  const note = createNoteClaudeSession({
    linkOf: (paneId) => (paneId === 'p' ? { provider: 'claude', sessionId: SESSION } : undefined),
    deliver: (_paneId, sessionId) => delivered.push(sessionId),
  })
  const next = SESSION.replace('7', '8')
  for (const sessionId of [SESSION, next, next, 'x', SESSION]) note('p', sessionId)
  note('other', next)
  expect(delivered).toEqual([next, SESSION])
})
