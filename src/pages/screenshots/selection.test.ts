import { expect, test } from 'vitest'
import { handleAt, moveSel, physSize, resizeSel } from './selection.ts'

const sel = { x: 100, y: 100, w: 200, h: 100 }
const bounds = { x: 0, y: 0, w: 1000, h: 500 }

test.each([
  [{ x: 108, y: 92 }, 'nw'],
  [{ x: 308, y: 208 }, 'se'],
  [{ x: 200, y: 108 }, 'n'],
  [{ x: 92, y: 150 }, 'w'],
  [{ x: 200, y: 150 }, 'inside'],
  [{ x: 200, y: 91 }, undefined],
])('a press at %j takes hold of "%s"', (point, zone) => {
  expect(handleAt(sel, point)).toBe(zone)
})

test.each([
  ['w', 250, 0, {}, { x: 300, y: 100, w: 50, h: 100 }],
  ['e', -200, 0, {}, { x: 100, y: 100, w: 1, h: 100 }],
  ['se', 2000, 2000, {}, { x: 100, y: 100, w: 900, h: 400 }],
  ['nw', 50, 0, { square: true }, { x: 150, y: 50, w: 150, h: 150 }],
  ['se', 0, 10, { square: true }, { x: 100, y: 100, w: 200, h: 200 }],
] as const)('dragging "%s" by %i, %i with %j', (handle, dx, dy, options, resized) => {
  expect(resizeSel(handle, sel, dx, dy, bounds, options)).toEqual(resized)
})

test('a selection stops at the edge of its display, and its size is that of the picture', () => {
  expect(moveSel(sel, -500, 900, bounds)).toEqual({ ...sel, x: 0, y: 400 })
  expect(physSize({ x: 0.4, y: 0, w: 1, h: 2 }, { sx: 1.5, sy: 1 })).toEqual({ width: 1, height: 2 })
})
