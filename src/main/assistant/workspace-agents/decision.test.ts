import { expect, test } from 'vitest'
import { extractJson, filePaths, keepFiles, parseDecision } from './decision.ts'

test.each([
  ['вот: {"reply":"a"} и всё', { reply: 'a' }],
  ['{"a":"}\\"{"}', { a: '}"{' }],
  ['[{"a":1}]', { a: 1 }],
  ['скобка { и {"a":1}', undefined],
  ['{"a":1', undefined],
  ['нет', undefined],
])('the object in %j', (text, value) => {
  expect(extractJson(text)).toEqual(value)
})

test('only tasks for panes of the workspace, and for new ones, become actions', () => {
  const long = 'а'.repeat(50)
  const send = [
    { pane: 'a', text: ' раз ' },
    { pane: 'b', text: 'два' },
    { pane: 'a', text: ' ' },
    'мусор',
    { pane: 'new', agent: 'gpt', text: 'три', title: long, model: 'a b', effort: 'huge' },
    { pane: 'new', agent: 'opencode', text: 'четыре', model: 'm', effort: 'low' },
    { pane: 'new', agent: 'codex', text: 'пять', model: ' gpt-5 ', effort: 'high' },
    { text: 'шесть' },
    { pane: 'a', text: 'девятая' },
  ]
  expect(parseDecision(JSON.stringify({ reply: ' Отдаю ', send }), new Set(['a']))).toEqual({
    reply: 'Отдаю',
    asks: false,
    recall: [],
    actions: [
      { kind: 'send', paneId: 'a', text: 'раз' },
      { kind: 'new', agent: 'claude', text: 'три', title: `${long.slice(0, 39)}…` },
      { kind: 'new', agent: 'opencode', text: 'четыре' },
      { kind: 'new', agent: 'codex', text: 'пять', model: 'gpt-5', effort: 'high' },
    ],
    dropped: [
      'терминала b нет в воркспейсе',
      'пустая задача',
      'терминала (без id) нет в воркспейсе',
      'за раз уходит не больше 8 задач, повторите эту: «девятая»',
    ],
  })
})

test('of a task that is too long the user hears that its end is missing', () => {
  const answer = JSON.stringify({ send: [{ pane: 'a', text: 'я'.repeat(20_001) }] })
  const { actions, dropped } = parseDecision(answer, new Set(['a']))!
  expect([actions[0]?.text.length, dropped]).toEqual([20_000, ['конец задачи, в которой больше 20000 символов']])
})

test('a task keeps the files of its request', () => {
  const request = 'Поправь по макету /home/a/макет.png. И "C:\\Мои файлы\\b.txt", см. /home/a/макет.png'
  expect(filePaths(request)).toEqual(['/home/a/макет.png', 'C:\\Мои файлы\\b.txt'])
  const action = (text: string) => [{ kind: 'send' as const, paneId: 'a', text }]
  expect(keepFiles(action('Поправь'), request, () => false)[0]?.text).toBe(
    'Поправь /home/a/макет.png "C:\\Мои файлы\\b.txt"',
  )
  expect(keepFiles(action('По /home/a/макет.png'), request, () => false)[0]?.text).toBe('По /home/a/макет.png')
  expect(filePaths('и/или 1/2.5 https://a.ru/b.html')).toEqual([])
})
