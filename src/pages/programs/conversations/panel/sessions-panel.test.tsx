// @vitest-environment happy-dom
import { act, fireEvent, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { HandoffResult, SessionListRow } from '#shared/programs/conversations'
import { invalidateSessions } from '../store/lists.ts'
import { useSessionStore } from '../store/store.ts'
import { SessionsPanel } from './sessions-panel.tsx'

const NOW = new Date(2026, 5, 15, 12).getTime()
const DAY = 86_400_000

const row = (id: string, title: string, more: Partial<SessionListRow> = {}): SessionListRow => ({
  id,
  conversationId: `c_${id}`,
  provider: 'claude',
  title,
  mtime: NOW,
  size: 1,
  ...more,
})

let sessions: SessionListRow[]
let answers: ((result: HandoffResult) => void)[]

beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
  vi.stubGlobal('requestIdleCallback', undefined)
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(800)
  localStorage.clear()
  sessions = [
    row('1', 'Почини вход', { gitBranch: 'fix/login' }),
    row('2', 'Входящие письма', { provider: 'codex', mtime: NOW - DAY, cwd: '/other' }),
    row('3', 'Старое', { pinned: true, mtime: NOW - 90 * DAY, cwd: '/shop-worktrees/p-1', gitBranch: 'yelto/pane-1' }),
  ]
  answers = []
  fakeBridge({
    sessionList: async () => ({ exists: true, degraded: false, sessions }),
    sessionHandoff: () => new Promise((resolve) => answers.push(resolve)),
    async sessionLabel(id, { pinned }) {
      sessions = sessions.map((each) => (each.conversationId === id && pinned ? { ...each, pinned } : each))
      return true
    },
  })
  useSessionStore.setState(useSessionStore.getInitialState(), true)
  useStore.setState({ workspaces: [workspace('w'), workspace('other')], activeWorkspaceId: 'w' })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

function Drawer() {
  const shown = useStore(({ workspaces, activeWorkspaceId }) => workspaces.find(({ id }) => id === activeWorkspaceId))!
  return <SessionsPanel key={shown.id} workspace={shown} />
}

const texts = (selector: string) => [...document.querySelectorAll(selector)].map(({ textContent }) => textContent)
const listed = () => texts('.sessions-list h3, .session-title')
const field = () => screen.getByPlaceholderText<HTMLInputElement>('Найти беседу')
const click = (text: string) => act(async () => void fireEvent.click(screen.getByText(text)))
const key = (key: string) => act(async () => void fireEvent.keyDown(field(), { key }))
const search = (value: string) => fireEvent.change(field(), { target: { value } })
const sessionsIn = (id: string) =>
  useStore
    .getState()
    .workspaces.find((each) => each.id === id)
    ?.panes.map(({ agentSessionId }) => agentSessionId)
const written = (sessionId: string): HandoffResult => ({
  ok: true,
  conversationId: 'c_1',
  sessionId,
  messages: 0,
  warnings: [],
})

test('rows are grouped, searched and filtered', async () => {
  await renderPage(<Drawer />)
  expect(listed()).toEqual(['Закреплённые 1', 'Старое', 'Сегодня 1', 'Почини вход', 'Вчера 1', 'Входящие письма'])
  search('LOGIN ход вхо')
  expect([listed(), texts('mark')]).toEqual([['Сегодня 1', 'Почини вход'], ['вход']])
  search('нет такого')
  await click('Искать во всех проектах')
  expect([field().value, localStorage.getItem('yelto.sessions.prefs')]).toEqual([
    'нет такого',
    expect.stringContaining('"onlyHere":false'),
  ])
  await key('Escape')
  expect(texts('.session-name')).toEqual(['shop', 'fix/login', 'other'])
  await click('Codex')
  expect(listed()).toEqual(['Вчера 1', 'Входящие письма'])
  search('почини')
  expect(texts('.sessions-empty')).toEqual([
    'Ничего не нашлось по «почини». Показаны только сессии Codex — выберите «Все». ',
  ])
})

test('a search finds what the user has read, however he writes it, before a number in some id', async () => {
  sessions = [row('0a404', 'Почини вход'), row('1', 'Отчёт об ошибке 404')]
  await renderPage(<Drawer />)
  for (const [words, found] of [
    ['404', 'Отчёт об ошибке 404'],
    ['отчет', 'Отчёт об ошибке 404'],
    ['0a404', 'Почини вход'],
  ] as const) {
    search(words)
    expect(texts('.session-title')).toEqual([found])
  }
})

test('whoever has left the panel hears that his conversation did not open', async () => {
  await renderPage(<Drawer />)
  await click('Почини вход')
  await act(async () => useStore.setState({ activeWorkspaceId: 'other' }))
  const error = 'Файл исходной сессии не найден на диске.'
  await act(async () => answers[0]?.({ ...written(''), ok: false, error }))
  expect(screen.getByRole('alertdialog').textContent).toContain(error)
  await click('Закрыть')
})

test('the keyboard opens a row in the workspace of its folder, whose panel says so', async () => {
  await renderPage(<Drawer />)
  await key('ArrowUp')
  expect(texts('[data-selected] .session-title')).toEqual(['Старое'])
  for (let step = 0; step < 4; step++) await key('ArrowDown')
  await key('Enter')
  await key('Enter')
  expect(answers).toHaveLength(1)
  await act(async () => answers[0]!(written('2')))
  expect([sessionsIn('other'), texts('.ui-notice')]).toEqual([
    ['2'],
    ['Открыто в воркспейсе «other» — там папка этой беседы.'],
  ])
})

test('a cancelled open opens nothing, even when its row was opened again meanwhile', async () => {
  await renderPage(<Drawer />)
  await click('Почини вход')
  await act(() => vi.advanceTimersByTimeAsync(2000))
  expect(texts('.session-facts[role=status]')).toEqual(['Ищу историю… 2 с'])
  await click('Отменить')
  expect(texts('.ui-notice')).toEqual(['Открытие отменено.'])
  await key('ArrowDown')
  await key('ArrowDown')
  await key('Enter')
  await act(async () => answers[0]!(written('first')))
  await act(async () => answers[1]!(written('second')))
  expect(sessionsIn('w')).toEqual(['second'])
})

test('a conversation of another workspace is gone to only when the user agrees', async () => {
  const holder = pane('p', { agent: 'claude', conversationId: 'c_1' })
  useStore.setState({ workspaces: [workspace('w'), workspace('other', [holder])] })
  await renderPage(<Drawer />)
  await click('Почини вход')
  expect([texts('[role=alertdialog] > span'), useStore.getState().activeWorkspaceId]).toEqual([
    ['Открыта в «other»'],
    'w',
  ])
  await click('Отмена')
  // The press has taken the keyboard from the search; the next key answers the question.
  field().blur()
  await click('Почини вход')
  expect(document.activeElement).toBe(screen.getByText('Перейти'))
  fireEvent.keyDown(screen.getByText('Перейти'), { key: 'Escape' })
  expect(texts('[role=alertdialog]')).toEqual([])
  await click('Почини вход')
  await click('Перейти')
  expect(useStore.getState().activeWorkspaceId).toBe('other')
})

test.each([
  ['Синхронизировать', { written: 0 }, 'Всё уже синхронно.'],
  ['Синхронизировать', { written: 2 }, 'Синхронизировано: 2 сообщения дописано.'],
  ['Синхронизировать', { written: 0, error: 'на диске нет места' }, 'Не синхронизировано: на диске нет места'],
  [
    'Синхронизировать',
    { written: 2, error: 'нет места' },
    'Синхронизировано: 2 сообщения дописано. Не вышло: нет места',
  ],
  ['Починить', { written: 0 }, 'Связи проверены и пересобраны.'],
  ['Починить', { written: 0, error: 'файла нет' }, 'Починено не всё: файла нет'],
])('«%s» with %o says: %s', async (action, { written, error }: { written: number; error?: string }, note) => {
  const delivered = written ? [{ provider: 'codex' as const, sessionId: 's', written }] : []
  const answer = async () => ({ ok: true, conversationId: 'c_1', added: 0, delivered, warnings: [], error })
  Object.assign(yelto, { sessionSync: answer, sessionRepair: answer })
  await renderPage(<Drawer />)
  await act(async () => void fireEvent.contextMenu(screen.getByText('Почини вход')))
  await click(action)
  expect(texts('.ui-notice')).toEqual([note])
})

test('Enter opens the chosen row, wherever it has moved since, or else the first one', async () => {
  await renderPage(<Drawer />)
  const chosen = () => texts('[data-selected] .session-title')
  search('о')
  expect(chosen()).toEqual([])
  await key('ArrowDown')
  expect(chosen()).toEqual(['Старое'])
  await key('ArrowDown')
  expect(chosen()).toEqual(['Почини вход'])
  // An agent has gone on in another conversation.
  sessions = [row('4', 'Новое'), ...sessions]
  await act(async () => invalidateSessions(true))
  expect([listed()[3], chosen()]).toEqual(['Новое', ['Почини вход']])
  await key('Enter')
  await act(async () => answers[0]!(written('1')))
  expect(sessionsIn('w')).toEqual(['1'])

  search('')
  expect(chosen()).toEqual([])
  await key('Enter')
  await act(async () => answers[1]!({ ...written('3'), conversationId: 'c_3' }))
  expect(sessionsIn('w')).toEqual(['1', '3'])
})

test("rows stay put under the pointer, except for the user's own change", async () => {
  await renderPage(<Drawer />)
  const before = listed()
  fireEvent.pointerEnter(document.querySelector('.sessions-list')!)
  sessions = [row('4', 'Новая'), ...sessions]
  await act(async () => invalidateSessions(true))
  expect(listed()).toEqual(before)

  fireEvent.contextMenu(screen.getByText('Почини вход'))
  await click('Закрепить')
  expect(listed().slice(0, 5)).toEqual(['Закреплённые 2', 'Почини вход', 'Старое', 'Сегодня 1', 'Новая'])
})

test('the search takes the keyboard from the drawer that was opened, never from where the user writes', async () => {
  await renderPage(
    <>
      <textarea aria-label="терминал" />
      <aside data-side-drawer>
        <button type="button">Сессии</button>
        <Drawer />
      </aside>
    </>,
  )
  const showOther = () =>
    act(async () =>
      useStore.setState(({ activeWorkspaceId }) => ({ activeWorkspaceId: activeWorkspaceId === 'w' ? 'other' : 'w' })),
    )
  screen.getByLabelText('терминал').focus()
  await showOther()
  expect(document.activeElement).toBe(screen.getByLabelText('терминал'))
  screen.getByText('Сессии').focus()
  await showOther()
  expect(document.activeElement).toBe(field())
})
