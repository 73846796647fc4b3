import { expect, test } from 'vitest'
import type { PhoneInputEvent } from '#shared/phone'
import { mergeInput } from './merge-input.ts'

const scroll = (x: number, dy: number): PhoneInputEvent => ({ t: 'scroll', x, y: 0.5, dx: 1, dy })
const key = (name: 'delete' | 'home', n?: number): PhoneInputEvent => ({ t: 'key', key: name, ...(n && { n }) })

test.each<[string, PhoneInputEvent, PhoneInputEvent, PhoneInputEvent | undefined]>([
  [
    'turns of the wheel add up where the last one was',
    scroll(0.1, 2),
    scroll(0.4, -3),
    { ...scroll(0.4, -1), dx: 2 } as PhoneInputEvent,
  ],
  ['texts follow each other', { t: 'text', text: 'при' }, { t: 'text', text: 'вет' }, { t: 'text', text: 'привет' }],
  ['the same key is counted', key('delete', 3), key('delete'), key('delete', 4)],
  ['a key that leads somewhere is pressed each time', key('home'), key('home'), undefined],
  ['different keys keep their order', key('delete'), { t: 'key', key: 'enter' }, undefined],
  ['text after a key', key('delete'), { t: 'text', text: 'a' }, undefined],
  ['taps', { t: 'tap', x: 0, y: 0 }, { t: 'tap', x: 0, y: 0 }, undefined],
])('%s', (_name, previous, next, merged) => {
  expect(mergeInput(previous, next)).toEqual(merged)
})
