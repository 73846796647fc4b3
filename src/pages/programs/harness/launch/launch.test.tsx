// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { useChatMetas } from '#pages/model/chats'
import { withParts } from '#pages/model/parts/testing'
import { useEnginesStore } from '#pages/model/programs'
import { useSettingsStore } from '#pages/model/settings'
import { useStore, useWorkspace } from '#pages/model/workspaces'
import type { ChatMeta } from '#shared/programs/chats'
import type { DetectedEngine } from '#shared/programs/engines'
import type { Delivered } from '#shared/programs/terminals'
import { uid, type Workspace } from '#shared/window/state'
import { harnessPart } from '../part.ts'
import { shareFirstTasks } from './first-task.ts'
import { LaunchGrid } from './launch-grid.tsx'
import { prepareProjectRoot, projectLibraryRoot } from './project-folder.ts'
import { recentRoots } from './workspace-folder.tsx'

// A counted action is saved a moment later, which must not fall into the end of the run.
vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })

const initial = useStore.getState()
const folders = new Set<string>()
const engine = (id: string, found: boolean, command?: string) => ({ id, found, install: { command } }) as DetectedEngine
const bridge = {
  enginesDetect: vi.fn(async () => [
    engine('gemini', true),
    engine('amp', false, 'npm i -g amp'),
    engine('codex', false, 'npm i -g codex'),
  ]),
  pathResolve: vi.fn(async (text: string) => {
    const path = text.replace(/^"|"$/g, '').replace(/^~/, '/home/ann')
    return { exists: folders.has(path), isDir: folders.has(path), path }
  }),
  fsMkdir: vi.fn(async (path: string) => void folders.add(path)),
  fsRemoveEmpty: vi.fn(async (path: string) => void folders.delete(path)),
  paneSubmit: vi.fn(async () => ({ ok: true as const })),
  clipboardWrite: vi.fn(async () => {}),
}

const workspace = (more: Partial<Workspace> = {}): Workspace => ({
  id: 'w',
  name: 'Проект',
  root: '/work/shop',
  panes: [],
  layout: null,
  createdAt: 1,
  updatedAt: 1,
  ...more,
})

function Screen() {
  const shown = useWorkspace('w')
  return shown && shown.panes.length === 0 && <LaunchGrid workspace={shown} />
}

async function draw(more: Partial<Workspace> = {}) {
  act(() => useStore.setState({ ...initial, workspaces: [workspace(more)], activeWorkspaceId: 'w' }, true))
  await renderPage(withParts(<Screen />, harnessPart))
}
const text = (selector: string) => document.querySelector(selector)?.textContent
const button = (name: string) =>
  [...document.querySelectorAll('button')].find(
    (each) =>
      each.getAttribute('aria-label') === name ||
      [each, each.lastElementChild].some((part) => part?.textContent === name),
  )!
const click = (name: string) => act(async () => button(name).click())
const panes = () => useStore.getState().workspaces[0]?.panes
const field = () => document.querySelector('textarea')!
const type = (value: string) =>
  act(async () => {
    Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set?.call(field(), value)
    field().dispatchEvent(new Event('input', { bubbles: true }))
  })
const press = (key: string, at: Element = field()) =>
  act(async () => {
    at.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  })

beforeEach(() => {
  folders.clear()
  folders.add('/home/ann')
  fakeBridge(bridge)
  useEnginesStore.setState({ checkedAt: 0 })
  useSettingsStore.setState(({ settings }) => ({ settings: { ...settings, yeltWorkspacesRoot: '' } }))
})

afterEach(() => {
  vi.clearAllMocks()
})

test('a missing program shows how to install it, the others start', async () => {
  await draw()
  expect(text('h1')).toBe('Начать йелт-кодинг в shop')
  await click('Amp')
  expect(text('.launch-install')).toContain('Amp не установленnpm i -g amp')
  await click('Скопировать: npm i -g amp')
  expect(bridge.clipboardWrite).toHaveBeenCalledWith('npm i -g amp')
  expect(button('Amp: запустить с запросом')).toBeUndefined()
  await click('Gemini CLI')
  expect(panes()).toMatchObject([{ agent: 'custom', customCommand: 'gemini', engineId: 'gemini', title: 'Gemini CLI' }])
})

