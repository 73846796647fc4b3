// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { fmtCount, fmtUsd, tokensWord } from '#pages/kit/format'
import { takeHome } from '#pages/kit/keyboard'
import { clickNewcomer, renderPage } from '#pages/kit/ui/testing'
import { useChromeStore } from '#pages/model/modes'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { useStatsStore } from '#pages/online/achievements'
import type { StatsSnapshot } from '#shared/online/statistics'
import type { AgentStatus } from '#shared/programs/harness'
import type { Workspace } from '#shared/window/state'
import { SideDrawer } from './drawer/side-drawer.tsx'
import { MemoryPanel } from './notes/memory-panel.tsx'
import { fmtDur } from './return/phrases.ts'
import { closeReturnByKeys, toggleReturnScreen } from './return/return-host.tsx'
import { ReturnScreen } from './return/return-screen.tsx'
import { Dashboard } from './screen/dashboard.tsx'
import { DashboardStats } from './screen/dashboard-stats.tsx'
import { UsagePanel } from './usage/usage-panel.tsx'

const MINUTE = 60_000
const NOW = 1_000_000 * MINUTE

const workspace = (id: string, paneIds: string, more?: Partial<Workspace>) =>
  ({
    id,
    name: id,
    root: `/${id}`,
    panes: [...paneIds].map((pane) => ({ id: pane, title: pane, agent: 'claude' })),
    ...more,
  }) as Workspace

function report(statuses: Record<string, [status: AgentStatus, minutesAgo: number]>) {
  const events = Object.entries(statuses).map(([paneId, [status, ago]]) => ({
    paneId,
    status,
    event: '',
    ts: NOW - ago * MINUTE,
  }))
  useAgentStatusStore.getState().applyAll(events)
}

const KeyField = () => <input aria-label="Имя" onKeyDown={(event) => event.preventDefault()} />

const texts = (selector: string) => [...document.querySelectorAll(selector)].map(({ textContent }) => textContent)

beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
  fakeBridge({ turnOffers: async () => [], lastResponse: async (paneId) => (paneId === 'a' ? '⏺ готово' : '') })
  useStore.setState({ workspaces: [], screen: 'dashboard' })
  useStatsStore.setState({ snapshot: undefined })
})
afterEach(async () => {
  vi.useRealTimers()
  // The dashboard loads its statistics block on demand.
  await act(vi.dynamicImportSettled)
  vi.restoreAllMocks()
})

test('the activity lists who waits first, and forgets after an hour who has finished', async () => {
  useStore.setState({ workspaces: [workspace('shop', 'abcd'), workspace('old', 'e', { archived: true })] })
  report({ a: ['idle', 59], b: ['working', 125], c: ['waiting', 900], d: ['idle', 61], e: ['waiting', 1] })
  await renderPage(<Dashboard />)
  expect(texts('.dash-activity > button')).toEqual([
    'cshop · ждёт ответаОтветить →',
    'bshop · 2ч 05мК панели →',
    'ashop · закончил 59 мин назад · «готово»Отчёт →',
  ])
  await act(() => vi.advanceTimersByTimeAsync(MINUTE))
  expect(texts('.dash-activity b')).toEqual(['c', 'b'])
})

test.each([
  ['activity', '.dash-activity > button', <Dashboard key="dashboard" />],
  [
    'return screen',
    '.return-group > button',
    <ReturnScreen key="return" info={{ since: NOW, awayMs: 0, manual: true }} onClose={() => {}} />,
  ],
])('a click in the %s opens no agent that has just come under the pointer', async (_, row, view) => {
  useStore.setState({ workspaces: [workspace('shop', 'a')] })
  report({ a: ['waiting', 1] })
  await renderPage(view)
  await clickNewcomer(document.querySelector(row)!)
  expect(useStore.getState().screen).toBe('dashboard')
  await act(async () => document.querySelector<HTMLElement>(row)!.click())
  expect(useStore.getState().screen).toBe('workspace')
})

test('a card goes to the archive without opening, and comes back by a click', async () => {
  useStore.setState({ workspaces: [workspace('shop', '')] })
  await renderPage(<Dashboard />)
  await act(async () => screen.getByLabelText('В архив').click())
  expect([useStore.getState().screen, ...texts('.dash-intro p, article')]).toEqual([
    'dashboard',
    'Выберите папку проекта и добавьте первого агента.',
  ])
  fireEvent.click(screen.getByText('Архив'))
  fireEvent.click(screen.getByText('пусто'))
  expect(useStore.getState()).toMatchObject({ screen: 'workspace', workspaces: [{ archived: false }] })
})

test('statistics that failed can be asked again; figures that are shown outlast a failure', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const statsGet = vi.fn<() => Promise<StatsSnapshot>>().mockRejectedValue(new Error('no'))
  fakeBridge({ statsGet })
  await renderPage(<DashboardStats />)
  statsGet.mockResolvedValueOnce({ display: { active_days: 3, days_since_first: 9 } } as StatsSnapshot)
  await act(async () => screen.getByText('Повторить').click())
  await act(() => vi.advanceTimersByTimeAsync(30_000))
  expect(statsGet).toHaveBeenCalledTimes(3)
  expect(screen.queryByLabelText('Активных дней: 3 из 10, 30%')).not.toBeNull()
})

