import { expect, test } from 'vitest'
import { rosterOf } from './roster.ts'

test('a pane whose turn has failed asks nothing, and can be told to go on', async () => {
  const panes = ['asks', 'failed'].map((id) => ({ id, title: id, agent: 'claude' as const }))
  const deps = {
    statusOf: () => 'waiting' as const,
    awaitsAnswer: (id: string) => id === 'asks',
    alive: () => true,
    essence: async () => ({}),
  }
  const [asks, failed] = await rosterOf(panes, false, deps, () => undefined)
  expect(asks).toContain('ждёт человека')
  expect(failed).toContain('примет новое сообщение')
})
