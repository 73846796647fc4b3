import { mkdirSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import { folderWith } from '#main/base/path-guards/testing'
import { createSettingsInForce } from '#main/base/platform'
import type { PaneKind } from '#shared/window/state'
import { createProjectFiles, type ProjectFilesDeps } from './project-files.ts'
import { rpc, startTools } from './testing.ts'

const shop = (panes: { id: string; agent: PaneKind; cwd?: string }[], root = '/p') => ({
  id: 'w1',
  name: 'shop',
  root,
  archived: false,
  panes,
})

test('a run sees forty tools in their order, and the state of all panes', async () => {
  const own = { id: 'p2', agent: 'custom', customCommand: 'KEY=secret /bin/ssh prod' } as const
  const { startRun, statuses } = startTools([shop([{ id: 'p1', agent: 'claude' }, own])])
  const { call, url } = await startRun()
  const names = (await rpc(url, 'tools/list')).value.result.tools.map(({ name }: { name: string }) => name)
  expect(names).toHaveLength(40)
  expect([names[0], names[4], names[26], names.at(-1)]).toEqual([
    'workspace_context',
    'app_snapshot',
    'say',
    'git_changes',
  ])
  statuses.set('p1', { status: 'working' })
  expect(await call('app_snapshot')).toMatchObject({
    activeWorkspaceId: 'w1',
    workspaces: [
      { id: 'w1', panes: [{ id: 'p1', agent: 'claude', alive: true, status: 'working' }, { program: 'ssh' }] },
    ],
  })
})

test.each([
  ['pane_close', { paneId: 'p1' }, 'разрушающие действия YeltoAgent запрещены'],
  ['workspace_close', { workspaceId: 'w1' }, 'разрушающие действия YeltoAgent запрещены'],
  ['screen_open', { screen: 'canvas' }, 'менять экран человека YeltoAgent запрещено'],
  ['pane_focus', { paneId: 'p1' }, 'менять экран человека YeltoAgent запрещено'],
  ['workspace_create', { name: 'Б' }, 'менять экран человека YeltoAgent запрещено'],
  ['files_search', { query: 'x' }, 'чтение файлов YeltoAgent запрещено'],
])('%s does nothing while the settings forbid it', async (tool, args, refusal) => {
  const { startRun, settings, commands } = startTools([shop([{ id: 'p1', agent: 'shell' }])])
  const { call } = await startRun()
  Object.assign(settings.current(), { yeltAllowScreen: false, yeltAllowDestructive: false, yeltAllowFiles: false })
  expect(await call(tool, args)).toContain(refusal)
  expect(commands).toEqual([])
})

test('a new pane leaves the screen alone unless the agent asks for it and may', async () => {
  const { startRun, settings, commands } = startTools([shop([])])
  const { call } = await startRun()
  const create = (args: object) => call('pane_create', { workspaceId: 'w1', agent: 'claude', ...args })
  await create({})
  await create({ background: false })
  settings.current().yeltAllowScreen = false
  await create({ background: false })
  expect(commands.map(({ command }) => command)).toEqual(['createPaneBackground', 'createPane', 'createPaneBackground'])
  expect(await create({ agent: 'rm -rf' })).toBe('неизвестный агент: rm -rf')
  expect(await create({ agent: 'custom' })).toBe('не указан command')
  expect(commands).toHaveLength(3)
})

test('a pane that is not there was not closed', async () => {
  const { startRun, settings, commands } = startTools([shop([{ id: 'p1', agent: 'shell' }])])
  const { call } = await startRun()
  settings.current().yeltAllowDestructive = true
  expect(await call('pane_close', { paneId: 'p2' })).toBe('панель не найдена: p2')
  expect(commands).toEqual([])
  expect(await call('pane_close', { paneId: 'p1' })).toBe('Панель закрыта')
})

test('a pane that changes its program takes its conversation along, and is left alone while something runs', async () => {
  const { startRun, statuses, jobs, commands, handoff } = startTools([shop([{ id: 'p1', agent: 'claude' }])])
  const { call } = await startRun()
  const change = (more = {}) => call('pane_switch_agent', { paneId: 'p1', agent: 'codex', ...more })
  statuses.set('p1', { status: 'working' })
  expect(await change()).toContain('посреди хода')
  statuses.clear()
  jobs.set('p1', 'node')
  expect(await change()).toContain('ещё выполняется node')
  jobs.set('p1', undefined)
  expect(await change()).toContain('Не удалось узнать')
  jobs.clear()
  handoff.mockResolvedValueOnce({ ok: false, error: 'Сессия занята.' })
  expect(await change()).toContain('Сессия занята.\nСменить агента без беседы')
  expect(commands).toEqual([])

  const patch = { agent: 'codex', agentSessionId: 's2', resume: true }
  handoff.mockResolvedValueOnce({ ok: true, patch, warnings: ['без вложений'] })
  expect(await change()).toBe('Агент панели сменён; без вложений')
  expect(handoff).toHaveBeenLastCalledWith(expect.objectContaining({ paneId: 'p1', cwd: '/p', to: 'codex' }))
  expect(await change({ history: false })).toBe('Агент панели сменён')
  expect(commands.map(({ payload }) => payload)).toEqual([
    { paneId: 'p1', agent: 'codex', patch },
    { paneId: 'p1', agent: 'codex' },
  ])
})

test('a name that the user gave goes only at his own wish', async () => {
  const { startRun, commands } = startTools([shop([{ id: 'p1', agent: 'codex' }])])
  const { call } = await startRun()
  const rename = (args: object) => call('pane_rename', { paneId: 'p1', title: 'Сборка', ...args })
  expect(await rename({})).toContain('человек назвал сам')
  expect(await rename({ byUser: true })).toBe('Готово')
  expect(commands.at(-1)?.payload).toEqual({ paneId: 'p1', title: 'Сборка', byUser: true })
})

test('a workspace opens in the folder that the user named, or in a new one', async () => {
  const root = folderWith()()
  const { startRun, commands } = startTools()
  const { call } = await startRun()
  const panes = [{ agent: 'claude', model: 'opus' }, { agent: 'shell' }]
  expect(await call('workspace_create', { name: 'Бот', panes })).toBe('Воркспейс создан: new. Панели: p8, p9')
  await call('workspace_create', { name: 'Бот', root })
  expect(commands.map(({ payload }) => payload)).toEqual([
    { name: 'Бот', root: '/новые/Бот', panes },
    { name: 'Бот', root, panes: [] },
  ])
  expect(await call('workspace_create', { name: 'Бот', root: 'src' })).toBe('путь папки не абсолютный: src')
  expect(await call('workspace_create', { name: 'Бот', root: `${root}/нет` })).toContain('папки не существует')
  // Its agents would work in the home folder.
  const items = [{ cwd: root }, { cwd: `${root}/нет` }]
  expect(await call('worktree_panes', { workspaceId: 'w1', items })).toContain('папки не существует')
  expect(await call('thread_send', { cwd: '~/бот', text: 'x' })).toBe('путь папки не абсолютный: ~/бот')
  expect(commands).toHaveLength(2)
})

test('a command that a running server has got is not told as given to the shell', async () => {
  const { startRun, programs } = startTools([shop([{ id: 'p1', agent: 'shell' }])])
  const { call } = await startRun()
  programs.set('p1', 'node')
  expect(await call('pane_send', { paneId: 'p1', text: 'npm test' })).toContain(
    'получила работающая в панели программа node',
  )
  programs.clear()
  expect(await call('pane_send', { paneId: 'p1', text: 'npm test' })).toContain('Задача отправлена')
})

test('a task never answers a question of the program, and typed text never reaches the log', async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue()
  const { startRun, statuses, typed, alive } = startTools([shop([{ id: 'p1', agent: 'claude' }])])
  const { call } = await startRun()
  alive.clear()
  expect(await call('pane_send', { paneId: 'p1', text: 'проверь' })).toContain('Задача отправлена')
  statuses.set('p1', { status: 'waiting' })
  expect(await call('pane_send', { paneId: 'p1', text: 'ещё', submit: false })).toContain(
    'терминал ждёт ответа человека',
  )
  // After a failed turn the program asks nothing.
  statuses.set('p1', { status: 'waiting', error: 'Ход оборвался ошибкой API' })
  expect(await call('pane_send', { paneId: 'p1', text: 'продолжай' })).toContain('Задача отправлена')
  await call('pane_keys', { paneId: 'p1', keys: 'Esc esc пароль ctrl+c' })
  expect(typed).toEqual(['p1: проверь', 'p1: продолжай', 'p1: \x1b\x1bпароль\x03'])
  expect(log.mock.calls.flat().join()).toContain('клавиши: Esc esc … ctrl+c')
})

