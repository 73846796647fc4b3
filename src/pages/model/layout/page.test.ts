// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { areaBounds, rememberAreaBounds } from './area.ts'
import { beginGesture, gestureActive } from './gesture.ts'

const area = (attributes: Record<string, string>, width: number, height: number) => {
  const element = document.createElement('div')
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value)
  Object.defineProperty(element, 'clientWidth', { value: width })
  Object.defineProperty(element, 'clientHeight', { value: height })
  document.body.append(element)
  return element
}

beforeEach(() => {
  vi.stubGlobal('innerWidth', 1280)
  vi.stubGlobal('innerHeight', 720)
})
afterEach(() => {
  document.body.replaceChildren()
  vi.unstubAllGlobals()
})

it('measures a workspace on screen, remembers it while hidden, and guesses at last', () => {
  expect(areaBounds('w')).toEqual({ width: 1006, height: 666 })
  const shown = area({ 'data-workspace-area': 'w', class: 'terminals-area' }, 900, 500)
  expect(areaBounds('w')).toEqual({ width: 900, height: 500 })
  expect(areaBounds('other')).toEqual({ width: 900, height: 500 })
  shown.remove()
  area({ 'data-workspace-area': 'w', class: 'terminals-area' }, 0, 0)
  rememberAreaBounds('w', { width: 0, height: 300 })
  expect(areaBounds('w')).toEqual({ width: 900, height: 500 })
  vi.stubGlobal('innerWidth', 400)
  vi.stubGlobal('innerHeight', 200)
  expect(areaBounds('other')).toEqual({ width: 320, height: 240 })
})

it('follows a gesture until its one end', () => {
  const onMove = vi.fn()
  const onEnd = vi.fn()
  const end = beginGesture(onMove, onEnd)
  expect(gestureActive()).toBe(true)
  window.dispatchEvent(new PointerEvent('pointermove', { buttons: 1 }))
  expect(onMove).toHaveBeenCalledTimes(1)
  window.dispatchEvent(new PointerEvent('pointermove', { buttons: 0 }))
  end()
  window.dispatchEvent(new PointerEvent('pointermove', { buttons: 1 }))
  expect([onMove.mock.calls.length, onEnd.mock.calls.length, gestureActive()]).toEqual([1, 1, false])
})
