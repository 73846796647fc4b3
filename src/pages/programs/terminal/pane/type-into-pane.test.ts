// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { inputDrops } from './registries.ts'
import { typeIntoPane } from './type-into-pane.ts'

test('a text goes to the program, or to the pane when none runs', () => {
  const ptyInput = vi.fn()
  const drop = vi.fn()
  fakeBridge({ ptyInput })
  let held = false
  inputDrops.set('a', { host: document.body, holds: () => held, drop })
  typeIntoPane('a', 'Проверь')
  held = true
  typeIntoPane('a', 'Проверь ещё')
  expect([ptyInput.mock.calls, drop.mock.calls]).toEqual([[['a', 'Проверь']], [['Проверь ещё']]])
})
