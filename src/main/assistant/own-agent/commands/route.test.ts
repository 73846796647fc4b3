import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { listed } from '#bridge/testing'
import type { PaneKind } from '#shared/window/state'
import { BASE_GRAMMAR, loadGrammar } from './grammar.ts'
import { routeCommand } from './route.ts'

const pane = (id: string, title: string, agent: PaneKind) => ({ id, title, agent })
const SNAPSHOT = listed(
  [
    { id: 'shop', name: 'Shop', panes: [pane('s', 'Сборка', 'shell'), pane('c', 'Ёлка', 'claude')] },
    { id: 'api', name: 'api', panes: [] },
    { id: 'gateway', name: 'api-gateway', archived: true, panes: [pane('g', '', 'codex')] },
  ],
  'shop',
)

const route = (text: string, snapshot = SNAPSHOT, grammar = BASE_GRAMMAR) => routeCommand(text, snapshot, grammar)

const create = (agent: string, title?: string, workspaceId = 'shop') => ({
  kind: 'createPane',
  workspaceId,
  agent,
  background: true,
  ...(title && { title }),
})
const send = (to: string, text: string) => ({ kind: 'sendPrompt', pane: to, text })
const close = (id: string) => ({ kind: 'closePane', pane: id, destructive: true })
const report = (text: string) => ({ kind: 'report', text })
const show = (workspaceId: string) => ({ kind: 'setActiveWorkspace', workspaceId })

test.each<[phrase: string, confidence: number, summary: string, ...actions: object[]]>([
  ['Что происходит?', 0.9, 'Показать статусы агентов', report('статусы агентов')],
  ['закрой все', 0.7, 'Закрыть все терминалы (2) в «Shop»', close('s'), close('c')],
  ['закрой все в проекте api', 0.8, 'Нечего закрывать', report('в этом воркспейсе нет открытых терминалов')],
  ['убей второй терминал', 0.72, 'Закрыть терминал «Ёлка»', close('c')],
  ['закрой терминал в api-gateway №1', 0, 'закрой терминал в api-gateway №1'],
  ['закрой терминал 1 в 3-м проекте', 0.72, 'Закрыть терминал «g»', close('g')],
  ['закрой терминал 7', 0, 'закрой терминал 7'],
  [
    'переименуй терминал 2 в  Сборка и Тесты',
    0.8,
    'Переименовать терминал в «Сборка и Тесты»',
    { kind: 'renamePane', pane: 'c', title: 'Сборка и Тесты' },
  ],
  ['переключись на проект 2', 0.85, 'Переключиться на «api»', show('api')],
  ['ПЕРЕЙДИ В проект api-gateway', 0.85, 'Переключиться на «api-gateway»', show('gateway')],
  ['переключись на второй проект', 0.85, 'Переключиться на «api»', show('api')],
  [
    'открой новый терминал клод и проверь тесты',
    0.92,
    'Новый claude-терминал в «Shop»: проверь тесты',
    create('claude', 'Тесты'),
    send('$last', 'проверь тесты'),
  ],
  ['новый кодекс', 0.78, 'Новый codex-терминал в «Shop»', create('codex')],
  ['ЕЩЁ ОДИН ТЕРМИНАЛ', 0.78, 'Новый shell-терминал в «Shop»', create('shell')],
  ['запусти консоль в проекте 2', 0.78, 'Новый shell-терминал в «api»', create('shell', undefined, 'api')],
  ['скажи клоду Привет', 0.85, 'В терминал «Ёлка»: Привет', send('c', 'Привет')],
  ['терминал 2: Проверь ЁЛКУ', 0.85, 'В терминал «Ёлка»: Проверь ЁЛКУ', send('c', 'Проверь ЁЛКУ')],
  ['передай в елка: собери Всё', 0.85, 'В терминал «Ёлка»: собери Всё', send('c', 'собери Всё')],
  ['скажи терминалу 7 проверь тесты', 0, 'скажи терминалу 7 проверь тесты'],
  ['сравни два подхода', 0, 'сравни два подхода'],
  ['   ', 0, ''],
])('%s', (phrase, confidence, summary, ...actions) => {
  const needsConfirm = actions.some((action) => 'destructive' in action)
  const plan = { source: 'router', confidence, summary, actions, needsConfirm }
  expect(route(phrase)).toEqual({ ...plan, planId: expect.stringMatching(/^p[0-9a-f]{12}$/) })
})