test('a first task survives its box until it is sent', async () => {
  await draw()
  await click('Gemini CLI: запустить с запросом')
  await type('Собери отчёт')
  await press('Escape')
  expect(document.querySelector('textarea')).toBeNull()
  await click('Gemini CLI: запустить с запросом')
  await press('Escape', button('Свернуть'))
  expect(document.querySelector('textarea')).toBeNull()
  await click('Gemini CLI: запустить с запросом')
  expect(field().value).toBe('Собери отчёт')
  await press('Enter')
  expect(bridge.paneSubmit).toHaveBeenCalledWith(panes()?.[0]?.id, 'Собери отчёт', true)
  await draw()
  await click('Gemini CLI: запустить с запросом')
  expect(field().value).toBe('')
})

/** The page ends while its first task is still to be taken. Answers what the profile keeps for the next page. */
async function leaveFirstTask(answers: Partial<typeof yelto> = {}) {
  const profile = new Map<string, string | null>()
  fakeBridge({
    ...bridge,
    ...answers,
    commonRead: async () => [...profile.values()].filter((value) => value !== null),
    commonKeep: async (_: string, key: string, value: string | null) => void profile.set(key, value),
  })
  const end = shareFirstTasks()
  await draw({ name: 'Новый воркспейс' })
  bridge.paneSubmit.mockReturnValueOnce(new Promise(() => {}))
  await click('Gemini CLI: запустить с запросом')
  await type('Собери отчёт')
  const longAgo = vi.spyOn(Date, 'now').mockReturnValue(1)
  await press('Enter')
  longAgo.mockRestore()
  // Killed a second later, without last words.
  await act(() => vi.advanceTimersByTimeAsync(1000))
  const kept = [...profile]
  end()
  sessionStorage.clear()
  expect(kept).toHaveLength(1)
  return profile
}

test('a first task that nobody has seen taken comes back at the next start', async () => {
  const profile = await leaveFirstTask()
  onTestFinished(shareFirstTasks())
  await act(async () => {})
  expect([text('[role=dialog] h2'), field().value]).toEqual(['Дошла ли задача?', 'Собери отчёт'])
  // Its workspace was named after it.
  expect(text('[role=dialog]')).toContain('в воркспейсе «Собери отчёт»')
  await click('Закрыть')
  expect(document.querySelector('[role=dialog]')).toBeNull()
  await act(() => vi.advanceTimersByTimeAsync(1000))
  expect([...profile.values()]).toEqual([null])
})

test.each<[string, Delivered, string | undefined]>([
  ['is no longer asked about when it is taken', { ok: true }, undefined],
  ['comes back when it is refused', { ok: false, reason: 'терминал уже закрыт' }, 'Задача не отправлена'],
])('a first task that still waits when its page is loaded anew %s', async (_, answer, title) => {
  let settle = (_answer: Delivered) => {}
  const paneSubmitted = vi.fn(() => new Promise<Delivered>((resolve) => (settle = resolve)))
  const profile = await leaveFirstTask({ paneSubmitted })
  onTestFinished(shareFirstTasks())
  await act(async () => {})
  expect(paneSubmitted).toHaveBeenCalledWith(panes()?.[0]?.id, 'Собери отчёт')
  expect(document.querySelector('[role=dialog]')).toBeNull()
  await act(async () => settle(answer))
  expect(text('[role=dialog] h2')).toBe(title)
  if (title) await click('Закрыть')
  await act(() => vi.advanceTimersByTimeAsync(1000))
  expect([...profile.values()]).toEqual([null])
})

test('a new workspace gets a folder of its own and may still choose another', async () => {
  await draw({ name: 'Новый воркспейс', root: '', folderSetupPending: true })
  const own = '/home/ann/YeltoCode/project-w'
  expect(useStore.getState().workspaces[0]).toMatchObject({ root: own, folderSetupPending: true })
  expect(text('h1')).toBe('С чего начнём?')
  expect(text('.project-folder-current span')).toBe(own)
})

test('a chosen folder leaves the keyboard on the screen, and the rest of its double click starts nothing', async () => {
  folders.add('/work/blog')
  await draw({ folderSetupPending: true })
  await act(async () =>
    useStore.setState(({ workspaces }) => ({
      workspaces: [...workspaces, workspace({ id: 'b', root: '/work/blog' })],
    })),
  )
  button('blog').focus()
  await click('blog')
  expect(text('h1')).toBe('Начать йелт-кодинг в blog')
  // What was prepared is no longer needed.
  expect(bridge.fsRemoveEmpty.mock.calls).toEqual([['/work/shop']])
  expect(document.activeElement?.className).toBe('launch')
  await act(async () => button('Claude Code').dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 2 })))
  expect(panes()).toEqual([])
})

