// @vitest-environment happy-dom

import { createElement } from 'react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import {
  effortsFor,
  permissionModesFor,
  refreshModels,
  useModelCatalogs,
  useModelStore,
} from '#pages/model/agent-options'
import { EffortPicker } from './effort-picker.tsx'

let optionsFor: ReturnType<typeof useModelCatalogs> | undefined

function Probe() {
  optionsFor = useModelCatalogs('codex', { enabled: false })
  return null
}

test('pickers share one request, and keep the last list when a later one fails', async () => {
  const models = [{ value: 'opus-9', label: 'Opus 9', title: '' }]
  const modelsList = vi.fn().mockResolvedValueOnce({ models, source: 'cli', updatedAt: 1, checkedAt: 1 })
  fakeBridge({ modelsList })
  await Promise.all([refreshModels('claude'), refreshModels('claude')])
  expect(modelsList).toHaveBeenCalledTimes(1)
  modelsList.mockRejectedValueOnce(new Error('нет связи'))
  await refreshModels('claude', true)
  expect(useModelStore.getState()).toMatchObject({
    catalogs: { claude: { models, source: 'cache', error: 'нет связи', updatedAt: 1 } },
    loading: { claude: false },
  })
})

test('a chosen model stays in the list that lacks it', async () => {
  await renderPage(createElement(Probe))
  expect(optionsFor?.('codex').map(({ value }) => value)).toEqual([''])
  expect(optionsFor?.('codex', 'gpt-old').at(-1)).toMatchObject({ value: 'gpt-old', label: 'gpt-old' })
  expect(optionsFor?.('shell')).toEqual([])
})

test('a bar sets its effort, the same bar again takes it back', async () => {
  const onChange = vi.fn()
  const draw = (value: string) =>
    renderPage(createElement(EffortPicker, { value, onChange, steps: effortsFor('codex') }))
  const place = await draw('medium')
  const bars = [...place.querySelectorAll('button')]
  expect(bars).toHaveLength(6)
  expect(bars.filter((bar) => bar.dataset.lit)).toHaveLength(2)
  bars[5]?.click()
  bars[1]?.click()
  expect(onChange.mock.calls).toEqual([['ultra'], ['']])
})

test.each([
  ['claude', 'default auto dontAsk acceptEdits plan bypassPermissions', /в самом claude/],
  ['codex', 'default acceptEdits plan bypassPermissions', /в самом Codex/],
  ['opencode', 'bypassPermissions', /в самом OpenCode/],
  ['gemini', '', /./],
])('the rights of %s are those that it knows', (program, values, own) => {
  const [first, ...modes] = permissionModesFor(program)
  expect([first?.title, modes.map(({ value }) => value).join(' ')]).toEqual([expect.stringMatching(own), values])
})
