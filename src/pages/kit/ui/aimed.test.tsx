// @vitest-environment happy-dom

import { act } from '@testing-library/react'
import { expect, onTestFinished, test } from 'vitest'
import { IconButton, watchPointer } from './index.ts'
import { renderPage } from './testing.ts'

interface Step {
  at: number
  /** The pointer's place on a line, when it moves. */
  x?: number
  /** The place that the cross takes. */
  cross?: number
  press?: boolean
}

const WIDTH = 24
/** Each trial comes long after the one before. */
let start = 0

test.each<[string, boolean, Step[]]>([
  [
    'is led to the cross',
    true,
    [
      { at: 0, x: 300 },
      { at: 40, x: 105 },
      { at: 120, press: true },
    ],
  ],
  [
    'clicks where a cross has just come, its hand trembling',
    false,
    [
      { at: 0, x: 106 },
      { at: 100, press: true },
      { at: 300, x: 107, cross: 100 },
      { at: 800, press: true },
    ],
  ],
  [
    'clicks there once the cross has been seen',
    true,
    [
      { at: 0, x: 106 },
      { at: 100, press: true },
      { at: 300, cross: 100 },
      { at: 1100, press: true },
    ],
  ],
  [
    'rests where a cross comes by itself',
    false,
    [
      { at: 0, x: 106 },
      { at: 5000, cross: 100 },
      { at: 5300, press: true },
    ],
  ],
  [
    'comes into a row that shows its cross then',
    true,
    [
      { at: 0, x: 106 },
      { at: 30, cross: 100 },
      { at: 90, press: true },
    ],
  ],
  [
    'leaves the cross that came, and returns to it',
    true,
    [
      { at: 0, x: 106 },
      { at: 900, cross: 100 },
      { at: 950, x: 200 },
      { at: 1100, x: 110 },
      { at: 1150, press: true },
    ],
  ],
])('a pointer that %s: the click counts: %s', async (_, counts, steps) => {
  onTestFinished(watchPointer())
  start += 60_000
  let clicks = 0
  const page = await renderPage(<IconButton icon="close" label="Закрыть" onClick={() => clicks++} />)
  const cross = page.querySelector('button')!
  let left = steps.some((step) => step.cross !== undefined) ? 1000 : 100
  cross.getBoundingClientRect = () => new DOMRect(left, 0, WIDTH, WIDTH)
  let x = 0
  let over: Element = page
  const tell = (type: string, timeStamp: number, detail = 0) => {
    const event = new MouseEvent(type, { bubbles: true, clientX: x, clientY: 5, detail })
    over.dispatchEvent(Object.defineProperties(event, { timeStamp: { value: start + timeStamp } }))
  }
  tell('pointermove', -1000)
  for (const step of steps) {
    left = step.cross ?? left
    x = step.x ?? x
    const now = x >= left && x < left + WIDTH ? cross : page
    if (now !== over) {
      over = now
      tell('pointerover', step.at)
    }
    if (step.x !== undefined) tell('pointermove', step.at)
    if (!step.press) continue
    tell('pointerdown', step.at)
    await act(async () => tell('click', step.at, 1))
  }
  expect(clicks).toBe(Number(counts))
})