test('a question about trust in a pane is left to the user', async () => {
  const { startRun, buffers, typed } = startTools([shop([{ id: 'p1', agent: 'codex' }])])
  const { call } = await startRun()
  buffers.set('p1', 'trust?')
  expect(await call('pane_keys', { paneId: 'p1', keys: 'enter' })).toContain('спрашивает о доверии')
  expect(await call('pane_send', { paneId: 'p1', text: '1', submit: false })).toContain('спрашивает о доверии')
  expect(typed).toEqual([])
})

test('options that were not given stay, and a pane without a process gets them at its start', async () => {
  const { startRun, commands, alive, starting, statuses } = startTools([shop([{ id: 'p1', agent: 'claude' }])])
  const { call } = await startRun()
  expect(await call('pane_opts', { paneId: 'p1', permissionMode: 'full' })).toContain('неизвестный режим разрешений')
  statuses.set('p1', { status: 'working' })
  expect(await call('pane_opts', { paneId: 'p1', effort: 'high' })).toContain('посреди хода')
  statuses.clear()
  expect(await call('pane_opts', { paneId: 'p1', effort: 'high' })).toBe('Записано, панель перезапущена')
  alive.clear()
  expect(await call('pane_opts', { paneId: 'p1', model: '' })).toBe('Записано (применится при запуске)')
  // The start that is being prepared has the old ones. Meanwhile the user may be asked whether he trusts the folder.
  starting.add('p1')
  statuses.set('p1', { status: 'waiting' })
  expect(await call('pane_opts', { paneId: 'p1', permissionMode: 'plan' })).toBe('Записано, панель перезапущена')
  expect(commands.map(({ payload }) => payload)).toEqual([
    { paneId: 'p1', effort: 'high', restart: true },
    { paneId: 'p1', model: '', restart: false },
    { paneId: 'p1', permissionMode: 'plan', restart: true },
  ])
})