test('a letter that grows in lower case moves no text', () => {
  const snapshot = listed([{ id: 'w', name: 'w', panes: [pane('p', 'İİİ', 'codex')] }], 'w')
  expect(route('передай в İİİ: Собери Всё', snapshot).actions).toEqual([send('p', 'Собери Всё')])
})

test('of two that may be meant none is taken', () => {
  const panes = [pane('b', 'Сайт', 'browser'), pane('c', 'Сайт', 'claude'), pane('x', 'API', 'codex')]
  const snapshot = listed([{ id: 'w', name: 'w', panes }], 'w')
  for (const phrase of ['закрой Сайт', 'закрой терминал 1', 'скажи терминалу 2 проверить тесты'])
    expect(route(phrase, snapshot).actions).toEqual([])
  expect(route('закрой терминал Сайт', snapshot).actions).toEqual([close('c')])
})

// Looked into at every level, it would take longer than anybody lives.
test('a long row of commands is given up soon', () => {
  expect(route(`новый клод${' и запусти клод'.repeat(280)}`).actions).toEqual([])
  expect(route(`${'статус'.repeat(600)}, да`).actions).toEqual([])
  expect(route(`скажи клоду чтобы ждал${' и ждал'.repeat(280)} 5`).actions).toEqual([])
  expect(route(`скажи клоду почини вход${' и почини вход и выход'.repeat(180)} 5`).actions).toEqual([])
  const diff = `git diff${' src/pages/dock/store.ts'.repeat(100)} | cat`
  expect(route(`терминал 1: ${diff}`).actions).toEqual([send('s', diff)])
})

test('a command without a place is meant for the active workspace', () => {
  const at = (text: string, activeWorkspaceId: string) => route(text, { ...SNAPSHOT, activeWorkspaceId }).actions
  expect(at('новый клод', 'api')).toEqual([create('claude', undefined, 'api')])
  expect(at('новый клод', 'gone')).toEqual([])
  expect(at('новый клод тут', 'gone')).toEqual([create('claude')])
})

test('without workspaces only the agents can be asked for', () => {
  const none = { workspaces: [] }
  expect(route('статус', none).confidence).toBe(0.9)
  for (const phrase of ['закрой все', 'новый клод', 'скажи клоду привет'])
    expect(route(phrase, none).actions).toEqual([])
})

test('a long text is no command', () => {
  expect(route(`новый клод проверь ${'тесты '.repeat(1000)}`).confidence).toBe(0)
})

test("the user's own words are added to the grammar", () => {
  const file = join(mkdtempSync(join(tmpdir(), 'grammar-')), 'yelt-grammar.json')
  expect(loadGrammar(file)).toBe(BASE_GRAMMAR)
  writeFileSync(
    file,
    '{"agents": {"Gemini (2)": "custom", "клод": "codex", "x": "rm"}, "statusWords": ["", "как дела"]}',
  )
  const grammar = loadGrammar(file)
  expect(route('новый gemini (2)', SNAPSHOT, grammar).actions).toEqual([create('custom')])
  expect(route('новый клод', SNAPSHOT, grammar).actions).toEqual([create('codex')])
  expect(route('как дела', SNAPSHOT, grammar).actions).toEqual([report('статусы агентов')])
  writeFileSync(file, '{broken')
  expect(loadGrammar(file)).toBe(BASE_GRAMMAR)
})
