// @vitest-environment happy-dom

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { endTyping, takeEarlyText, watchKeyboard } from '#pages/kit/keyboard'
import { tellUser } from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { attachments } from '#pages/programs/terminal'
import { handle } from './control-bridge.ts'
import { installControlBridge } from './index.ts'

const unreleasedLines = vi.hoisted(() => vi.fn(async (_paneIds: readonly string[]) => ''))
vi.mock('#pages/project/git', async (original) => ({ ...(await original<object>()), unreleasedLines }))
vi.mock('#pages/kit/ui', async (original) => ({ ...(await original<object>()), tellUser: vi.fn() }))

const initial = useStore.getState()
const bridge = {
  saveState: async () => undefined,
  markPaneFresh: vi.fn(),
  ptyKill: vi.fn(),
  ptyHas: vi.fn(async () => false),
  ptyJob: vi.fn(async () => ''),
  ptySpawnBackground: vi.fn(),
  controlRespond: vi.fn(),
  onControlInvoke: vi.fn(),
  comeForward: vi.fn(),
}

const store = () => useStore.getState()
const run = (cmd: string, payload?: object) => handle(cmd, payload) as Promise<Record<string, unknown>>

beforeEach(() => {
  vi.clearAllMocks()
  fakeBridge(bridge)
  useStore.setState({ ...initial, loaded: true }, true)
})

async function withShell() {
  const { workspaceId, paneIds } = await run('createWorkspace', { root: '/work/app', panes: [{ agent: 'shell' }] })
  return { workspaceId: workspaceId as string, paneId: (paneIds as string[])[0]! }
}

test('commands wait for the workspaces and answer in their order, failures too', async () => {
  useStore.setState({ loaded: false })
  installControlBridge()
  const invoke = bridge.onControlInvoke.mock.calls[0]![0]
  const answers = [invoke({ id: '1', cmd: 'list', payload: {} }), invoke({ id: '2', cmd: 'toString', payload: {} })]
  await Promise.resolve()
  expect(bridge.controlRespond).not.toHaveBeenCalled()
  useStore.setState({ loaded: true })
  await Promise.all(answers)
  expect(bridge.controlRespond.mock.calls).toEqual([
    ['1', { activeWorkspaceId: undefined, workspaces: [] }],
    ['2', null, 'неизвестная команда: toString'],
  ])
})

test('a command whose sender has given up does nothing', async () => {
  useStore.setState({ loaded: false })
  installControlBridge()
  const invoke = bridge.onControlInvoke.mock.calls[0]![0]
  const command = { cmd: 'createWorkspace', payload: { root: '/work/app' } }
  await invoke({ id: 'unloaded', until: Date.now() + 20, ...command })
  const late = invoke({ id: 'late', until: Date.now() - 1, ...command })
  useStore.setState({ loaded: true })
  await late
  const refusal = 'Окно не успело выполнить команду'
  expect(bridge.controlRespond.mock.calls).toEqual(['unloaded', 'late'].map((id) => [id, null, refusal]))
  expect(store().workspaces).toEqual([])
})

test('a workspace without named panes has its first one, which the answer leaves out', async () => {
  const { workspaceId, paneIds } = await run('createWorkspace', { root: '/work/app' })
  expect(paneIds).toEqual([])
  expect(store().workspaces[0]).toMatchObject({ id: workspaceId, name: '/work/app', panes: [{ agent: 'claude' }] })
})

test('work in the background leaves the user where they are', async () => {
  const raiseWorkspace = vi.fn()
  fakeBridge({ ...bridge, raiseWorkspace })
  const { workspaceId } = await withShell()
  store().openMainCanvas()
  await run('createWorkspaceBackground', { root: '/work/other' })
  const other = store().workspaces.find(({ root }) => root === '/work/other')!
  const { paneId } = await run('createPaneBackground', { workspaceId: other.id, command: 'npm test' })
  expect(store()).toMatchObject({ activeWorkspaceId: workspaceId, screen: 'canvas' })
  expect(bridge.ptySpawnBackground).toHaveBeenCalledWith(
    expect.objectContaining({ paneId, cwd: '/work/other', agent: 'custom', customCommand: 'npm test', cols: 120 }),
  )
  expect(await run('createPaneBackground', { workspaceId: other.id, agent: 'files' })).toMatchObject({
    background: true,
  })
  expect(bridge.ptySpawnBackground).toHaveBeenCalledOnce()

  const session = { provider: 'claude', id: 's1' }
  const opened = await run('resumeTaskSession', { workspaceId: other.id, session })
  const { mode } = useChromeStore.getState()
  onTestFinished(() => useChromeStore.setState({ mode }))
  useChromeStore.setState({ mode: 'agent' })
  for (const poppedOut of [[], [other.id]]) {
    store().setPoppedOut(poppedOut)
    expect(await run('resumeTaskSession', { workspaceId: other.id, session })).toEqual(opened)
  }
  expect(store()).toMatchObject({ activeWorkspaceId: workspaceId, screen: 'canvas' })
  expect([useChromeStore.getState().mode, raiseWorkspace.mock.calls]).toEqual(['agent', []])
})

