import { expect, test } from 'vitest'
import { escapeRegExp, normalizeVoiceTerms, scopedVoiceTerms, voiceTermKey } from './index.ts'

test.each([
  ['w', ['own', 'first', 'last']],
  [undefined, ['first', 'last']],
])('in the workspace %s the terms %j count', (workspaceId, texts) => {
  const terms = normalizeVoiceTerms([
    { text: 'first' },
    { text: 'foreign', workspaceId: 'other' },
    { text: 'off', enabled: false },
    { text: 'own', workspaceId: 'w' },
    { text: 'last' },
  ])
  expect(scopedVoiceTerms(terms, workspaceId).map(({ text }) => text)).toEqual(texts)
})

test('terms are compared by their sound and searched for by their letters', () => {
  expect(['Ёлка', 'Е\u0308ЛКА', 'Ｃｏｄｅｘ'].map(voiceTermKey)).toEqual(['елка', 'елка', 'codex'])
  const term = 'C++ (a|b) [x]{2} ^$.*?\\ a-b'
  expect(`до ${term} после`.match(new RegExp(escapeRegExp(term), 'u'))?.[0]).toBe(term)
})
