import { expect, test } from 'vitest'
import { FIRST_VIEW, shownView, wheelFactor, zoomed } from './view.ts'

const BOX = { width: 1016, height: 766 }

test.each([
  [4000, 3000, 0, BOX, 0.25],
  [100, 100, 0, BOX, 1],
  [100, 2000, 90, BOX, 0.5],
  [100, 100, 0, { width: 10, height: 500 }, 0.02],
  [4000, 3000, 0, { width: 0, height: 0 }, 1],
])('%i × %i, turned by %i, is fitted into %o at %d', (width, height, rot, box, scale) => {
  expect(shownView({ ...FIRST_VIEW, x: 50, rot }, { width, height }, box)).toMatchObject({ scale, x: 0 })
})

test('the point under the pointer stays, and at the limit nothing moves', () => {
  const point = { x: 100, y: -40 }
  const view = zoomed({ ...FIRST_VIEW, scale: 0.25, x: 20 }, 4, point)
  expect(view).toEqual({ scale: 1, x: -220, y: 120, rot: 0, fitted: false })
  const largest = zoomed(view, 1000, point)
  expect([largest.scale, zoomed(largest, 1.25, point)]).toEqual([40, largest])
})

test('the wheel enlarges when turned away, and by no more than a step', () => {
  expect([-100, 1000].map((delta) => wheelFactor(delta).toFixed(4))).toEqual(['1.1972', '0.6492'])
})