test('of the output of a pane as many lines come as were asked for', async () => {
  const { startRun, buffers, alive } = startTools()
  const { call } = await startRun()
  buffers.set('p1', Array.from({ length: 500 }, (_, at) => `строка ${at}`).join('\n'))
  const read = (lines?: number) => call('pane_output', { paneId: 'p1', lines })
  expect(await read(1)).toBe('строка 499')
  expect((await read(0)).split('\n')).toHaveLength(40)
  expect((await read(1000)).split('\n')).toHaveLength(400)
  // Its agent may have worked all day before the application's last start.
  expect(await call('pane_output', { paneId: 'p2' })).toContain('сейчас не запущена')
  alive.add('p2')
  expect(await call('pane_output', { paneId: 'p2' })).toBe('(панель пока ничего не вывела)')
})

test('a login token on the screen of a pane stays there', async () => {
  const { startRun, buffers } = startTools()
  const { call } = await startRun()
  buffers.set('p1', `Your token:\nsk-ant-oat01-${'a'.repeat(65)}\n${'a'.repeat(30)}\n\nStore it`)
  expect(await call('pane_output', { paneId: 'p1' })).toMatch(/^Your token:\nsk-ant-oat01-•+\n•+\n\nStore it$/)
  expect(await call('pane_output', { paneId: 'p1', lines: 3 })).toMatch(/^•+\n\nStore it$/)
})

test('waiting for a pane ends with its work, and at once when the run ends', async () => {
  const { startRun, statuses, alive, starting, leaving, buffers } = startTools([shop([{ id: 'p1', agent: 'claude' }])])
  const { call, release } = await startRun()
  const wait = (seconds?: number, background?: boolean) => call('pane_wait', { paneId: 'p1', seconds, background })
  statuses.set('p1', { status: 'working' })
  expect(await wait(-5)).toBe('Не дождался за 1 с — агент всё ещё работает')
  alive.add('p2')
  statuses.set('p2', { status: 'waiting', error: 'Кончился лимит подписки' })
  const [waiting, failed] = [wait(), call('pane_wait', { paneId: 'p2' })]
  statuses.set('p1', { status: 'idle' })
  expect(await waiting).toBe('Агент закончил (idle)')
  expect(await failed).toBe('Агент остановился на ошибке: Кончился лимит подписки')
  leaving.add('p1')
  const result = wait(60, true)
  expect(await wait()).toContain('оставил в фоне команду или таймер')
  leaving.clear()
  expect(await result).toBe('Агент закончил (idle)')
  statuses.set('p1', { status: 'waiting' })
  expect(await wait()).toBe('Агент ждёт ответа человека (waiting)')
  alive.clear()
  expect(await wait()).toContain('не запущена')
  statuses.clear()
  starting.add('p1')
  expect(await wait(4)).toContain('Не дождался')
  starting.clear()
  alive.add('p1')
  statuses.set('p1', { status: 'working' })
  const looks = vi.spyOn(buffers, 'get')
  const cut = wait()
  await vi.waitFor(() => expect(looks).toHaveBeenCalled())
  release()
  expect(await cut).toContain('abort')
})

