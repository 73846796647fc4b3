import { expect, test } from 'vitest'
import { createSpeechGate } from './speech-gate.ts'

/** "." is silence, "s" a soft sound, "L" a loud one; each is a frame of 20 ms. */
const LOUDNESS: Record<string, number> = { '.': 0, s: 0.004, L: 0.2 }

function gated(frames: string, sensitivity = 3): string {
  let passed = ''
  const gate = createSpeechGate(sensitivity, {
    onSpeech: ([sample = 0]) => {
      passed += Object.keys(LOUDNESS).find((name) => Math.fround(LOUDNESS[name]!) === sample)
    },
    onPause: () => {
      passed += '|'
    },
  })
  for (const frame of frames) gate(new Float32Array(320).fill(LOUDNESS[frame]!))
  return passed
}

const pause = '.'.repeat(35)

test.each([
  ['silence', '.'.repeat(100), ''],
  ['the click of a key', `...LL...${pause}`, ''],
  ['a soft beginning and end', `${'.'.repeat(40)}ssLLLss${pause}..`, `${'.'.repeat(15)}ssLLLss${'.'.repeat(33)}|`],
  ['a short pause within a sentence', `LLL${'.'.repeat(30)}LLL`, `LLL${'.'.repeat(30)}LLL`],
  ['two sentences', `LLL${pause}LLL${pause}`, `LLL${pause}|LLL${pause}|`],
])('%s', (_, heard, passed) => expect(gated(heard)).toBe(passed))

test('a whisper is speech for a sensitive one only', () => {
  expect([gated('sss', 1), gated('sss', 3), gated('sss', 5)]).toEqual(['', '', 'sss'])
})
