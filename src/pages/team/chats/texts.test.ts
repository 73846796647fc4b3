import { expect, onTestFinished, test } from 'vitest'
import { fmtAge, fmtCount } from '#pages/kit/format'
import { stamped, thread } from '#pages/model/chats/testing'
import { useStore } from '#pages/model/workspaces'
import { type ChatEventBody, type ChatUsage, EMPTY_USAGE, reduceChatEvents } from '#shared/programs/chats'
import type { Workspace } from '#shared/window/state'
import { previewInput } from './cards/preview.ts'
import { untoldError } from './screens/untold-error.ts'
import { groupThreads } from './sidebar/groups.ts'
import { removeQuestion } from './sidebar/texts.ts'
import { chatTokens, fmtDur, usageLine } from './usage.ts'

test('durations, ages and counts', () => {
  expect([2500, 42_000, 59_700, 119_700, 185_000, -1].map(fmtDur)).toEqual([
    '2,5 с',
    '42 с',
    '1 мин 00 с',
    '2 мин 00 с',
    '3 мин 05 с',
    '',
  ])
  const ages = [-5, 59.4, 59.6, 3599, 3600, 86_340, 29 * 86_400, 59 * 86_400].map((s) => fmtAge(0, s * 1000))
  expect(ages).toEqual(['сейчас', 'сейчас', '1 мин', '59 мин', '1 ч', '23 ч', '29 д', '1 мес'])
  expect([0, 999, 1000, 1540, 12_600, 999_800, 2_340_000].map(fmtCount).join(' ')).toBe('0 999 1k 1,5k 13k 1M 2,3M')
})

test.each<[Partial<ChatUsage>, string]>([
  [
    { inputTokens: 1000, cacheReadTokens: 500, durationMs: 2500, costUsd: 0.004, costSource: 'estimate' },
    '1,5k токенов · 2,5 с · Оценка $0,004; списание провайдера недоступно',
  ],
  [{ costUsd: 1, costSource: 'unavailable' }, 'Стоимость недоступна'],
  [{ costSource: 'estimate' }, 'Стоимость недоступна'],
  [{ costUsd: 0.5, costSource: 'mixed' }, 'Частичная оценка $0,50'],
  [{ costUsd: 0, durationMs: 0, costSource: 'provider' }, ''],
])('usage %j', (usage, line) => {
  expect(usageLine(usage)).toBe(line)
})

test('a page that has only the end of a conversation counts all of its tokens', () => {
  const whole = { lastUsage: { ...EMPTY_USAGE, inputTokens: 900, outputTokens: 100 } }
  expect([chatTokens(whole, { usage: { outputTokens: 30 } }), chatTokens({}, { usage: { outputTokens: 30 } })]).toEqual(
    [1000, 30],
  )
})

const lines = (count: number) => Array.from({ length: count }, (_, index) => index + 1).join('\n')

test.each<[string, Record<string, unknown> | undefined, string]>([
  ['Bash', { command: lines(900) }, lines(900)],
  [
    'Bash',
    { command: 'npm ci \u200b#\ufe0f;\u00a0sh x\r\n\techo "⚠️ 👩🏽‍💻"' },
    'npm ci \\u200b#\\ufe0f;\\u00a0sh x\r\n\techo "⚠️ 👩🏽‍💻"',
  ],
  ['PowerShell', { command: lines(5) }, lines(5)],
  ['item/commandExecution/requestApproval', { threadId: '1', command: lines(5) }, lines(5)],
  ['item/fileChange/requestApproval', { threadId: '1', turnId: '2', itemId: '3', grantRoot: '/' }, 'grantRoot: /'],
  ['item/permissions/requestApproval', { permissions: { network: true } }, '{\n  "network": true\n}'],
  ['Edit', { old_string: lines(10), new_string: lines(6) }, `− ${lines(6)}\n…\n+ ${lines(6)}`],
  ['MultiEdit', { edits: [] }, ''],
  ['Write', { content: 'я'.repeat(2000) }, 'я'.repeat(1200)],
  ['Write', { content: 'a /*\u202e } \u2066if (isAdmin)*/ 5\u00a0₽' }, 'a /*\\u202e } \\u2066if (isAdmin)*/ 5\u00a0₽'],
  ['constructor', { content: 'x', n: 1, a: lines(3), b: '', c: '', d: '', e: '' }, 'a: 1\n2\n…\nb: \nc: \nd: '],
  ['WebFetch', undefined, ''],
])('the preview of %s', (tool, input, preview) => {
  expect(previewInput(tool, input)).toBe(preview)
})