test('what an agent has done in its own copy is found there', async () => {
  const copy = 'shop-worktrees/p-0123456789ab'
  const at = folderWith({ 'shop/a.txt': 'вход', [`${copy}/a.txt`]: 'вход и выход', 'keys/id': 'вход' })
  const panes = [copy, 'keys'].map((folder, i) => ({ id: `p${i}`, agent: 'claude' as const, cwd: at(folder) }))
  const { startRun } = startTools([shop(panes, at('shop'))])
  const { call } = await startRun()
  expect(await call('app_snapshot')).toMatchObject({ workspaces: [{ panes: [{ cwd: at(copy) }, {}] }] })
  expect(await call('files_read', { path: at(`${copy}/a.txt`) })).toBe('вход и выход')
  expect(await call('git_changes', { root: at(copy) })).toMatchObject({ root: at(copy) })
  // Only for who asks for it: each copy has the lines of its project once more.
  expect((await call('files_search', { query: 'вход' })).hits).toMatchObject([{ path: at('shop/a.txt') }])
  expect((await call('files_search', { query: 'выход', root: at(copy) })).hits).toHaveLength(1)
  expect(await call('files_read', { path: at('keys/id') })).toContain('путь вне доступных папок')
})

test('files are read only inside the folders of projects and teammates', async () => {
  const at = folderWith({
    'shop/a.txt': `${'я'.repeat(70_000)}`,
    'shop/sub/b.txt': 'Вход\nвыход',
    'secret.txt': 'Вход',
    'shop/pixel.png': Buffer.from([0, 1]),
  })
  const { startRun } = startTools([shop([], at('shop')), { ...shop([], at('gone')), id: 'w2' }])
  const { call } = await startRun()
  const text = await call('files_read', { path: at('shop/a.txt') })
  expect(text).toBe(`${'я'.repeat(65_536)}\n… (обрезано)`)
  expect(await call('files_read', { path: at('shop/pixel.png') })).toBe('[бинарный файл, 2 байт]')
  expect(await call('files_read', { path: at('shop/../secret.txt') })).toContain('путь вне доступных папок')
  expect(await call('files_search', { query: 'вход' })).toMatchObject({
    hits: [{ path: at('shop/sub/b.txt'), line: 1, text: 'Вход' }],
  })
  // The other spelling finds the project, and never another folder of that name.
  mkdirSync(at('SHOP'))
  writeFileSync(at('SHOP/c.txt'), 'вход')
  const { hits } = await call('files_search', { query: 'вход', root: at('SHOP') })
  expect(hits).toMatchObject([{ path: at('shop/sub/b.txt') }])
  expect(await call('files_search', { query: 'вход', root: at('shop/sub') })).toContain('папка вне доступных')
  expect(await call('git_changes', { root: at('shop') })).toMatchObject({ root: at('shop'), repo: false })
  expect(await call('git_changes', { root: at() })).toContain('папка вне доступных')
})

test('while the window does not name its projects, nothing passes for searched or forbidden', async () => {
  const inPage = fakePage({ list: () => Promise.reject(new Error('окно не отвечает')) })
  const agents = { registry: { init: async () => {}, list: () => [] } } as unknown as ProjectFilesDeps['agents']
  const files = createProjectFiles({ settings: createSettingsInForce(), agents, inPage })
  expect(await files.search('вход', '', 10)).toEqual({ hits: [], truncated: true })
  await expect(files.read('/shop/a.txt')).rejects.toThrow('прочитан не весь')
  await expect(files.changes('/shop')).rejects.toThrow('прочитан не весь')
})
