// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { SessionListRow } from '#shared/programs/conversations'
import { heightOf, layOut } from './layout.ts'

test('a title that does not fit its line makes the row higher', () => {
  // Every letter is 10 pixels wide, but "AV" moves together.
  const measureText = (text: string) => ({ width: text.length * 10 - (text.includes('AV') ? 6 : 0) })
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue({ measureText } as never)
  const row = (title: string, more = {}) => ({ title, mtime: 0, ...more }) as SessionListRow
  const rows = [
    row('x'),
    row('x'.repeat(29)),
    row('x'.repeat(30)),
    row('AV'.padEnd(30, 'x')),
    row('x'.repeat(29), { forkedFrom: {} }),
    row('x'.repeat(500)),
  ]
  expect(layOut(rows, { width: 300, font: '13px x' }).map(heightOf)).toEqual([32 + 56, 56, 74, 56, 74, 74])
})