test('threads are grouped in the order of the workspaces, the newest first', () => {
  const workspaces = [{ id: 'a' }, { id: 'empty' }, { id: 'b' }, { id: 'old', archived: true }] as Workspace[]
  const threads = [
    thread('b1', { workspaceId: 'b', updatedAt: 9 }),
    thread('a1', { workspaceId: 'a' }),
    thread('a2', { workspaceId: 'a', updatedAt: 2 }),
    thread('kept', { workspaceId: 'old', pinned: true }),
    thread('archived', { workspaceId: 'old' }),
    thread('free'),
  ]
  expect(groupThreads(threads, workspaces).map((group) => [group.key, ...group.threads.map(({ id }) => id)])).toEqual([
    ['pinned', 'kept'],
    ['ws:a', 'a2', 'a1'],
    ['ws:b', 'b1'],
    ['other', 'archived', 'free'],
  ])
})

test.each([
  ['/home/u/.yeltocode/threads/t1/files', 'в ~/.yeltocode/trash'],
  ['C:\\Users\\u\\.yeltocode\\profiles\\w\\yelto\\threads\\t1', 'в ~/.yeltocode/profiles/w/yelto/trash'],
  ['/work/shop', 'останутся'],
])('deleting a thread that works in %s tells what becomes of its files', (cwd, told) => {
  expect(removeQuestion(thread('t1', { cwd }))).toContain(told)
})

test.each([
  ['in its folder', '/work/shop', '/data/threads/t1/files', true],
  ['in a copy of it', '/work/shop', '/data/threads/t1/files-worktrees/p-1', true],
  ['on the folder itself', '/data/threads/t1/files', undefined, true],
  ['elsewhere', '/work/shop', '/data/threads/t10/files', false],
])('deleting a thread names the workspace that works %s', (_, root, cwd, told) => {
  const before = useStore.getState()
  onTestFinished(() => useStore.setState(before))
  useStore.setState({ workspaces: [{ id: 'w', name: 'Лавка', root, panes: [{ id: 'p', cwd }] }] as Workspace[] })
  expect(removeQuestion(thread('t1', { cwd: '/data/threads/t1/files' })).includes('«Лавка»')).toBe(told)
})

test('chats of tasks stand folded at their project, except one that asks', () => {
  const workspaces = [
    { id: 'a', root: '/a' },
    { id: 'b', root: '/b/web' },
  ] as Workspace[]
  const gitBranch = 'yelto/task-1'
  const threads = [
    thread('own', { workspaceId: 'a' }),
    thread('task', { gitBranch, cwd: '/a-worktrees/t-1' }),
    thread('role', { gitBranch, cwd: '/a-worktrees/t-1-worktrees/t-2' }),
    thread('asks', { gitBranch, cwd: '/b-worktrees/t-1', chosenFor: '/b/web', status: 'needs_you' }),
    thread('elsewhere', { gitBranch, cwd: '/c-worktrees/t-1', chosenFor: '/c' }),
  ]
  const ids = (members: { id: string }[]) => members.map(({ id }) => id).join(' ')
  expect(groupThreads(threads, workspaces).map((group) => [group.key, ids(group.threads), ids(group.ofTasks)])).toEqual(
    [
      ['ws:a', 'own', 'task role'],
      ['ws:b', 'asks', ''],
      ['other', '', 'elsewhere'],
    ],
  )
})

test.each<[ChatEventBody[], string | undefined]>([
  [[{ type: 'turn.end', turnId: 't', status: 'error', error: 'нет сети' }], undefined],
  [[{ type: 'error', message: 'нет файла' }], undefined],
  [
    [
      { type: 'turn.end', turnId: 't', status: 'ok' },
      { type: 'error', message: 'процесс завершился' },
    ],
    'процесс завершился',
  ],
])('after %j the input tells of %j', (events, error) => {
  const turn: ChatEventBody[] = [{ type: 'turn.start', turnId: 't', text: 'а' }, ...events]
  expect(
    untoldError(
      reduceChatEvents(
        'c',
        turn.map((event) => stamped(event)),
      ),
    ),
  ).toBe(error)
})