test.each([
  [1, '1 час в работе, 1 сессия, 1 запуск агента, 1 воркспейс, 1 день, 1 день подряд, 1 команда · нажатие Enter'],
  [2.5, '2,5 часа в работе, 2 сессии, 2 запуска агентов, 2 воркспейса, 2 дня, 2 дня подряд, 2 команды · нажатия Enter'],
])('the words of the statistics go with %d', async (hours, expected) => {
  const count = Math.floor(hours)
  const display = {
    total_hours: hours,
    sessions: count,
    agents_launched: count,
    workspaces: 7,
    active_days: count,
    days_since_first: 0,
    current_streak: count,
    commands: count,
  }
  fakeBridge({ statsGet: async () => ({ display }) as StatsSnapshot })
  const workspaces = Array.from({ length: count }, (_, i) => workspace(`w${i}`, ''))
  useStore.setState({ workspaces: [...workspaces, workspace('old', '', { archived: true })] })
  await renderPage(<DashboardStats />)
  expect(texts('.dash-figure').join(', ')).toBe(expected)
})

test('Escape in the drawer closes it, unless its panel has a use for the key', async () => {
  await renderPage(<SideDrawer tab="usage" panel={{ of: 'all', View: KeyField }} hidden={false} />)
  useChromeStore.setState({ drawer: 'usage' })
  const closedBy = (element: Element) => {
    fireEvent.keyDown(element, { key: 'Escape' })
    return useChromeStore.getState().drawer === null
  }
  expect([closedBy(screen.getByLabelText('Имя')), closedBy(screen.getByLabelText('Закрыть'))]).toEqual([false, true])
})

const NameNote = ({ workspace: { name } }: { workspace: Workspace }) => <p role="note">{name}</p>

test('on the main canvas the drawer is about the project of the pane in which the user works', async () => {
  const workspaces = [workspace('blog', 'a'), workspace('shop', 'b')]
  useStore.setState({ workspaces, activeWorkspaceId: 'blog', screen: 'canvas' })
  onTestFinished(() => useStore.setState({ screen: 'workspace' }))
  onTestFinished(takeHome({ paneId: 'b', focus() {} }))
  await renderPage(<SideDrawer tab="memory" panel={{ of: 'workspace', View: NameNote }} hidden={false} />)
  const project = () => screen.getByRole('note').textContent
  expect(project()).toBe('shop')
  act(() => useStore.setState({ screen: 'workspace' }))
  expect(project()).toBe('blog')
})

test('what is typed into a note that was just opened comes after its text', async () => {
  const notes = [{ name: 'План', links: [], updatedAt: 1 }]
  fakeBridge({ memoryList: async () => ({ exists: true, notes }), memoryRead: async () => '# План\n\n' })
  await renderPage(<MemoryPanel workspace={workspace('w', '')} />)
  await act(async () => screen.getByRole('button', { name: 'План' }).click())
  expect(screen.getByRole<HTMLTextAreaElement>('textbox').selectionStart).toBe(8)
})

test('notes that were written elsewhere are listed when the user comes back to the window', async () => {
  const names: string[] = []
  const notes = () => names.map((name) => ({ name, links: [], updatedAt: 1 }))
  fakeBridge({ memoryList: async () => ({ exists: true, notes: notes() }) })
  await renderPage(<MemoryPanel workspace={workspace('w', '')} />)
  names.push('План')
  await act(async () => void fireEvent.focus(window))
  expect(screen.getByRole('button', { name: 'План' })).toBeTruthy()
})

test('the return screen orders workspaces and panes by what they need of the user', async () => {
  const workspaces = [
    workspace('quiet', 'xy'),
    workspace('empty', ''),
    workspace('busy', 'bcdz'),
    workspace('asks', 'e'),
  ]
  useStore.setState({ workspaces })
  report({ b: ['idle', 11], c: ['working', 30], d: ['idle', 10], e: ['waiting', 65] })
  const info = { since: NOW - 10 * MINUTE, awayMs: 10 * MINUTE, manual: false }
  await renderPage(<ReturnScreen info={info} onClose={() => {}} />)
  expect(texts('.return-head :is(h2, p), .return-group h3, .return-row, .return-silent')).toEqual([
    'Вас не было 10 мин',
    '1 ждёт ответа · 1 закончил без вас · 1 работает · 1 закончил раньше',
    'asks',
    'eждёт 1 ч 05 мин',
    'busy',
    'dбез васзакончил 10 мин назад',
    'cработает 30 мин',
    'bзакончил 11 мин назад',
    'ещё: z',
    'quiet',
    'x, y',
  ])
})

