// @vitest-environment happy-dom

import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { PhoneInputEvent, PhoneOs } from '#shared/phone'
import { compressGesture } from './gesture.ts'
import { createPointer } from './pointer.ts'
import { createTyping } from './typing.ts'
import { createWheel } from './wheel.ts'

let sent: PhoneInputEvent[]
const send = (event: PhoneInputEvent) => void sent.push(event)

beforeEach(() => {
  vi.useFakeTimers()
  sent = []
})
afterEach(() => void vi.useRealTimers())

describe('gestures', () => {
  const drag = (count: number, ms: number, restMs = 0) => {
    const points = Array.from({ length: count }, (_, index) => ({ x: 0.5, y: 1 - index / count, t: index * ms }))
    const end = points.at(-1)!
    return restMs ? [...points, { ...end, t: end.t + restMs }] : points
  }
  const times = (points: readonly { ms: number }[]) => points.map(({ ms }) => ms)

  test('a quick flick keeps its times', () => {
    expect(times(compressGesture(drag(4, 20), 300, 600))).toEqual([0, 20, 20, 20])
  })
  test('a slow drag is shortened, but leaves the glass as fast as the finger did', () => {
    const gesture = compressGesture(drag(16, 30), 300, 600)
    expect(gesture.map(({ y }) => Math.round((1 - y) * 16))).toEqual([0, 2, 4, 6, 8, 10, 12, 14, 15])
    expect(times(gesture)).toEqual([0, 50, 50, 50, 50, 50, 50, 50, 30])
  })
  test('a finger that stopped rests before it lifts', () => {
    const gesture = compressGesture(drag(15, 130, 200), 300, 600)
    expect(times(gesture).at(-1)).toBe(120)
    expect(times(gesture).reduce((sum, ms) => sum + ms)).toBeLessThan(480)
  })
  test('nothing recorded, nothing done', () => expect(compressGesture([], 300, 600)).toEqual([]))
})

describe('the mouse', () => {
  const BOX = new DOMRect(100, 50, 200, 400)
  const at = (clientX: number, clientY: number) => ({ clientX, clientY })
  const create = (os: PhoneOs) =>
    createPointer({ os, send, box: () => BOX, onPress: (kind) => presses.push(kind), onTrail: () => {} })
  let presses: string[]
  beforeEach(() => {
    presses = []
  })
  const kinds = () => sent.map((event) => (event.t === 'touch' ? event.action : event.t))

  test('an Android phone feels the finger as it moves, and its end at the edge', () => {
    const pointer = create('android')
    expect(pointer.down(at(50, 60))).toBe(false)
    pointer.down(at(200, 250))
    pointer.move(at(210, 250))
    pointer.move(at(250, 250))
    vi.advanceTimersByTime(20)
    pointer.up(at(900, 250))
    pointer.up(at(900, 250))
    expect(sent).toEqual([
      { t: 'touch', action: 'down', x: 0.5, y: 0.5 },
      { t: 'touch', action: 'move', x: 0.75, y: 0.5 },
      { t: 'touch', action: 'up', x: 1, y: 0.5 },
    ])
  })

  test('a view that goes during a drag lifts the finger where it was', () => {
    const pointer = create('android')
    pointer.down(at(200, 250))
    pointer.move(at(250, 250))
    pointer.up()
    vi.advanceTimersByTime(100)
    expect(sent.at(-1)).toEqual({ t: 'touch', action: 'up', x: 0.75, y: 0.5 })
    expect(kinds()).toEqual(['down', 'up'])
  })

  test('an iPhone gets whole taps, and two quick ones also as a double', () => {
    const pointer = create('ios')
    const click = (x: number) => {
      pointer.down(at(x, 250))
      pointer.up(at(x + 3, 250))
    }
    click(200)
    click(203)
    click(203)
    vi.advanceTimersByTime(400)
    click(203)
    expect(kinds()).toEqual(['tap', 'double', 'tap', 'tap'])
    expect(presses).toEqual(kinds())
  })

  test('on an iPhone a long press comes before the hand lifts, and a drag after it begins where it moved off', () => {
    const pointer = create('ios')
    pointer.down(at(200, 250))
    vi.advanceTimersByTime(600)
    pointer.up(at(200, 250))
    expect(sent).toEqual([{ t: 'long', x: 0.5, y: 0.5, ms: 700 }])
    pointer.down(at(200, 250))
    vi.advanceTimersByTime(600)
    pointer.move(at(220, 250))
    vi.advanceTimersByTime(20)
    pointer.move(at(240, 250))
    pointer.up(at(240, 250))
    expect(sent.at(-1)).toMatchObject({ t: 'gesture', points: [{ x: 0.6 }, { x: 0.7 }, { x: 0.7, ms: 8 }] })
  })
})

