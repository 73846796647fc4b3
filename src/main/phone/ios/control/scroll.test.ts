import { expect, test } from 'vitest'
import { scrollDrags } from './scroll.ts'

const SIZE = { w: 393, h: 852 }
const MIDDLE = { x: 196.5, y: 426 }

test.each([
  ['one notch up', MIDDLE, 0, 1, [{ from: [196.5, 426], to: [196.5, 545.28], ms: 80 }]],
  ['too little', MIDDLE, 0, 0.05, []],
  [
    'more than two drags can do',
    MIDDLE,
    0,
    12,
    [
      { from: [196.5, 153.36], to: [196.5, 749.76], ms: 200 },
      { from: [196.5, 153.36], to: [196.5, 749.76], ms: 200 },
    ],
  ],
  ['near the upper edge, downwards', { x: 5, y: 10 }, 0, -1, [{ from: [39.3, 221.52], to: [39.3, 102.24], ms: 80 }]],
  ['to the left', { x: 10, y: 426 }, -1, 0, [{ from: [117.9, 426], to: [39.3, 426], ms: 80 }]],
])('%s', (_, at, dx, dy, expected) => {
  const drags = scrollDrags(SIZE, at, dx, dy)
  const round = (value = 0) => Math.round(value * 100) / 100
  expect(
    drags.map(([from, to, rest]) => {
      expect(rest).toEqual({ ...to, ms: 80 })
      return { from: [round(from?.x), round(from?.y)], to: [round(to?.x), round(to?.y)], ms: round(to?.ms) }
    }),
  ).toEqual(expected)
})
