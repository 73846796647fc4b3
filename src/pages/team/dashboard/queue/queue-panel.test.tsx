// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { useStore } from '#pages/model/workspaces'
import type { InstalledExtension } from '#shared/library/items'
import type { Workspace } from '#shared/window/state'
import { AgentQueue } from './agent-queue.tsx'
import { quickReplies } from './case/composer.tsx'
import { hasGap } from './case/decision.tsx'
import { shortName } from './media/media-list.tsx'
import { QueuePanel } from './queue-panel.tsx'
import { setQueue, useQueue } from './state.ts'

const empty = useQueue.getInitialState()

const row = (id: string, more: object = {}) => ({ id, ws: 'Магазин', title: id, ask: `${id}?`, last: 1, ...more })

/** What the service answers, by path; a number is a failure. */
let answers: Record<string, object | string | number>
const asked = vi.fn((path: string) => answers[path.split('?')[0]!] ?? {})
const calls = () => asked.mock.calls.map(([path]) => decodeURIComponent(path)).filter((path) => path !== '/api/panes')

const offer = (...rows: ReturnType<typeof row>[]) => {
  answers['/api/panes'] = { workspaces: [{ id: 'w', panes: rows }], queue: rows.map(({ id }) => id) }
}
const open = () => renderPage(<QueuePanel token="tok" startScript="/t/start.sh" />)
const press = (name: string) => act(async () => screen.getAllByRole('button', { name })[0]!.click())
const boxes = (name: string) => screen.getAllByRole<HTMLTextAreaElement>('textbox', { name })
async function write(text: string, { name = 'Ответ агенту', ...key }: { name?: string; ctrlKey?: true } = {}) {
  await act(async () => void fireEvent.change(boxes(name)[0]!, { target: { value: text } }))
  await act(async () => void fireEvent.keyDown(boxes(name)[0]!, { key: 'Enter', ...key }))
}
const toast = () => document.querySelector('.queue-toast')?.textContent

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  localStorage.clear()
  setQueue(empty, true)
  answers = {}
  asked.mockClear()
  vi.stubGlobal('fetch', async (url: string) => {
    const answer = asked(url.replace('/.queue', ''))
    if (answer === 0) throw new TypeError('Failed to fetch')
    if (typeof answer === 'number') return new Response('', { status: answer })
    return new Response(typeof answer === 'string' ? answer : JSON.stringify(answer))
  })
  fakeBridge({})
  const panes = [{ id: 'held', agent: 'claude', title: 'held', agentSessionId: 'session-1' }]
  const workspaces = [{ id: 'w', name: 'w', root: '/w', panes }] as unknown as Workspace[]
  useStore.setState({ workspaces, activeWorkspaceId: 'w' })
})
afterEach(async () => {
  await renderPage(null)
  await act(() => vi.advanceTimersByTimeAsync(5000))
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test.each([
  ['is packaged', {}, 'tok', 0],
  ['is switched off', { enabled: false, development: '/t/ext' }, 'tok', 0],
  ['has a blank token', { development: '/t/ext' }, ' \n', 0],
  ['is there with its token', { development: '/t/ext' }, ' tok\n', 1],
])('when the companion %s', async (_, companion, text, panels) => {
  const extension = { manifest: { id: 'orvy.tellum-panes' }, enabled: true, ...companion } as InstalledExtension
  const file = { ok: true, path: '', size: 1, mtime: 1, text } as const
  fakeBridge({ extensionsControl: async () => ({ extensions: [extension] }) as never, fsRead: async () => file })
  await renderPage(<AgentQueue />)
  await act(vi.dynamicImportSettled)
  expect([screen.queryAllByLabelText('Дела агентов').length, asked.mock.calls.length]).toEqual([panels, panels])
})

test('a service that goes leaves its last queue, and a busy one is asked more often', async () => {
  answers['/api/panes'] = 0
  await open()
  screen.getByText('Пульт не запущен')
  offer(row('a'))
  Object.assign(answers['/api/panes'], { running: true, progress: { total: 4 } })
  await act(() => vi.advanceTimersByTimeAsync(15_000))
  screen.getByText('разбор 0/4')
  answers['/api/panes'] = 'no JSON'
  await act(() => vi.advanceTimersByTimeAsync(4000))
  screen.getByText('Пульт не отвечает')
  screen.getByRole('heading', { name: 'a?' })
  expect(asked).toHaveBeenCalledTimes(3)
})

const CLOSED = { closed: true, session_id: 'session-1' }
test.each([
  ['to a pane', {}, '/api/panes/reply?paneId=a&text=да + нет', 'Ушло в панель «a»'],
  ['to a closed session', CLOSED, '/api/panes/reply?paneId=held&text=да + нет&wait=1', 'Ушло в панель «a»'],
  ['about a goal', { grow: true }, '/api/panes/reply?paneId=a&text=да + нет&note=1', 'Учёл, шаги к цели пересоберутся'],
])('an answer %s', async (_, more, call, said) => {
  offer(row('a', more))
  answers['/api/panes/reply'] = { ok: true }
  await open()
  await write(' да + нет ')
  expect([calls(), toast()]).toEqual([[call], said])
  expect(boxes('Ответ агенту')[0]?.value).toBe('')
})

test.each([
  ['/old', '', 'папки /old больше нет', []],
  ['/w-worktrees/gone', '/w', '', ['/api/panes/reply?paneId=held&text=да&wait=1']],
])('an answer to a closed session of %s, which is no more, reaches no other project', async (cwd, place, why, sent) => {
  fakeBridge({ parallelPlaceToGoOn: async () => ({ folder: place, project: place }) })
  offer(row('a', { ...CLOSED, cwd }))
  answers['/api/panes/reply'] = { ok: true }
  await open()
  await write('да')
  expect([calls(), screen.queryByRole('alert')?.textContent ?? '']).toEqual([sent, expect.stringContaining(why)])
})

test.each([
  [{}, 'Панель не приняла ответ: откройте её и проверьте, что агент ждёт ввода'],
  [500, 'Пульт ответил 500'],
  [0, 'Пульт не отвечает'],
])('an answer that got %j back stays, also while the user looks elsewhere', async (answer, reason) => {
  offer(row('a'))
  answers['/api/panes/reply'] = answer
  await open()
  await write('да')
  expect(screen.getByRole('alert').textContent).toBe(reason)
  await renderPage(null)
  await open()
  expect(boxes('Ответ агенту')[0]?.value).toBe('да')
})

test('a proposal goes out once its gaps are filled in', async () => {
  offer(row('a', { proposal: 'Счёт на [сумма]', send: { name: 'Анна' }, approve: 'x', ...CLOSED }))
  answers['/api/panes/send'] = { ok: true }
  await open()
  await write('Счёт на [сумма]', { name: 'Предлагаю', ctrlKey: true })
  expect(calls()).toEqual([])
  await write('Счёт на 5 ₽', { name: 'Предлагаю', ctrlKey: true })
  expect([calls(), toast()]).toEqual([['/api/panes/send?paneId=a&text=Счёт на 5 ₽'], 'Ушло в Telegram: Анна'])
})

test('a changed proposal is none of the next one, and who writes is not interrupted by another case', async () => {
  const next = () => act(() => vi.advanceTimersByTimeAsync(15_000))
  offer(row('a', { proposal: 'Счёт на 5 ₽', send: { name: 'Анна' } }))
  await open()
  await act(async () => void fireEvent.change(boxes('Предлагаю')[0]!, { target: { value: 'Счёт на 7 ₽' } }))
  offer(row('a', { proposal: 'Спасибо!', send: { name: 'Анна' } }))
  await next()
  expect(boxes('Предлагаю')[0]?.value).toBe('Спасибо!')

  await act(async () => void fireEvent.change(boxes('Ответ агенту')[0]!, { target: { value: 'да, ' } }))
  boxes('Ответ агенту')[0]!.focus()
  offer(row('b'), row('a'))
  await next()
  screen.getByRole('heading', { name: 'a?' })
  expect(document.activeElement).toBe(boxes('Ответ агенту')[0])
  await act(async () => boxes('Ответ агенту')[0]!.blur())
  offer(row('b'), row('a'), row('c'))
  await next()
  screen.getByRole('heading', { name: 'b?' })
})

test.each([
  ['he turns to something else', 'Анна', () => boxes('Ответ агенту')[0]!.focus()],
  ['the next one is for somebody else', 'Борис', () => {}],
])('a proposal stays while the user rewrites it, until %s', async (_, name, turn) => {
  const propose = async (proposal: string, send: { name: string }) => {
    offer(row('a', { proposal, send }))
    await act(() => vi.advanceTimersByTimeAsync(15_000))
    return boxes('Предлагаю')[0]!.value
  }
  offer(row('a', { proposal: 'Счёт на 5 ₽', send: { name: 'Анна' } }))
  await open()
  boxes('Предлагаю')[0]!.focus()
  await act(async () => void fireEvent.change(boxes('Предлагаю')[0]!, { target: { value: 'Счёт на 7 ₽' } }))
  expect(await propose('Спасибо!', { name: 'Анна' })).toBe('Счёт на 7 ₽')
  turn()
  expect(await propose('До встречи!', { name })).toBe('До встречи!')
})

test('what the user made of a proposal is there for another try when nobody took it, whatever is proposed by then', async () => {
  offer(row('a', { proposal: 'Счёт на 5 ₽', send: { name: 'Анна' } }))
  await open()
  boxes('Предлагаю')[0]!.focus()
  await act(async () => void fireEvent.change(boxes('Предлагаю')[0]!, { target: { value: 'Счёт на 7 ₽' } }))
  offer(row('a', { proposal: 'Спасибо!', send: { name: 'Анна' } }))
  await act(() => vi.advanceTimersByTimeAsync(15_000))
  answers['/api/panes/send'] = { ok: false }
  screen.getByRole('button', { name: 'Отправить' }).focus()
  await press('Отправить')
  expect(boxes('Предлагаю')[0]!.value).toBe('Счёт на 7 ₽')
  answers['/api/panes/send'] = { ok: true }
  await press('Отправить')
  expect([calls().at(-1), boxes('Предлагаю')[0]!.value]).toEqual([
    '/api/panes/send?paneId=a&text=Счёт на 7 ₽',
    'Спасибо!',
  ])
})

test('a choice tells the agent, or closes the case when there is nothing to tell', async () => {
  const options = [{ label: 'Новую', reply: 'Оставь новую' }, { label: 'Обе' }]
  offer(row('a', { options }))
  answers['/api/panes/reply'] = { ok: true }
  await open()
  await press('Выбрать')
  await act(async () => screen.getByRole('radio', { name: /Обе/ }).click())
  await press('Выбрать')
  const told = ['/api/panes/reply?paneId=a&text=Оставь новую', '/api/panes/mark?paneId=a&action=done']
  expect([calls(), toast()]).toEqual([told, 'Дело закрыто'])

  offer(row('a', { options: [{ label: 'Да', reply: 'Да' }, { label: 'Нет' }] }))
  await act(() => vi.advanceTimersByTimeAsync(15_000))
  expect(screen.getByRole<HTMLInputElement>('radio', { name: /Да/ }).checked).toBe(true)
})

test('after an answer the next case gets the keyboard, unless the user writes elsewhere already', async () => {
  offer(row('a'), row('b'), row('c'))
  await open()
  await press('Сделал')
  expect(document.activeElement).toBe(boxes('Ответ агенту')[0])
  await act(async () => screen.getByText('b?').click())
  const elsewhere = boxes('Ответ агенту')[1]!
  elsewhere.focus()
  await press('Позже')
  expect(document.activeElement).toBe(elsewhere)
})

test('a case that is skipped comes last, and is remembered', async () => {
  offer(row('a'), row('b'))
  await open()
  await press('Другое')
  await renderPage(null)
  await open()
  screen.getByRole('heading', { name: 'b?' })
  await renderPage(null)
  vi.setSystemTime(Date.now() + 13 * 3_600_000)
  await open()
  screen.getByRole('heading', { name: 'a?' })
})

test.each([
  [{ kind: 'continue', replies: ['да', 'нет'] }, ['продолжай', 'да', 'нет']],
  [{ kind: 'continue', replies: ['Продолжи завтра'] }, ['Продолжи завтра']],
  [{ kind: 'continue', options: [{}] }, []],
  [{ kind: 'check' }, []],
])('%j has quick replies', (given, replies) => {
  expect(quickReplies({ replies: [], options: [], ...given } as never)).toEqual(replies)
})

test('a gap is a short word in brackets', () => {
  const texts = ['на [сумма] ₽', `[${'x'.repeat(60)}]`, `[${'x'.repeat(61)}]`, '[а\nб]', '[]']
  expect(texts.map(hasGap)).toEqual([true, true, false, false, false])
})

test.each([
  ['url', 'https://a.test/shop/', 'a.test/shop'],
  ['file', 'C:\\a\\Отчёт.md', 'Отчёт.md'],
  ['file', '/tmp/', '/tmp/'],
])('the %s %s is called %s', (kind, ref, name) => expect(shortName({ kind, ref })).toBe(name))
