import { expect, test } from 'vitest'
import { speedOf, TIME_CONTROLS, tcLabel } from './time-controls.ts'

test('the choices go from the fastest game to one without clocks', () => {
  expect(TIME_CONTROLS.map(({ tc, label }) => `${label}: ${speedOf(tc)}`)).toEqual([
    '1 мин: bullet',
    '3 + 2: blitz',
    '5 мин: blitz',
    '10 мин: rapid',
    '15 + 10: rapid',
    'Без часов: free',
  ])
})

test.each([
  [{ base: 90, inc: 0 }, 'bullet', '1.5 мин'],
  [{ base: 15, inc: 1 }, 'bullet', '0.3 + 1'],
  [{ base: 180, inc: 0 }, 'blitz', '3 мин'],
  [{ base: 120, inc: 9 }, 'rapid', '2 + 9'],
  [{ base: 1500, inc: 0 }, 'classical', '25 мин'],
  [{ base: 0, inc: 5 }, 'free', 'Без часов'],
  [undefined, 'free', 'Без часов'],
])('%j is %s and reads "%s"', (tc, speed, label) => expect([speedOf(tc), tcLabel(tc)]).toEqual([speed, label]))