test('an agent puts no workspace away in which something still runs', async () => {
  const { workspaceId } = await withShell()
  bridge.ptyJob.mockResolvedValueOnce('node')
  await expect(run('archiveWorkspace', { workspaceId })).rejects.toThrow('ещё выполняется node')
  expect(bridge.ptyKill).not.toHaveBeenCalled()
  expect(await run('archiveWorkspace', { workspaceId })).toMatchObject({ ok: true, archived: true })
})

test('whoever types keeps his view and the keyboard, whatever agents open meanwhile', async () => {
  // However long all this takes, he has not rested.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const { workspaceId, paneId } = await withShell()
  const other = (await run('createWorkspace', { root: '/work/other', panes: [{ agent: 'shell' }] })) as {
    workspaceId: string
    paneIds: string[]
  }
  await run('focusPane', { paneId })
  const end = watchKeyboard()
  dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
  const view = () => {
    const { activeWorkspaceId, screen, workspaces } = store()
    return { activeWorkspaceId, screen, panes: workspaces.slice(0, 2).map((one) => one.activePaneId) }
  }
  const before = view()

  const beside = await run('createPane', { workspaceId, agent: 'claude' })
  expect(bridge.ptySpawnBackground).not.toHaveBeenCalled()
  // No window shows these, so none starts their programs.
  const unseen = await run('createPane', { workspaceId: other.workspaceId, agent: 'shell' })
  const { paneIds } = await run('createWorkspace', { root: '/work/third', panes: [{ agent: 'codex' }] })
  expect(bridge.ptySpawnBackground.mock.calls.map(([{ paneId: id }]) => id)).toEqual([
    unseen.paneId,
    ...(paneIds as string[]),
  ])
  await run('addWorktreePanes', { workspaceId, items: [{ cwd: '/work/copy' }] })
  await run('resumeTaskSession', { workspaceId, session: { provider: 'claude', id: 's1' } })
  for (const [command, payload] of [
    ['focusPane', beside],
    ['maximizePane', beside],
    ['setActiveWorkspace', other],
    ['openScreen', { screen: 'canvas' }],
    ['openChat', { kind: 'chat', id: 'c' }],
  ] as const) {
    expect([command, await run(command, payload)]).toEqual([command, expect.objectContaining({ shown: false })])
  }
  expect(view()).toEqual(before)

  // The user sends off a command, and its outcome is what he wants to see.
  endTyping()
  expect(await run('focusPane', beside)).toMatchObject({ shown: true })
  expect(view().panes[0]).toBe(beside.paneId)

  // So it is with a command that he gives in a window of its own.
  const otherWindow = new BroadcastChannel('typing')
  for (const [message, shown] of [
    ['key', false],
    ['end', true],
  ] as const) {
    otherWindow.postMessage(message)
    await vi.waitFor(async () => expect(await run('focusPane', { paneId })).toMatchObject({ shown }))
  }
  otherWindow.close()
  end()
})

test('what is typed on while a workspace comes back from its own window is for its pane, wherever the main window was', async () => {
  const { workspaceId, paneId } = await withShell()
  await run('createWorkspace', { root: '/work/other', panes: [{ agent: 'shell' }] })
  store().setPoppedOut([workspaceId])
  const end = watchKeyboard()
  onTestFinished(end)
  const chat = document.body.appendChild(document.createElement('textarea'))
  onTestFinished(() => chat.remove())
  const type = (text: string) => {
    for (const key of text) document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  }
  // The second time the main window has the workspace's place in view already.
  for (const text of ['one', 'two']) {
    chat.focus()
    type('x')
    expect(await run('awaitWorkspace', { workspaceId })).toEqual({ ok: true })
    expect(store()).toMatchObject({ activeWorkspaceId: workspaceId, screen: 'workspace' })
    type(text)
    expect(takeEarlyText(paneId)).toBe(text)
  }
  endTyping()
})

