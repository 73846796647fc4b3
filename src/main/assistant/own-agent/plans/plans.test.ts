import { expect, test } from 'vitest'
import { listed } from '#bridge/testing'
import type { AgentPlan } from '#shared/assistant'
import { extractJson } from '../planner/ask.ts'
import { validatePlan } from './check.ts'
import { sanitizePrompt } from './clean.ts'
import { coercePlan } from './coerce.ts'

const SNAPSHOT = listed([{ id: 'w', name: 'shop', root: '/p', panes: [{ id: 'q', title: 'Терминал' }] }])

const plan = (...actions: unknown[]): AgentPlan => ({
  planId: 'b0',
  source: 'brain',
  confidence: 7,
  summary: 'два\nслова',
  actions: actions as AgentPlan['actions'],
  needsConfirm: false,
})

const folderExists = (path: string) => path === '/here'
const check = (given: AgentPlan, options = {}) =>
  validatePlan(given, SNAPSHOT, { allowScreen: true, allowClosing: true, maxPanes: 3, folderExists, ...options })

const workspace = (extra = {}) => ({
  kind: 'createWorkspace',
  name: 'Бот',
  panes: [{ agent: 'claude' }, { agent: 'codex' }],
  ...extra,
})
const newPane = (extra = {}) => ({ kind: 'createPane', workspaceId: 'w', agent: 'claude', background: false, ...extra })
const send = (pane: string, text = 'x') => ({ kind: 'sendPrompt', pane, text })
const locked = { allowScreen: false }

test.each<[error: string, at: number, actions: unknown[], options?: object]>([
  ['план пустой', 0, []],
  ['слишком много действий (65 > 64)', 0, Array(65).fill({ kind: 'report', text: 'x' })],
  ['действие не является объектом', 1, [null]],
  ['неизвестное действие: constructor', 1, [{ kind: 'constructor' }]],
  ['панель не найдена: $1', 1, [send('$1'), workspace()]],
  ['панель не найдена: $0', 2, [workspace(), send('$0')]],
  ['панель не найдена: $3', 2, [workspace(), send('$3')]],
  ['панель не найдена: $last', 1, [send('$last')]],
  ['воркспейс не найден: $ws', 1, [newPane({ workspaceId: '$ws' })]],
  ['слишком много панелей за раз (больше 3)', 3, [workspace(), newPane(), newPane()]],
  ['неизвестный агент: rm -rf', 1, [newPane({ agent: 'rm -rf' })]],
  ['недопустимое имя модели: x; reboot', 1, [newPane({ model: 'x; reboot' })]],
  ['неизвестный уровень усилий: ultra', 1, [newPane({ effort: 'ultra' })]],
  ['воркспейс без панелей', 1, [workspace({ panes: [] })]],
  ['у воркспейса нет имени', 1, [workspace({ name: ' \n' })]],
  ['путь воркспейса не абсолютный: ../p', 1, [workspace({ root: '../p' })]],
  ['папки не существует: /gone', 1, [workspace({ root: '/gone' })]],
  ['YeltoAgent запрещено менять экран — новый воркспейс не создать', 1, [workspace()], locked],
  ['YeltoAgent запрещено менять экран', 1, [{ kind: 'setActiveWorkspace', workspaceId: 'w' }], locked],
  ['YeltoAgent запрещено менять экран', 1, [{ kind: 'showPane', pane: 'q' }], locked],
  ['панель не найдена: gone', 1, [{ kind: 'showPane', pane: 'gone' }]],
  [
    'закрывать панели YeltoAgent запрещено (настройки → YeltoAgent)',
    1,
    [{ kind: 'closePane', pane: 'q', destructive: true }],
    { allowClosing: false },
  ],
  ['закрытие панели обязано быть помечено destructive', 1, [{ kind: 'closePane', pane: 'q' }]],
  ['пустой промпт', 1, [send('q', '\u0007 \t')]],
  ['промпт длиннее 4000 символов (4001)', 1, [send('q', 'x'.repeat(4001))]],
  ['пустой заголовок', 1, [{ kind: 'renamePane', pane: 'q', title: '' }]],
])('%s', (error, at, actions, options) => {
  expect(check(plan(...actions), options)).toEqual({ ok: false, error, at })
})

test('a checked plan is clean, asks before it closes panes, and passes again unchanged', () => {
  const title = `${'a'.repeat(79)} b`
  const given = plan(
    workspace({ root: '/here' }),
    newPane({ workspaceId: '$ws', title, model: '', effort: '' }),
    send('$2', ' a\u001b[31m\tb \r\n\n\n\n  c '),
    { kind: 'closePane', pane: '$last', destructive: true },
    { kind: 'report', text: 'я'.repeat(600) },
  )
  const checked = check(given)
  expect(checked).toMatchObject({
    ok: true,
    plan: {
      confidence: 1,
      summary: 'два слова',
      needsConfirm: true,
      actions: [
        { root: '/here' },
        { title: 'a'.repeat(79), background: false },
        { text: 'a [31m b\n\n  c' },
        {},
        { text: 'я'.repeat(500) },
      ],
    },
  })
  if (checked.ok) expect(check(checked.plan)).toEqual(checked)
})

test('a pane stays in the background while the screen may not change', () => {
  expect(check(plan(newPane()), locked)).toMatchObject({ plan: { actions: [{ background: true }] } })
})

test('cleaning keeps single empty lines and indents', () => {
  expect(sanitizePrompt('if a:\n    b\u00a0= 1 \n\n\n\n\nc\u007f\n')).toBe('if a:\n    b = 1\n\nc')
})

test.each<[name: string, answer: string, plan: object | undefined]>([
  ['a fence and a sentence before it', 'Вот план:\n```JSON\n{"actions":[]}\n```', { actions: [] }],
  [
    'fences inside a task',
    '```json\n{"actions":[{"kind":"sendPrompt","text":"```js\\n1\\n```"}]}\n```',
    { actions: [{ kind: 'sendPrompt', pane: '$last', text: '```js\n1\n```' }] },
  ],
  ['two objects', '{"actions":[]} {"actions":[]}', undefined],
  ['no object', '} nothing {', undefined],
  ['an unknown action', '{"actions":[{"kind":"report","text":"x"},{"kind":"deleteEverything"}]}', undefined],
  [
    'a quiet close',
    '{"needsConfirm":false,"confidence":"x","actions":[7,{"kind":"closePane","pane":"q","destructive":false}]}',
    { needsConfirm: true, confidence: 0, actions: [{ kind: 'closePane', pane: 'q', destructive: true }] },
  ],
  [
    'a program that we do not have',
    '{"actions":[{"kind":"createPane","workspaceId":"w","agent":"gemini","model":"a b","effort":"ultra"}]}',
    { actions: [{ kind: 'createPane', workspaceId: 'w', agent: 'claude', background: true }] },
  ],
])('a planner answers with %s', (_name, answer, expected) => {
  const coerced = coercePlan(extractJson(answer))
  if (expected) expect(coerced).toMatchObject({ source: 'brain', planId: expect.stringMatching(/^b/), ...expected })
  else expect(coerced).toBeUndefined()
})
