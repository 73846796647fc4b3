import { expect, test } from 'vitest'
import { place } from './place.ts'

const view = { width: 1000, height: 600 }
const box = (left: number, top: number) => ({ left, top, right: left + 100, bottom: top + 30 })

test.each([
  ['below its anchor', box(50, 50), { width: 200, height: 300 }, 'start', { left: 50, top: 86 }],
  ['at the end of its anchor', box(400, 50), { width: 200, height: 300 }, 'end', { left: 300, top: 86 }],
  ['above, with no room below', box(50, 500), { width: 200, height: 300 }, 'start', { left: 50, top: 194 }],
  [
    'right at a point',
    { left: 9, right: 9, top: 20, bottom: 20 },
    { width: 200, height: 300 },
    'start',
    { left: 9, top: 20 },
  ],
  ['within the window', box(950, 50), { width: 200, height: 300 }, 'start', { left: 792, top: 86 }],
  ['on the taller side, shortened', box(50, 350), { width: 200, height: 900 }, 'start', { left: 50, top: 8 }],
] as const)('a popover stands %s', (_, anchor, size, align, expected) => {
  const { maxHeight, ...where } = place(anchor, size, view, align)
  expect(where).toEqual(expected)
  expect(where.top + Math.min(size.height, maxHeight)).toBeLessThanOrEqual(view.height - 8)
})
