import { statSync, utimesSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createWorld } from './test-world.ts'

test('Claude Code is to keep what panes, chats and pins name, however long it rests', async () => {
  const { conversations, claude, newClaude, conversationId, handTo, stored } = createWorld()
  await handTo('codex')
  const [inPane, inChat, pinned, nobodys] = ['п', 'ч', 'з', 'н'].map((word) => newClaude(word, 'о'))
  // The first pane's conversation went on in Codex.
  stored.panes.push({ conversationId }, { agentSessionId: inPane!.sessionId })
  stored.chats.push(inChat!.sessionId)
  await conversations.setLabel(pinned!.conversationId, { pinned: true })
  await conversations.setLabel(nobodys!.conversationId, { title: 'Старая' })
  const sessions = { claude, inPane, inChat, pinned, nobodys }
  const monthAgo = new Date(Date.now() - 30 * 86_400_000)
  for (const session of Object.values(sessions)) utimesSync(session!.path, monthAgo, monthAgo)
  for (const { run } of conversations.upkeep) await run()
  const untouched = Object.entries(sessions).filter(([, session]) => statSync(session!.path).mtimeMs <= +monthAgo)
  expect(untouched.map(([name]) => name)).toEqual(['nobodys'])
})