test('a pane is started only when it has no process', async () => {
  const { paneId } = await withShell()
  bridge.ptyHas.mockResolvedValueOnce(true)
  expect(await run('ensurePane', { paneId })).toEqual({ ok: true, alive: true })
  expect(bridge.ptySpawnBackground).not.toHaveBeenCalled()
  expect(await run('ensurePane', { paneId })).toEqual({ ok: true, spawned: true })
  expect(bridge.ptySpawnBackground).toHaveBeenCalledOnce()
})

test('nothing is started in an archived workspace', async () => {
  const { workspaceId, paneId } = await withShell()
  store().setWorkspaceArchived(workspaceId, true)
  await expect(run('ensurePane', { paneId })).rejects.toThrow('не найдена')
  for (const command of ['createPane', 'createPaneBackground', 'addWorktreePanes']) {
    const pane = { workspaceId, agent: 'claude', items: [{ cwd: '/work/copy' }] }
    await expect(run(command, pane)).rejects.toThrow('«/work/app» в архиве')
  }
  store().setWorkspaceArchived(workspaceId, false)
  // The user puts it away while the main process answers.
  bridge.ptyHas.mockImplementationOnce(async () => {
    store().setWorkspaceArchived(workspaceId, true)
    return false
  })
  await expect(run('ensurePane', { paneId })).rejects.toThrow('не найдена')
  expect(bridge.ptySpawnBackground).not.toHaveBeenCalled()
})

test('a view that is just opening starts the pane itself', async () => {
  const { paneId } = await withShell()
  let attached = () => {}
  attachments.set(paneId, new Promise((resolve) => (attached = resolve)))
  const answer = run('ensurePane', { paneId })
  bridge.ptyHas.mockResolvedValueOnce(true)
  attached()
  expect(await answer).toEqual({ ok: true, alive: true })
  expect(bridge.ptySpawnBackground).not.toHaveBeenCalled()
  attachments.clear()
})

test('a pane that changes its program keeps its conversation only with its history', async () => {
  const { paneId } = await withShell()
  const conversation = () => store().workspaces[0]!.panes[0]!.conversationId
  const before = conversation()
  await run('switchPaneAgent', { paneId, patch: { agent: 'codex', agentSessionId: 's2', resume: true } })
  expect(conversation()).toBe(before)
  await run('switchPaneAgent', { paneId, agent: 'claude' })
  expect(conversation()).not.toBe(before)
})

test('a title given by hand stays, options that are not named stay', async () => {
  const { workspaceId, paneId } = await withShell()
  const pane = () => store().workspaces[0]!.panes[0]!
  await run('switchPaneAgent', { paneId, agent: 'claude' })
  await run('setPaneOpts', { paneId, model: 'opus', effort: 'high' })
  expect(await run('setPaneOpts', { paneId, model: '' })).toEqual({ ok: true, paneId, restarted: false })
  expect(pane()).toMatchObject({ agent: 'claude', effort: 'high' })
  expect(pane().model).toBeUndefined()
  expect(await run('renamePane', { paneId, title: 'Тесты' })).toMatchObject({ applied: true, locked: false })
  store().renamePane(workspaceId, paneId, 'Моё')
  expect(await run('renamePane', { paneId, title: 'Тесты' })).toMatchObject({ applied: false, locked: true })
  expect(pane().title).toBe('Моё')
  expect(await run('renamePane', { paneId, title: 'Сборка', byUser: true })).toMatchObject({ applied: true })
  expect(pane()).toMatchObject({ title: 'Сборка', titleLocked: true })
})

test('the count of the automatic canvas switches it on and keeps to what the canvas can show', async () => {
  expect(await run('setCanvasAuto', { count: 5 })).toEqual({ ok: true, on: true, count: 6, panes: [] })
})

