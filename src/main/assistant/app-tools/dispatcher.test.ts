import { expect, test, vi } from 'vitest'
import type { Pane } from '#shared/window/state'
import { rankTaskSessions } from './dispatcher.ts'
import { startTools } from './testing.ts'

const NOTICE = 'Your organization has disabled\x1b[0m Claude  subscription access for Claude Code'

async function startDispatcher() {
  const panes: Pick<Pane, 'id' | 'agent' | 'agentSessionId' | 'customCommand'>[] = [
    { id: 'p1', agent: 'claude', agentSessionId: 's1' },
    { id: 'p2', agent: 'codex' },
    { id: 'sh', agent: 'shell' },
    { id: 'oc', agent: 'custom', customCommand: 'opencode' },
    { id: 'p9', agent: 'codex' },
  ]
  const workspace = { id: 'w1', name: 'shop', root: '/p', archived: false, panes }
  const tools = startTools([workspace, { ...workspace, id: 'old', archived: true, panes: [] }])
  for (const { id } of panes) tools.statuses.set(id, { status: 'idle', ts: 1 })
  const { call, release } = await tools.startRun()
  const assign = (task: object) =>
    call('task_assign', { workspaceId: 'w1', paneId: 'p1', taskId: 't1', text: 'собери', ...task })
  return { ...tools, assign, release }
}

test('a task reaches its pane once, however often it is sent', async () => {
  const { assign, typed, statuses, submit } = await startDispatcher()
  submit.mockResolvedValueOnce({ ok: false, reason: 'там черновик' })
  expect(await assign({})).toBe('Задача не доставлена: там черновик')
  let typedAll = () => {}
  const give = submit.getMockImplementation()!
  submit.mockImplementationOnce(async (...task) => {
    await new Promise<void>((resolve) => {
      typedAll = resolve
    })
    return give(...task)
  })
  const both = Promise.all([assign({}), assign({})])
  await vi.waitFor(() => expect(submit).toHaveBeenCalledTimes(2))
  const other = await assign({ taskId: 't2' })
  typedAll()
  const [first, second] = await both
  expect(first).toEqual({ delivered: true, paneId: 'p1', workspaceId: 'w1', model: 'default', effort: 'default' })
  expect(second).toEqual(first)
  expect(other).toBe('В эту панель уже доставляется задача. Дождись завершения.')
  expect(typed).toEqual(['p1: собери'])
  expect(await assign({ text: 'другое' })).toBe('taskId уже использован для другой задачи')

  // The pane has not worked since: what it said of itself before the task says nothing.
  expect(await assign({ taskId: 't3' })).toContain('Панель занята')
  statuses.set('p1', { status: 'idle', ts: Date.now() + 1 })
  expect(await assign({ taskId: 't3' })).toMatchObject({ delivered: true })
})

test('a task that waits for its pane is not typed after the agent was stopped', async () => {
  const { assign, release, typed, submit } = await startDispatcher()
  const give = submit.getMockImplementation()!
  submit.mockImplementationOnce(async (...task) => {
    release()
    return give(...task)
  })
  expect(await assign({})).toBe('Задача не доставлена: остановлено')
  expect(typed).toEqual([])
})

test('a program that has reported nothing yet gets its first task once it shows its input line', async () => {
  const { assign, statuses, buffers, typed } = await startDispatcher()
  statuses.delete('p1')
  expect(await assign({})).toContain('Панель занята')
  buffers.set('p1', '>')
  expect(await assign({})).toMatchObject({ delivered: true })
  expect(typed).toEqual(['p1: собери'])
})

test.each([
  [{ workspaceId: 'old' }, 'Выберите существующий неархивный воркспейс'],
  [{ paneId: 'sh' }, 'Панель агента не найдена в выбранном воркспейсе'],
  [{ paneId: 'oc', model: 'x' }, 'У OpenCode модель выбирается в нём самом: отправь задачу без model и effort'],
  [{ model: 'a b' }, 'Некорректная модель'],
  [{ effort: 'huge' }, 'Некорректный уровень усилий'],
  [
    { paneId: 'p2', effort: 'ultra' },
    'У живой панели ещё нет id сессии: оставь текущие модель и усилия или создай новую',
  ],
])('%j is refused', async (task, reason) => {
  const { assign, typed } = await startDispatcher()
  expect(await assign(task)).toBe(reason)
  expect(typed).toEqual([])
})

test('no other model ends what an agent has left running', async () => {
  const { assign, jobs, typed } = await startDispatcher()
  jobs.set('p1', 'node')
  expect(await assign({ model: 'opus' })).toContain('ещё выполняется node')
  expect(await assign({})).toMatchObject({ delivered: true })
  expect(typed).toEqual(['p1: собери'])
})

test('a pane without access to Claude Code leaves its task to a new one of Codex', async () => {
  const { assign, buffers, typed, commands, say, submit } = await startDispatcher()
  buffers.set('p1', NOTICE)
  submit.mockResolvedValueOnce({ ok: false, reason: 'нужен вход' })
  expect(await assign({})).toContain('Codex не принял задачу')
  expect(await assign({})).toMatchObject({ paneId: 'p9', fallbackFrom: 'p1', engine: 'codex' })
  expect(typed).toEqual(['p9: собери'])
  expect(commands).toMatchObject([{ command: 'createPaneBackground', payload: { workspaceId: 'w1', agent: 'codex' } }])
  expect(say).toHaveBeenCalledWith('Доступ к Claude Code отключён организацией. Передаю задачу Codex.')
})

test('sessions are found by the words of their titles, then by their age', () => {
  const rows = ['Вход и почта', 'Новая', 'Почта', 'Старая'].map((title, at) => ({ title, mtime: 10 - at }))
  const titles = (query: string) => rankTaskSessions(rows, query).map(({ title }) => title)
  expect(titles('ПОЧТА, вход; но')).toEqual(['Вход и почта', 'Почта', 'Новая', 'Старая'])
  expect(titles('')).toEqual(['Вход и почта', 'Новая', 'Почта', 'Старая'])
})
