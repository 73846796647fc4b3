import { expect, test } from 'vitest'
import type { LimitFallbackOffer } from '#shared/programs/limits'
import { failureOf, newsOf } from './outlook.ts'

const RESET = new Date(2100, 0, 5, 18, 0).getTime()

const free = { candidates: [{ status: 'ready' }] } as Partial<LimitFallbackOffer>

test.each<[Partial<LimitFallbackOffer>, string]>([
  [{ status: 'checking' }, ''],
  [{ from: 'claude', mode: 'ask', ...free }, '\nМожно продолжить в другом аккаунте или CLI — откройте панель.'],
  [
    { from: 'codex', mode: 'ask', ...free },
    '\nМожно продолжить в другом аккаунте или CLI — откройте панель. Без вашего выбора агент не продолжит и после сброса.',
  ],
  [{ mode: 'ask' }, '\nНужно ваше решение — откройте панель.'],
  [{ mode: 'ask', choice: 'wait', waitAt: RESET, ...free }, '\nПродолжу сам после сброса в 05.01 18:00.'],
  [
    { mode: 'auto', choice: 'claude:second', waitAt: RESET, ...free },
    '\nПродолжу сам после сброса в 05.01 18:00. Можно и раньше — откройте панель.',
  ],
  [{ mode: 'auto', choice: 'codex', autoAt: 1, ...free }, '\nПродолжу сам в другом аккаунте или CLI.'],
  [{ mode: 'auto', ...free }, '\nНужно ваше решение — откройте панель.'],
])('%j is told as "%s"', (offer, text) => {
  const limit = { kind: 'session', source: 'hook', text: 'Сессия исчерпана', resetsAt: RESET }
  const told = newsOf({ status: 'ready', limit, candidates: [], ...offer } as unknown as LimitFallbackOffer)
  expect(told).toBe(`Сессия исчерпана${text}`)
})

test.each<[Partial<LimitFallbackOffer>, string]>([
  [{ waitAt: RESET }, 'Продолжу сам в 05.01 18:00.'],
  [{}, 'Нужно ваше решение — откройте панель.'],
])('who was to read that it goes on elsewhere reads that it does not: %j', (offer, next) => {
  const text = failureOf({ error: 'Codex не запустился', ...offer } as LimitFallbackOffer)
  expect(text).toBe(`В другом аккаунте или CLI продолжить не удалось: Codex не запустился.\n${next}`)
})
