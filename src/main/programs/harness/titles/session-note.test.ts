import { expect, test } from 'vitest'
import { createSessionNote } from './session-note.ts'

test('a pane is bound to each new session once, also to one that an earlier process of it had', () => {
  let link = { sessionId: 'first', spawnAt: 1 }
  const delivered: string[] = []
  const note = createSessionNote({
    linkOf: (paneId) => (paneId === 'p' ? link : undefined),
    deliver: (_paneId, sessionId) => delivered.push(sessionId),
  })
  for (const sessionId of ['first', 'second', 'second', 'first', 'second']) note('p', sessionId)
  expect(delivered.splice(0)).toEqual(['second', 'first', 'second'])

  link = { sessionId: 'second', spawnAt: 2 } // the window has it
  note('p', 'second')
  link = { sessionId: 'third', spawnAt: 3 } // the pane was started anew
  for (const sessionId of ['third', 'second']) note('p', sessionId)
  expect(delivered).toEqual(['second'])
})