test('who has a pane closed hears what went with it, and of its work that is only in its copy', async () => {
  const { workspaceId, paneId } = await withShell()
  const close = async (cmd: string, payload: object) => (await run(cmd, payload)).left
  useAgentStatusStore.getState().apply({ paneId, status: 'working', event: 'UserPromptSubmit', ts: 1 })
  unreleasedLines.mockResolvedValue('Не выпущено: 3 файла')
  bridge.ptyJob.mockResolvedValueOnce('node')
  fakeBridge({ ...bridge, paneDraft: async () => ({ text: 'почини вход', shown: '', queued: [] }) })
  expect(await close('closePane', { paneId })).toBe(
    `В панели «Терминал» прерван агент: он ещё работал или ждал ответа.
В панели «Терминал» завершилось то, что ещё выполнялось: node.
В панели «Терминал» остался неотправленный текст: «почини вход».

Не выпущено: 3 файла`,
  )
  expect(store().workspaces[0]!.panes).toEqual([])
  fakeBridge(bridge)
  expect(await close('closeWorkspace', { workspaceId })).toBe('Не выпущено: 3 файла')
  unreleasedLines.mockResolvedValue('')
})

test('a pane stays while the user wants to stay in its web page', async () => {
  const { workspaceId } = await withShell()
  const { paneId } = await run('createPane', { workspaceId, agent: 'browser' })
  const browserMayLeavePages = vi.fn().mockResolvedValueOnce(false).mockResolvedValueOnce(true)
  fakeBridge({ ...bridge, browserMayLeavePages, browserClosePane: vi.fn() })
  const isOpen = () => store().workspaces[0]!.panes.some(({ id }) => id === paneId)
  await expect(run('closePane', { paneId })).rejects.toThrow('человек оставил панель открытой')
  expect(isOpen()).toBe(true)
  await run('closePane', { paneId })
  expect(isOpen()).toBe(false)
  expect(browserMayLeavePages).toHaveBeenLastCalledWith(paneId, true)
})

/** A web page asks whether the user wants to leave it, and he answers only after the agent has heard that he is away. */
async function putAwayLate(command: 'closePane' | 'closeWorkspace' | 'archiveWorkspace') {
  const { workspaceId } = await withShell()
  const { paneId } = await run('createPane', { workspaceId, agent: 'browser' })
  let answer = (_leaves: boolean) => {}
  const browserMayLeavePages = () => new Promise<boolean>((resolve) => (answer = resolve))
  fakeBridge({ ...bridge, browserMayLeavePages, browserClosePane: vi.fn(), scrollbackDelete: vi.fn() })
  vi.useFakeTimers()
  const refused = expect(run(command, { workspaceId, paneId })).rejects.toThrow('ещё не закрыто')
  await vi.advanceTimersByTimeAsync(14_000)
  await refused
  vi.useRealTimers()
  const isOpen = () => store().workspaces.some(({ panes }) => panes.some(({ id }) => id === paneId))
  return { leave: () => answer(true), isOpen }
}

test.each(['closePane', 'closeWorkspace'] as const)('%s tells who answers late what is gone', async (command) => {
  const { leave, isOpen } = await putAwayLate(command)
  unreleasedLines.mockResolvedValueOnce('Не выпущено: 3 файла')
  leave()
  await vi.waitFor(() => expect(tellUser).toHaveBeenCalledWith('Не выпущено: 3 файла'))
  expect(isOpen()).toBe(false)
})

test('a workspace stays when something has begun there before the user leaves its page for the archive', async () => {
  const { leave } = await putAwayLate('archiveWorkspace')
  const looks = bridge.ptyJob.mock.calls.length
  bridge.ptyJob.mockResolvedValueOnce('node')
  leave()
  await vi.waitFor(() => expect(bridge.ptyJob.mock.calls.length).toBeGreaterThan(looks))
  await new Promise((done) => setTimeout(done))
  expect([store().workspaces[0]!.archived === true, bridge.ptyKill.mock.calls]).toEqual([false, []])
})

test('a closed session goes on in the copy of the project that has its work', async () => {
  const folder = '/work/app-worktrees/p-1'
  fakeBridge({ ...bridge, parallelPlaceToGoOn: async () => ({ folder, project: '/work/app' }) })
  const { workspaceId } = await withShell()
  const { paneId } = await run('resumeTaskSession', {
    workspaceId,
    session: { provider: 'codex', id: 's', cwd: folder },
  })
  expect(store().workspaces[0]!.panes.find(({ id }) => id === paneId)).toMatchObject({ cwd: folder })
})

test('closing a pane ends its process; one that is gone is no failure', async () => {
  const { paneId } = await withShell()
  expect(await run('closePane', { paneId })).toEqual({ ok: true })
  expect(bridge.ptyKill).toHaveBeenCalledWith(paneId)
  expect(await run('closePane', { paneId })).toEqual({ ok: true })
})

