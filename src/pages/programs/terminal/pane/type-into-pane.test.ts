// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { inputDrops } from './registries.ts'
import { typeIntoPane } from './type-into-pane.ts'

test('a text goes to the program, or to the pane when none runs', () => {
  const ptyInput = vi.fn()
  const drop = vi.fn()
  fakeBridge({ ptyInput })
  inputDrops.set('a', { host: document.body, drop })
  typeIntoPane('a', 'Проверь')
  usePaneRuntimeStore.getState().noteExit('a', { exitCode: 0 })
  typeIntoPane('a', 'Проверь ещё')
  expect([ptyInput.mock.calls, drop.mock.calls]).toEqual([[['a', 'Проверь']], [['Проверь ещё']]])
})