test('a prepared folder stays while a chat works in it', async () => {
  folders.add('/work/blog')
  useChatMetas.setState({ metas: [{ id: 'c', cwd: '/work/shop' } as ChatMeta] })
  onTestFinished(() => useChatMetas.setState(useChatMetas.getInitialState()))
  bridge.fsRemoveEmpty.mockClear()
  await draw({ folderSetupPending: true })
  await act(async () =>
    useStore.setState(({ workspaces }) => ({
      workspaces: [...workspaces, workspace({ id: 'b', root: '/work/blog' })],
    })),
  )
  await click('blog')
  expect([useStore.getState().workspaces[0]?.root, bridge.fsRemoveEmpty.mock.calls]).toEqual(['/work/blog', []])
})

test('a folder that is ready after the user has chosen another goes again', async () => {
  let ready = () => {}
  bridge.fsMkdir.mockImplementation(async (path) => {
    if (path.includes('project-')) await new Promise<void>((resolve) => (ready = resolve))
    folders.add(path)
  })
  onTestFinished(() => void bridge.fsMkdir.mockImplementation(async (path) => void folders.add(path)))
  bridge.fsRemoveEmpty.mockClear()
  await draw({ root: '', folderSetupPending: true })
  act(() => useStore.getState().setWorkspaceRoot('w', '/work/blog'))
  await act(async () => ready())
  await vi.waitFor(() => expect(bridge.fsRemoveEmpty).toHaveBeenCalledOnce())
  expect(useStore.getState().workspaces[0]?.root).toBe('/work/blog')
})

test('without a folder nothing starts, and the reason offers another try', async () => {
  folders.clear()
  await draw({ root: '', folderSetupPending: true })
  expect(document.querySelector('fieldset')?.disabled).toBe(true)
  expect(text('[role="alert"]')).toContain('Не удалось найти домашнюю папку')
  folders.add('/home/ann')
  await click('Повторить создание папки')
  expect(document.querySelector('fieldset')?.disabled).toBe(false)
})

test.each([
  ['~/Projects', '/home/ann/Projects'],
  [' /srv/code ', '/srv/code'],
  ['~Projects', 'Укажите полный путь к библиотеке в настройках'],
])('the library setting %s leads to %s', async (yeltWorkspacesRoot, expected) => {
  useSettingsStore.setState(({ settings }) => ({ settings: { ...settings, yeltWorkspacesRoot } }))
  expect(await projectLibraryRoot().catch((error: Error) => error.message)).toBe(expected)
})

test('two preparations of one workspace make one folder', async () => {
  const [first, second] = await Promise.all([prepareProjectRoot('x'), prepareProjectRoot('x')])
  expect(first).toBe(second)
  expect(bridge.fsMkdir.mock.calls.filter(([path]) => path === first)).toHaveLength(1)
})

test('a project never gets the path of an earlier one, also when that was moved away', async () => {
  const first = await prepareProjectRoot(uid())
  folders.delete(first)
  expect(await prepareProjectRoot(uid())).not.toBe(first)
})

test.each([
  ['by another window at the same moment', true, '/home/ann/YeltoCode/project-y'],
  ['by nobody', false, 'нет прав'],
])('a folder that was made %s', async (_, isThere, expected) => {
  bridge.fsMkdir.mockImplementation(async (path) => {
    if (isThere || !path.includes('project-')) folders.add(path)
    if (path.includes('project-')) throw new Error('нет прав')
  })
  onTestFinished(() => void bridge.fsMkdir.mockImplementation(async (path) => void folders.add(path)))
  expect(await prepareProjectRoot('y').catch((error: Error) => error.message)).toBe(expected)
})

test('recent folders: the last five others, the newest first, each once', () => {
  const all = ['1', '2', '3', '', '2', '4', '5', '6', 'own'].map((path) => workspace({ root: path }))
  expect(recentRoots(all, 'own')).toEqual(['6', '5', '4', '3', '2'])
})
