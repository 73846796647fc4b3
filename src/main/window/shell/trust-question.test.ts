import { expect, test } from 'vitest'
import { trustRequest } from './trust-question.ts'

test.each([
  ['claude', ['.claude', 'CLAUDE.md'], 'запускать свои программы', false],
  ['claude', ['packages/app/CLAUDE.md'], 'следовать указаниям', false],
  ['claude', ['.opencode'], 'запускать свои программы', false],
  ['opencode', ['/home/opencode.json'], 'запускать свои программы', true],
] as const)('for %s and %j it says what happens', (program, settings, consequence, refuses) => {
  const { message, detail } = trustRequest(
    { project: '/x/shop/.bare', settings: [...settings], hasPrograms: true },
    program,
  )
  expect(message).toBe('Доверяете папке «shop»?')
  expect(detail).toContain(consequence)
  expect(detail.includes('не запустится')).toBe(refuses)
})
