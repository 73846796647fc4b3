import { expect, test } from 'vitest'
import {
  capHeadTail,
  describeTool,
  diffStatOfInput,
  heardAnswer,
  permissionTitle,
  questionsOf,
  toolResultText,
  usageOf,
} from './descriptions.ts'

test.each<[string, unknown, string, string]>([
  ['Bash', { command: ` ${'x'.repeat(300)}\r\nвторая` }, 'Выполняю', 'x'.repeat(200)],
  ['Read', { file_path: 7 }, 'Читаю', ''],
  ['Grep', { pattern: 'a' }, 'Ищу', 'a'],
  ['Grep', { pattern: 'a', path: 'src' }, 'Ищу', 'a в src'],
  ['Task', { description: '', prompt: 'раз\nдва' }, 'Запускаю агента', 'раз'],
  ['mcp__my_server__find__all', { limit: 1, query: 'q' }, 'my_server · find__all', 'q'],
  ['mcp___x__y', undefined, 'mcp___x__y', ''],
  ['mcp__x__', undefined, 'mcp__x__', ''],
  ['constructor', null, 'constructor', ''],
  ['', { a: 'b' }, 'Инструмент', 'b'],
])('the tool %j with %j', (name, input, verb, arg) => {
  expect(describeTool(name, input)).toEqual({ verb, arg })
})

test.each<[string, object, object | undefined]>([
  ['Edit', { file_path: 'a', new_string: 'раз\n', old_string: '' }, { add: 2, del: 0, file: 'a' }],
  ['MultiEdit', { edits: [{ new_string: 'а', old_string: 'б\nв' }, null, { new_string: 'г' }] }, { add: 2, del: 2 }],
  ['MultiEdit', {}, undefined],
  ['Write', { content: 'а\nб' }, { add: 2, del: 0 }],
  ['Read', { edits: [] }, undefined],
])('the changed lines of %s %j', (name, input, stat) => {
  expect(diffStatOfInput(name, input)).toEqual(stat)
})

test('a request is titled by its kind, its tool or what the tool does', () => {
  expect([
    permissionTitle('plan', 'ExitPlanMode'),
    permissionTitle('command', 'PowerShell'),
    permissionTitle('tool', 'Read', { file_path: 'a' }),
    permissionTitle('tool', 'Read'),
  ]).toEqual(['План готов', 'Выполнить команду', 'Читаю: разрешить?', 'Разрешить Read?'])
})

test('what a program sends in odd shapes still gives texts, questions and numbers', () => {
  const content = [{ type: 'text', text: 'а' }, { type: 'image' }, null, { type: 'tool_reference' }, { text: 'б' }]
  expect(toolResultText(content)).toBe('а\n[картинка]\n[инструмент ]')
  expect(
    questionsOf({
      questions: [
        { question: 7, multiSelect: 'true' },
        { question: 'Да?', options: [{}] },
      ],
    }),
  ).toEqual([
    { id: 'q0', question: '7', options: [], multiSelect: false },
    { id: 'Да?', question: 'Да?', options: [{ label: '' }], multiSelect: false },
  ])
  expect(usageOf({ usage: { input_tokens: '3', output_tokens: {} }, total_cost_usd: 0 })).toMatchObject({
    inputTokens: 3,
    outputTokens: 0,
    costSource: 'estimate',
  })
  expect([{}, { total_cost_usd: -1 }].map((result) => usageOf(result).costSource)).not.toContain('estimate')
})

test('of several options that may be chosen agents hear each, and the own words beside them', () => {
  const question = { id: '', question: '', options: [], multiSelect: true }
  expect(heardAnswer(question, ['а', 'б', 'своё'])).toEqual(['а', 'б', 'своё'])
})

test('a long text keeps its head and its tail', () => {
  expect(['abcd', 'abcde'].map((text) => capHeadTail(text, 4))).toEqual(['abcd', 'ab\n… (вырезано 1 симв.) …\nde'])
})