test('turns of the wheel in a short time are one, with the phone’s sign', () => {
  const turn = createWheel('android', send)
  turn({ deltaX: 0, deltaY: 200, deltaMode: 0 }, { x: 0.1, y: 0.1 })
  turn({ deltaX: 0, deltaY: 3, deltaMode: 1 }, { x: 0.2, y: 0.2 })
  vi.advanceTimersByTime(29)
  expect(sent).toEqual([])
  vi.advanceTimersByTime(1)
  expect(sent).toEqual([{ t: 'scroll', x: 0.2, y: 0.2, dx: -0, dy: -3 }])
})

describe('the keyboard', () => {
  const key = (name: string, more = {}) => ({
    key: name,
    code: '',
    ctrlKey: false,
    metaKey: false,
    altKey: false,
    shiftKey: false,
    getModifierState: () => false,
    ...more,
  })

  test('letters travel together, and keys keep their place among them', () => {
    const typing = createTyping(send, async () => '')
    for (const name of ['п', 'р', 'Enter', 'в']) expect(typing.take(key(name))).toBe(true)
    expect(typing.take(key('F5'))).toBe(false)
    expect(typing.take(key('c', { ctrlKey: true }))).toBe(false)
    vi.advanceTimersByTime(70)
    expect(sent).toEqual([
      { t: 'text', text: 'пр' },
      { t: 'key', key: 'enter' },
      { t: 'text', text: 'в' },
    ])
  })

  test.each([
    ['AltGr', 'win32', { ctrlKey: true, altKey: true, getModifierState: () => true }, '@'],
    ['Option', 'darwin', { altKey: true }, '@'],
    ['Alt', 'linux', { altKey: true }, undefined],
  ])('%s on %s writes a letter, or is no key for the phone', (_name, platform, held, text) => {
    vi.stubGlobal('yelto', { platform })
    expect(createTyping(send, async () => '').take(key('@', held))).toBe(text !== undefined)
    vi.advanceTimersByTime(70)
    expect(sent).toEqual(text ? [{ t: 'text', text }] : [])
    vi.unstubAllGlobals()
  })

  test.each([
    ['м', 'вставка', [{ t: 'text', text: 'вставка' }]],
    ['v', '', []],
  ])('Ctrl+%s pastes "%s"', async (name, clipboard, expected) => {
    const typing = createTyping(send, async () => clipboard)
    expect(typing.take(key(name, { ctrlKey: true, code: 'KeyV' }))).toBe(true)
    await vi.runAllTimersAsync()
    expect(sent).toEqual(expected)
  })

  test('what is typed while the clipboard is read comes after the text', async () => {
    const texts = ['один', 'два']
    const typing = createTyping(send, () => new Promise((resolve) => setTimeout(resolve, 200, texts.shift())))
    for (const name of ['a', 'v', 'b', 'Enter', 'v', 'c']) typing.take(key(name, { ctrlKey: name === 'v' }))
    await vi.runAllTimersAsync()
    expect(sent.map((event) => (event.t === 'text' ? event.text : event.t))).toEqual([
      'a',
      'один',
      'b',
      'key',
      'два',
      'c',
    ])
  })

  test('keys wait no longer than two seconds for a clipboard that nobody hands out', async () => {
    const typing = createTyping(send, () => new Promise(() => {}))
    typing.take(key('v', { ctrlKey: true }))
    typing.take(key('Enter'))
    await vi.advanceTimersByTimeAsync(2000)
    expect(sent).toEqual([{ t: 'key', key: 'enter' }])
  })
})