test.each([
  ['createWorkspace', {}, 'root обязателен'],
  ['closeWorkspace', { workspaceId: 'x' }, 'воркспейс не найден: x'],
  ['focusPane', { paneId: 'x' }, 'панель не найдена: x'],
  ['openScreen', { screen: 'workspace' }, 'нет воркспейса, который можно показать'],
  ['openScreen', { screen: 'constructor' }, 'неизвестный экран: constructor'],
  ['addToCanvas', {}, 'нужен paneId или workspaceId'],
  ['resumeTaskSession', { workspaceId: 'x', session: {} }, 'Воркспейс не найден'],
])('%s %j fails with its reason', async (cmd, payload, reason) => {
  await expect(run(cmd, payload)).rejects.toThrow(reason)
})

test('a pane in the archive is not told to be on the canvas', async () => {
  const { workspaceId, paneId } = await withShell()
  store().setWorkspaceArchived(workspaceId, true)
  await expect(run('addToCanvas', { paneId })).rejects.toThrow('в архиве')
})

test('what is shown of a workspace in a window of its own comes up there, and the main window stays where it is', async () => {
  const raiseWorkspace = vi.fn()
  fakeBridge({ ...bridge, raiseWorkspace })
  const { workspaceId, paneId } = await withShell()
  const { paneIds } = await run('createWorkspace', { root: '/work/other', panes: [{ agent: 'shell' }] })
  store().openMainCanvas()
  store().setPoppedOut([workspaceId])
  const shown = () => [store().screen, store().workspaces[1]!.id === store().activeWorkspaceId]

  const { paneId: added } = await run('createPane', { workspaceId, agent: 'shell' })
  expect([raiseWorkspace.mock.calls, store().workspaces[0]!.activePaneId]).toEqual([[], added])
  for (const [command, payload] of [
    ['focusPane', { paneId }],
    ['setActiveWorkspace', { workspaceId }],
    ['openScreen', { screen: 'workspace', workspaceId }],
  ] as const) {
    raiseWorkspace.mockClear()
    expect(await run(command, payload)).toMatchObject({ shown: true })
    expect([command, raiseWorkspace.mock.calls, ...shown()]).toEqual([command, [[workspaceId]], 'canvas', true])
  }
  expect(store().workspaces[0]!.activePaneId).toBe(paneId)
  for (const wanted of [{ paneId }, { workspaceId }]) {
    await expect(run('addToCanvas', wanted)).rejects.toThrow('открыт в отдельном окне')
  }
  await run('focusPane', { paneId: (paneIds as string[])[0] })
  expect(shown()).toEqual(['workspace', true])
})

test.each([
  ['closeWorkspace', 0, false],
  ['archiveWorkspace', 1, true],
])('%s closes the window of its own first, unless the user keeps that', async (command, left, archived) => {
  const answers = [false, true]
  const shownThen: number[] = []
  const dockWorkspace = vi.fn(async () => {
    shownThen.push(store().workspaces.filter((one) => !one.archived).length)
    return answers.shift()!
  })
  fakeBridge({ ...bridge, dockWorkspace, scrollbackDelete: vi.fn() })
  const { workspaceId } = await withShell()
  store().setPoppedOut([workspaceId])
  await expect(run(command, { workspaceId })).rejects.toThrow('несохранённые правки')
  expect(bridge.ptyKill).not.toHaveBeenCalled()
  await run(command, { workspaceId })
  expect([shownThen, store().workspaces.length, store().workspaces.some((one) => one.archived)]).toEqual([
    [1, 1],
    left,
    archived,
  ])
})

test('a pane with a copy of a chat’s session is still found by it when the copy has moved to another account', async () => {
  const { workspaceId } = await withShell()
  const [first, second] = ['a', 'b'].map((end) => `01a2b3b3-52cb-7f31-a306-5a84c06ade0${end}`) as [string, string]
  const paneId = store().openAgentSession(workspaceId, 'codex', 'chat')
  await run('bindCodexSession', { paneId, sessionId: first, copyOf: 'chat' })
  await run('bindCodexSession', { paneId, sessionId: second, goesOn: true })
  expect(store().openAgentSession(workspaceId, 'codex', 'chat')).toBe(paneId)
  expect(store().openAgentSession(workspaceId, 'codex', second)).toBe(paneId)
})
