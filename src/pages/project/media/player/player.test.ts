// @vitest-environment happy-dom

import { expect, test } from 'vitest'
import { clock } from './clock.ts'
import { loadPrefs } from './prefs.ts'
import { createPreviewSeeker } from './preview-frames.ts'

test('times read as on a clock', () => {
  expect([59.9, 65, 3725, -1, Number.POSITIVE_INFINITY].map(clock)).toEqual(['0:59', '1:05', '1:02:05', '0:00', '0:00'])
})

test.each([
  ['{"volume":1.7,"rate":1.1,"muted":1}', { volume: 1, muted: false, rate: 1 }],
  ['{"volume":-0.2,"rate":3,"muted":true}', { volume: 0, muted: true, rate: 3 }],
  ['{', { volume: 1, muted: false, rate: 1 }],
])('stored preferences %s', (stored, prefs) => {
  localStorage.setItem('yelto.media.player', stored)
  expect(loadPrefs()).toEqual(prefs)
})

test('the preview seeks one time after another, and skips those in between', () => {
  const { request, arrived } = createPreviewSeeker()
  const copy = { currentTime: 0, duration: 100 }
  const after = (step: () => void) => {
    step()
    return copy.currentTime
  }
  const requests = [10, 20, 30].map((time) => () => request(copy, time))
  const steps = [...requests, () => arrived(copy), () => request(copy, 30.2), () => arrived(copy)]
  expect(steps.map(after)).toEqual([10, 10, 10, 30, 30, 30])
})
