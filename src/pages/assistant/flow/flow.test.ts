// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { birthPane } from './birth.ts'
import { commandOf } from './command.ts'
import { arc, bez, type Curve, easeInOut, easeOut, section } from './curve.ts'
import { inputLine, paneElement } from './targets.ts'

afterEach(() => void vi.unstubAllGlobals())

function box(top: number, height: number, more: object = {}): HTMLElement {
  const getBoundingClientRect = () => new DOMRect(0, top, 100, height)
  return Object.assign(document.createElement('div'), { getBoundingClientRect, checkVisibility: () => true }, more)
}

test('a curve is measured along its bend, and flights ease at their ends', () => {
  const point = (x: number, y: number) => ({ x, y })
  const bow: Curve = [point(0, 0), point(0, 80), point(80, 80), point(80, 0)]
  expect([0, 0.25, 0.5, 1].map((t) => bez(bow, t))).toEqual([point(0, 0), point(12.5, 45), point(40, 60), point(80, 0)])
  const piece = section(bow, 0.25, 0.75)
  expect([0, 0.5, 1].map((t) => bez(piece, t))).toEqual([0.25, 0.5, 0.75].map((t) => bez(bow, t)))
  expect(arc(bow, 2)).toEqual([0, Math.hypot(40, 60), 2 * Math.hypot(40, 60)])
  expect(arc(bow)).toHaveLength(37)
  expect(arc(bow).at(-1)).toBeCloseTo(160, 0)
  expect([0, 0.25, 0.5, 0.75, 1].map(easeInOut)).toEqual([0, 0.0625, 0.5, 0.9375, 1])
  expect([0, 0.5, 1].map(easeOut)).toEqual([0, 0.875, 1])
})

test('of the places of a pane the first that can be seen is its target', () => {
  const places = [box(0, 7), box(0, 50, { checkVisibility: () => false }), box(0, 8), box(0, 50)]
  for (const place of places) place.dataset.paneId = 'p1'
  document.body.replaceChildren(...places)
  expect(paneElement('p1')).toBe(places[2])
  expect(paneElement('p2')).toBeUndefined()
})

test.each([
  ['at the cursor', 400, box(124, 16), 132],
  ['parked at the top', 400, box(123, 16), 454],
  ['below the edge', 400, box(483, 16), 454],
  ['without height', 400, box(200, 0), 454],
  ['parked in a low pane', 100, box(100, 16), 180],
])('with the hidden field %s a pane takes input at the right height', (_, height, field, line) => {
  const pane = box(100, height)
  field.className = 'xterm-helper-textarea'
  pane.append(field)
  expect(inputLine(pane, pane.getBoundingClientRect())).toBe(line)
})

test('a new pane stays faint and then fades in, unless the user wants no motion', () => {
  const animate = vi.fn()
  for (const matches of [true, false]) {
    vi.stubGlobal('matchMedia', () => ({ matches }))
    birthPane(box(0, 50, { animate }), 420)
  }
  const frames = [{ opacity: 0.14 }, { opacity: 0.14, offset: 0.5 }, { opacity: 1 }]
  expect(animate).toHaveBeenCalledExactlyOnceWith(frames, { duration: 840, easing: 'ease-out' })
})

test("a chat's command is the last thing that its user said", () => {
  const said = (kind: string, text: string) => ({ kind, text })
  const chats = [
    { id: 'a', messages: [said('user', 'раз'), said('user', 'два'), said('reply', 'готово')] },
    { id: 'b', messages: [said('reply', 'привет')] },
  ]
  expect(['a', 'b', 'c'].map((id) => commandOf(chats, id))).toEqual(['два', '', ''])
})
