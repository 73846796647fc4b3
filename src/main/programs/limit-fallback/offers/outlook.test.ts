import { expect, test } from 'vitest'
import type { LimitFallbackOffer } from '#shared/programs/limits'
import { failureOf, newsOf } from './outlook.ts'

const RESET = new Date(2100, 0, 5, 18, 0).getTime()

test.each<[Partial<LimitFallbackOffer>, string]>([
  [{ status: 'checking' }, 'Сессия исчерпана'],
  [{ mode: 'ask' }, 'Сессия исчерпана\nМожно продолжить в другом аккаунте или CLI — откройте панель.'],
  [{ mode: 'auto', choice: 'wait', waitAt: RESET }, 'Сессия исчерпана\nПродолжу сам после сброса в 05.01 18:00.'],
  [{ mode: 'auto', choice: 'codex', autoAt: 1 }, 'Сессия исчерпана\nПродолжу сам в другом аккаунте или CLI.'],
  [{ mode: 'auto' }, 'Сессия исчерпана\nНужно ваше решение — откройте панель.'],
])('%j is told as "%s"', (offer, text) => {
  const limit = { kind: 'session', source: 'hook', text: 'Сессия исчерпана', resetsAt: RESET }
  expect(newsOf({ status: 'ready', limit, ...offer } as LimitFallbackOffer)).toBe(text)
})

test.each<[Partial<LimitFallbackOffer>, string]>([
  [{ waitAt: RESET }, 'Продолжу сам в 05.01 18:00.'],
  [{}, 'Нужно ваше решение — откройте панель.'],
])('who was to read that it goes on elsewhere reads that it does not: %j', (offer, next) => {
  const text = failureOf({ error: 'Codex не запустился', ...offer } as LimitFallbackOffer)
  expect(text).toBe(`В другом аккаунте или CLI продолжить не удалось: Codex не запустился.\n${next}`)
})
