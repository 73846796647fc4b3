import { expect, test } from 'vitest'
import { normalizeVoiceTerms } from '#shared/programs/settings'
import { createCorrector, voiceHints } from './index.ts'

const terms = normalizeVoiceTerms(undefined)

test.each([
  ['открой Елто  код и кодекс', 'открой YeltoCode и Codex'],
  ['зайди на ёлто код точка ру.', 'зайди на yeltocode.ru.'],
  ['кодексы и подкодекс', 'кодексы и подкодекс'],
  ['клод-код работает', 'Claude Code работает'],
])('%s', (heard, written) => expect(createCorrector(terms)(heard)).toBe(written))

test('an alias may hold characters that mean something in a pattern, and its name a "$&"', () => {
  const correct = createCorrector([{ id: 'a', text: 'C++ $&', aliases: ['си (плюс)'], enabled: true }])
  expect(correct('пишу на си (плюс) давно')).toBe('пишу на C++ $& давно')
})

test('hints: the own terms first, each once, and no more than a recogniser takes', () => {
  const context = ['codex', 'Мой\nпроект', '', ...Array.from({ length: 30 }, (_, index) => `имя ${index}`)]
  const hints = voiceHints(terms, context)
  expect(hints.slice(0, 6)).toEqual(['YeltoCode', 'yeltocode.ru', 'Claude Code', 'Codex', 'Мой проект', 'имя 0'])
  expect(hints).not.toContain('имя 17')
  const long = voiceHints(
    [],
    Array.from({ length: 20 }, (_, index) => `${index}${'ж'.repeat(50)}`),
  )
  expect(long).toHaveLength(4)
})
