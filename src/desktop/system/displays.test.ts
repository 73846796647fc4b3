import { expect, test, vi } from 'vitest'
import type { Display, Rect } from '../types.ts'
import { createDisplays } from './displays.ts'

const display = (id: number, x: number, primary = false): Display => {
  const bounds = { x, y: 0, width: 1000, height: 800 }
  return { id, bounds, workArea: bounds, scaleFactor: 1, primary }
}

test.each<[string, Rect, number]>([
  ['lies on one', { x: 1100, y: 10, width: 100, height: 100 }, 2],
  ['lies on both, mostly the first', { x: 700, y: 0, width: 400, height: 100 }, 1],
  ['lies beside all', { x: 5000, y: 0, width: 100, height: 100 }, 2],
])('a rectangle that %s', (_, rect, id) => {
  expect(createDisplays([display(1, 0, true), display(2, 1000)]).matching(rect).id).toBe(id)
})

test('only a real change is told, and the last display never vanishes', () => {
  const displays = createDisplays([display(1, 0, true)])
  const changed = vi.fn()
  displays.on('changed', changed)
  displays.set([display(1, 0, true)])
  displays.set([])
  expect(changed).not.toHaveBeenCalled()
  displays.set([display(1, 0), display(2, 1000, true)])
  expect(changed).toHaveBeenCalledOnce()
  expect(displays.primary().id).toBe(2)
})
