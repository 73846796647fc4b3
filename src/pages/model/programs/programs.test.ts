// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { mergeEngines } from './cards.tsx'
import { useEnginesStore } from './store.ts'

const idsOf = (cards: readonly { id: string }[]) => cards.map(({ id }) => id)

test('the laptop has a card only while its launcher is found', () => {
  expect(mergeEngines()).toHaveLength(11)
  expect(idsOf(mergeEngines([{ id: 'claude-laptop', found: true }]))).not.toContain('claude-laptop')
  const cards = mergeEngines([{ id: 'claude-laptop', found: true, command: 'powershell x' }])
  expect(cards[1]).toMatchObject({ id: 'claude-laptop', command: 'powershell x' })
})

test('what was found out about a program completes its card', () => {
  const cards = mergeEngines([
    { id: 'opencode', found: true, command: 'opencode --fast', version: '2.0', path: '/bin/opencode' },
    { id: 'kimi', found: false, install: { command: 'uv add kimi' } },
  ])
  const card = (id: string) => cards.find((each) => each.id === id)
  expect(card('opencode')).toMatchObject({ command: 'opencode --fast', found: true })
  expect(card('kimi')).toMatchObject({ found: false, install: { command: 'uv add kimi' } })
  expect(card('gemini')?.found).toBeUndefined()
})

test('programs are looked for at most once a minute, and a failure keeps what is known', async () => {
  const enginesDetect = vi.fn().mockResolvedValue([{ id: 'codex', found: true }])
  fakeBridge({ enginesDetect })
  const { detect } = useEnginesStore.getState()
  const codex = () => useEnginesStore.getState().engines.find(({ id }) => id === 'codex')
  await Promise.all([detect(), detect(true)])
  await detect()
  expect(enginesDetect.mock.calls).toEqual([[{ force: false }]])
  vi.spyOn(console, 'warn').mockReturnValue()
  enginesDetect.mockRejectedValueOnce(new Error('нет связи'))
  await detect(true)
  expect(codex()?.found).toBe(true)
  expect(useEnginesStore.getState().loading).toBe(false)
})
