import { expect, test } from 'vitest'
import { rosterOf } from './roster.ts'

test('a pane whose turn has failed asks nothing, and says why it failed', async () => {
  const panes = ['asks', 'failed'].map((id) => ({ id, title: id, agent: 'claude' as const }))
  const deps = {
    statusOf: () => 'waiting' as const,
    failureOf: (id: string) => (id === 'failed' ? 'Кончился лимит подписки' : undefined),
    alive: () => true,
    essence: async () => ({}),
  }
  const [asks, failed] = await rosterOf(panes, false, deps, () => undefined)
  expect(asks).toContain('ждёт человека')
  expect(failed).toContain('последний ход не удался: Кончился лимит подписки')
})
