import { expect, test } from 'vitest'
import { chatPatch, sanitizeDecision, sanitizeSendInput, threadSpec } from './requests.ts'

test.each<[string, (value: unknown) => unknown, unknown, object]>([
  [
    'a vague allowance',
    sanitizeDecision,
    { behavior: 'ALLOW', forSession: 1, answers: { a: 1 } },
    { behavior: 'deny' },
  ],
  [
    'answers',
    sanitizeDecision,
    { behavior: 'allow', answers: { a: '', b: ['да', 2], c: null }, updatedInput: 'x' },
    { behavior: 'allow', answers: { a: '', b: ['да'] } },
  ],
  [
    'long remarks',
    sanitizeDecision,
    { behavior: 'deny', message: 'x'.repeat(250_000) },
    { behavior: 'deny', message: 'x'.repeat(200_000) },
  ],
  [
    'a patch',
    chatPatch,
    { title: 7, pinned: 'true', model: null, engine: 'Codex', cwd: '/', readOnly: false },
    { title: '7', pinned: false, model: '', engine: 'claude' },
  ],
  ['a thread', threadSpec, { kind: 'agent', cwd: 'x'.repeat(1200), title: 7 }, { cwd: 'x'.repeat(1000) }],
  [
    'a turn',
    sanitizeSendInput,
    { chatId: 7, text: 'x'.repeat(250_000), attachments: [1, ...Array(25).fill('a')], effort: 3 },
    { chatId: '7', text: 'x'.repeat(200_000), attachments: Array(20).fill('a') },
  ],
])('what is left of %s from a page', (_, form, given, checked) => {
  expect(form(given)).toStrictEqual(checked)
})
