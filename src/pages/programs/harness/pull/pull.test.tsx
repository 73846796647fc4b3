// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { renderPage } from '#pages/kit/ui/testing'
import { agentPullCount } from './gesture.ts'
import { AgentPullButton } from './pull-button.tsx'
import { AgentPullPins } from './pull-pins.tsx'
import { useAgentPullQueue } from './queue.ts'

const onLaunch = vi.fn()

beforeEach(async () => {
  useAgentPullQueue.getState().clear('w')
  await renderPage(
    <>
      <AgentPullButton agent="codex" workspaceId="w" onLaunch={onLaunch}>
        Codex
      </AgentPullButton>
      <AgentPullPins workspaceId="w" />
    </>,
  )
  Object.defineProperty(button(), 'offsetWidth', { value: 80 })
})

afterEach(() => {
  vi.clearAllMocks()
})

const button = () => document.querySelector<HTMLButtonElement>('.pull-button')!
const point = (type: string, dy: number, more: PointerEventInit = {}) =>
  act(async () => {
    const init = { bubbles: true, cancelable: true, isPrimary: true, pointerId: 1, clientY: dy, detail: 1, ...more }
    const Event = type.startsWith('pointer') ? PointerEvent : MouseEvent
    button().dispatchEvent(new Event(type, init))
  })
const pressEscape = () =>
  act(async () => {
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  })
const meter = () => document.querySelector('.pull-meter output')?.textContent

test.each([
  [0, 17, 0],
  [0, 18, 1],
  [0, 41, 1],
  [0, 42, 2],
  [120, 282, 12],
  [0, 900, 12],
  [121, 282, 0],
])('a pull of %d, %d pixels stands for %d agents', (dx, dy, count) => expect(agentPullCount(dx, dy)).toBe(count))

test('a click starts one agent, a pull as many as its meter says', async () => {
  await point('pointerdown', 0)
  await point('pointerup', 3)
  await point('click', 3)
  expect(onLaunch.mock.calls).toEqual([[1]])
  await point('pointerdown', 0)
  await point('pointermove', 66)
  expect(meter()).toBe('3')
  await point('pointerup', 66)
  await point('click', 66)
  expect(onLaunch.mock.calls).toEqual([[1], [3]])
  expect(meter()).toBeUndefined()
})

test('a pull that was given up starts nothing', async () => {
  await point('pointerdown', 0)
  await point('pointermove', 66)
  await pressEscape()
  await point('pointerup', 66)
  await point('click', 66)
  await point('pointerdown', 0)
  await point('pointermove', 66)
  await point('pointerup', 10)
  await point('click', 10)
  expect(onLaunch).not.toHaveBeenCalled()
})

test('a right click keeps the pulled agents, and pins from one place are one meter', async () => {
  for (const dy of [20, 42]) {
    await point('pointerdown', 0)
    await point('pointermove', dy)
    await point('mousedown', dy, { button: 2 })
    await point('pointerup', dy)
    await point('click', dy)
  }
  expect(onLaunch).not.toHaveBeenCalled()
  const pins = [...document.querySelectorAll('.pull-pin button')]
  expect(pins.map((pin) => pin.textContent)).toEqual(['3'])
  await pressEscape()
  expect(useAgentPullQueue.getState().groups).toEqual([])
})