test.each([
  [{ key: 'x', code: 'KeyX' }, 'closes', 'goes on'],
  [{ key: 'v', code: 'KeyV', ctrlKey: true }, 'closes', 'goes on'],
  [{ key: 'c', code: 'KeyC', ctrlKey: true }, 'closes', 'ends'],
  [{ key: 'Escape', code: 'Escape' }, 'closes', 'ends'],
  [{ key: 'Enter', code: 'Enter' }, 'closes', 'ends'],
  [{ key: 'w', code: 'KeyW', ctrlKey: true, altKey: true }, 'closes', 'ends'],
  [{ key: 'Shift', code: 'ShiftLeft' }, 'stays', 'goes on'],
  [{ key: 'x', code: 'KeyX', repeat: true }, 'stays', 'goes on'],
])('at %j the return screen %s and the key %s', (key, ...expected) => {
  useChromeStore.getState().closeReturn()
  toggleReturnScreen()
  const end = closeReturnByKeys()
  const goesOn = fireEvent.keyDown(document.body, key)
  end()
  expect([useChromeStore.getState().returnInfo ? 'stays' : 'closes', goesOn ? 'goes on' : 'ends']).toEqual(expected)
})

test('in a window of one workspace the hotkeys of the main one do not reach what the return screen covers', () => {
  const end = closeReturnByKeys()
  const goesOn = ['', 'popout=a'].map((place) => {
    location.hash = place
    useChromeStore.getState().closeReturn()
    toggleReturnScreen()
    return fireEvent.keyDown(document.body, { key: ',', code: 'Comma', ctrlKey: true })
  })
  location.hash = ''
  end()
  expect(goesOn).toEqual([true, false])
})

test('no key that closes the return screen answers the question behind it', () => {
  document.body.innerHTML = '<div data-pane-id="a" class="xterm"><textarea></textarea></div><button></button><input>'
  onTestFinished(takeHome({ paneId: 'a', focus() {} }))
  const end = closeReturnByKeys()
  const arrivesWhile = (status: AgentStatus, key: object, at = 'textarea') => {
    report({ a: [status, 0] })
    document.querySelector<HTMLElement>(at)!.focus()
    useChromeStore.getState().closeReturn()
    toggleReturnScreen()
    return fireEvent.keyDown(document.activeElement!, key)
  }
  const one = { key: '1', code: 'Digit1' }
  expect([arrivesWhile('working', one), arrivesWhile('waiting', one)]).toEqual([true, false])
  // Nor does the same key, held a moment longer, or the hotkey of the palette get lost.
  expect(fireEvent.keyDown(document.activeElement!, { ...one, repeat: true })).toBe(false)
  expect(arrivesWhile('waiting', { key: 'k', code: 'KeyK', ctrlKey: true })).toBe(true)
  // A letter on a button is for the active pane, and one in a field for nobody else.
  expect([arrivesWhile('waiting', one, 'button'), arrivesWhile('waiting', one, 'input')]).toEqual([false, true])
  end()
})

test('a sentence that begins on the return screen answers nothing that the screen has covered', () => {
  document.body.innerHTML = '<div data-pane-id="a" class="xterm"><textarea></textarea></div>'
  document.querySelector('textarea')!.focus()
  useStore.setState({ workspaces: [workspace('shop', 'a')], activeWorkspaceId: 'shop' })
  const end = closeReturnByKeys()
  const write = (text: string) =>
    [...text].filter((key) => {
      vi.advanceTimersByTime(300)
      return fireEvent.keyDown(document.activeElement!, { key, code: `Key${key}` })
    })
  const openWhile = (status: AgentStatus, error?: string) => {
    useAgentStatusStore.getState().applyAll([{ paneId: 'a', status, event: '', ts: NOW, error }])
    useChromeStore.getState().closeReturn()
    toggleReturnScreen()
  }
  openWhile('waiting')
  expect(write('please')).toEqual([])
  // By now he has seen the question.
  vi.advanceTimersByTime(1000)
  expect(write('y')).toEqual(['y'])
  openWhile('working')
  expect(write('yes').join('')).toBe('yes')
  // At a failed turn nothing is asked.
  openWhile('waiting', 'Ход оборвался ошибкой API')
  expect(write('go on').join('')).toBe('go on')
  end()
})

test.each([
  [fmtDur, [59_400, 59_500, 3_600_000], '59 с|1 мин|1 ч 00 мин'],
  [fmtCount, [-5, 999, 1234, 9999, 999_999, 12_345_678], '0|999|1,2k|10k|1M|12M'],
  [fmtUsd, [0, 0.00123, 0.5, 1, 1500], '$0|$0,001|$0,50|$1,00|$1,5k'],
  [tokensWord, [1, 22, 1001], 'токен|токена|токенов'],
])('%o at its bounds', (format, values, expected) => expect(values.map(format).join('|')).toBe(expected))

test('what was spent is counted anew when another day begins, however soon after the last count', async () => {
  vi.setSystemTime(new Date(2026, 5, 30, 23, 59, 30))
  const usageSummary = vi.fn(() => new Promise<never>(() => {}))
  fakeBridge({ usageSummary })
  await renderPage(<UsagePanel />)
  await act(() => vi.advanceTimersByTimeAsync(2 * MINUTE))
  expect(usageSummary.mock.calls).toEqual([[false], [true]])
})
