// @vitest-environment happy-dom

import { expect, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import type { TtsAudio } from '#shared/voice'
import { listen } from './say.ts'

test('why the main process does not speak is told once for each command', () => {
  let say = (_audio: TtsAudio | null) => {}
  let fail = (_failure: { code: string; message: string }) => {}
  fakeBridge({
    onYeltSay(heard) {
      say = heard
      return () => {}
    },
    onYeltSayError(heard) {
      fail = heard
      return () => {}
    },
  })
  const told: string[] = []
  listen((message) => void told.push(message))
  const failure = { code: 'service', message: 'нет такой модели' }
  fail(failure)
  fail(failure)
  expect(told).toEqual(['Ответ не озвучен: нет такой модели'])
  // The next command ends what was being said.
  say(null)
  fail(failure)
  expect(told).toHaveLength(2)
})
