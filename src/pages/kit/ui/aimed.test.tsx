// @vitest-environment happy-dom

import { act } from '@testing-library/react'
import { useState } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Button, IconButton, watchPointer } from './index.ts'
import { renderPage } from './testing.ts'

interface Step {
  at: number
  /** The pointer's place on a line, when it moves. */
  x?: number
  /** The place that the cross takes. */
  cross?: number
  /** The user turns the wheel. */
  scrolls?: true
  /** A menu lies over everything. */
  covered?: true
  /** Which of quick clicks it is. */
  press?: number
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
      { at: 120, press: 1 },
    ],
  ],
  [
    'clicks where a cross has just come, its hand trembling',
    false,
    [
      { at: 0, x: 106 },
      { at: 100, press: 1 },
      { at: 300, x: 107, cross: 100 },
      { at: 800, press: 1 },
    ],
  ],
  [
    'clicks there once the cross has been seen',
    true,
    [
      { at: 0, x: 106 },
      { at: 100, press: 1 },
      { at: 300, cross: 100 },
      { at: 1100, press: 1 },
    ],
  ],
  [
    'clicks there until it is heard',
    true,
    [
      { at: 0, x: 106 },
      { at: 100, press: 1 },
      { at: 300, cross: 100 },
      { at: 700, press: 1 },
      { at: 950, press: 2 },
      { at: 1200, press: 3 },
    ],
  ],
  [
    'clicks a menu away that lay over the cross, and clicks again',
    true,
    [{ at: 0, x: 106, covered: true }, { at: 500, covered: true, press: 1 }, { at: 600 }, { at: 700, press: 2 }],
  ],
  [
    'rests where a cross comes by itself',
    false,
    [
      { at: 0, x: 106 },
      { at: 5000, cross: 100 },
      { at: 5300, press: 1 },
    ],
  ],
  [
    'rests while the user scrolls the cross there',
    true,
    [
      { at: 0, x: 106 },
      { at: 4900, scrolls: true },
      { at: 5000, cross: 100 },
      { at: 5300, press: 1 },
    ],
  ],
  [
    'comes into a row that shows its cross then',
    true,
    [
      { at: 0, x: 106 },
      { at: 30, cross: 100 },
      { at: 90, press: 1 },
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
      { at: 1150, press: 1 },
    ],
  ],
])('a pointer that %s: the click counts: %s', async (_, counts, steps) => {
  onTestFinished(watchPointer())
  start += 60_000
  let clicks = 0
  /** Whether the last click does what the browser itself makes of it, as to send a form. */
  let mayAct = true
  const page = await renderPage(<IconButton icon="close" label="Закрыть" onClick={() => clicks++} />)
  const cross = page.querySelector('button')!
  let left = steps.some((step) => step.cross !== undefined) ? 1000 : 100
  cross.getBoundingClientRect = () => new DOMRect(left, 0, WIDTH, WIDTH)
  let x = 0
  let over: Element = page
  const isOnCross = () => x >= left && x < left + WIDTH
  document.elementsFromPoint = () => (isOnCross() ? [cross] : [])
  const tell = (type: string, timeStamp: number, detail = 0) => {
    const event = new MouseEvent(type, { bubbles: true, cancelable: true, clientX: x, clientY: 5, detail })
    return over.dispatchEvent(Object.defineProperties(event, { timeStamp: { value: start + timeStamp } }))
  }
  tell('pointermove', -1000)
  for (const step of steps) {
    left = step.cross ?? left
    x = step.x ?? x
    if (step.scrolls) tell('wheel', step.at)
    const now = isOnCross() && !step.covered ? cross : page
    if (now !== over) {
      over = now
      tell('pointerover', step.at)
    }
    if (step.x !== undefined) tell('pointermove', step.at)
    if (!step.press) continue
    tell('pointerdown', step.at)
    await act(async () => {
      mayAct = tell('click', step.at, step.press)
    })
  }
  expect([clicks, mayAct]).toEqual([Number(counts), counts])
})

test.each([
  ['at once', 200, 0, false],
  ['a while later', 900, 0, true],
  ['elsewhere', 200, 60, true],
])('what lies behind a button that a click takes away hears the next press %s: %s', async (_, later, away, isHeard) => {
  onTestFinished(watchPointer())
  start += 60_000
  const heard: string[] = []
  const behind = await renderPage(<p>Панель</p>)
  for (const type of ['pointerdown', 'mousedown']) behind.addEventListener(type, () => heard.push(type))
  const button = document.body.appendChild(document.createElement('button'))
  const tell = (target: Element, type: string, at: number, x = 5) => {
    const event = new MouseEvent(type, { bubbles: true, cancelable: true, clientX: x, clientY: 5 })
    return target.dispatchEvent(Object.defineProperties(event, { timeStamp: { value: start + at } }))
  }
  tell(button, 'pointermove', 0)
  for (const type of ['pointerdown', 'mousedown']) tell(button, type, 1000)
  button.remove()
  if (away) tell(behind, 'pointermove', 1050, 5 + away)
  tell(behind, 'pointerdown', 1000 + later, 5 + away)
  const movesKeyboard = tell(behind, 'mousedown', 1000 + later, 5 + away)
  expect([heard, movesKeyboard]).toEqual([isHeard ? ['pointerdown', 'mousedown'] : [], isHeard])
})

function Changing({ names, onPress }: { names: readonly string[]; onPress(): void }) {
  const [at, setAt] = useState(0)
  const press = () => {
    onPress()
    setAt(1)
  }
  return <Button onClick={press}>{names[at]}</Button>
}

test.each([
  ['becomes another', ['Обновить', 'Остановить'], 150, 1],
  ['becomes another, and is pressed again later', ['Обновить', 'Остановить'], 600, 2],
  ['stays what it was', ['Дальше', 'Дальше'], 150, 2],
  ['counts', ['Ещё 12', 'Ещё 6'], 150, 2],
])('the second click on a button that %s', async (_, names, later, heard) => {
  onTestFinished(watchPointer())
  start += 60_000
  const onPress = vi.fn()
  const page = await renderPage(<Changing names={names} onPress={onPress} />)
  for (const [detail, at] of [[1, 0] as const, [2, later] as const]) {
    const click = new MouseEvent('click', { bubbles: true, cancelable: true, detail })
    Object.defineProperty(click, 'timeStamp', { value: start + at })
    await act(async () => page.querySelector('button')!.dispatchEvent(click))
  }
  expect(onPress).toHaveBeenCalledTimes(heard)
})
