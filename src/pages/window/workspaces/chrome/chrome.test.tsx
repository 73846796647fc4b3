// @vitest-environment happy-dom

import { fireEvent, screen } from '@testing-library/react'
import { act } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { ErrorBoundary } from '#pages/kit/ui'
import { clickNewcomer, isDisabled, renderPage } from '#pages/kit/ui/testing'
import type { PagePart } from '#pages/model/parts'
import { withParts } from '#pages/model/parts/testing'
import { useSettingsStore } from '#pages/model/settings'
import { useAgentStatusStore } from '#pages/model/statuses'
import { gotoPane, gotoWorkspace, useStore } from '#pages/model/workspaces'
import { startParallelSync } from '#pages/project/git/testing'
import type { UnreleasedWork } from '#shared/project/git'
import type { Pane, Workspace } from '#shared/window/state'
import { workspacesPart } from '../part.ts'
import { Sidebar } from './sidebar/sidebar.tsx'
import { TitleBar } from './title-bar/title-bar.tsx'

const initial = useStore.getState()
const bridge = {
  raiseWorkspace: vi.fn(),
  notifyActivate: vi.fn(),
  ptyKill: vi.fn(),
  crashReport: vi.fn(),
  saveState: async () => undefined,
}

const workspace = (id: string, more: Partial<Workspace> = {}): Workspace => ({
  id,
  name: `Проект ${id}`,
  root: `/work/${id}`,
  panes: [{ id: `${id}1`, title: `Панель ${id}`, agent: 'shell' } as Pane],
  layout: { type: 'pane', paneId: `${id}1` },
  createdAt: 1,
  updatedAt: 1,
  ...more,
})

const query = (selector: string) => document.querySelector<HTMLElement>(selector)!
const click = (selector: string, more: MouseEventInit = {}) =>
  act(async () => query(selector).dispatchEvent(new MouseEvent('click', { bubbles: true, ...more })))

beforeEach(() => {
  localStorage.clear()
  fakeBridge(bridge)
  const workspaces = [workspace('a'), workspace('b'), workspace('c', { archived: true })]
  useStore.setState({ ...initial, loaded: true, workspaces, activeWorkspaceId: 'a', screen: 'workspace' }, true)
})

afterEach(() => {
  vi.clearAllMocks()
})

test('the sidebar has the sections of its mode, in the order that the parts ask for', async () => {
  const more: PagePart = {
    sidebarSections: {
      first: { order: 0, shownIn: ['code'], View: () => 'сверху' },
      threads: { order: 1, shownIn: ['chat'], View: () => 'треды' },
    },
  }
  await renderPage(withParts(<Sidebar />, workspacesPart, more))
  expect(query('.sidebar').textContent).toMatch(/^сверхуДашборд/)
})

test('a workspace whose agent works goes to the archive only after the question', async () => {
  useAgentStatusStore.getState().apply({ paneId: 'a1', status: 'working', event: 'UserPromptSubmit', ts: 1 })
  onTestFinished(() => useAgentStatusStore.getState().clear('a1'))
  const archived = () => useStore.getState().workspaces[0]?.archived ?? false
  await renderPage(withParts(<Sidebar />, workspacesPart))
  await click('.ws-actions [aria-label^="В архив"]')
  expect(archived()).toBe(false)
  await click('.ui-question .ui-danger')
  expect(archived()).toBe(true)
})

test('the open menu of a workspace follows its changes', async () => {
  await renderPage(withParts(<TitleBar />, workspacesPart))
  await click('[aria-label="Действия воркспейса"]')
  const opensFolder = () => screen.getByRole<HTMLButtonElement>('menuitem', { name: 'Открыть папку проекта' })
  expect(isDisabled(opensFolder())).toBe(false)
  await act(async () => useStore.setState({ workspaces: [workspace('a', { root: '' })] }))
  expect(isDisabled(opensFolder())).toBe(true)
})

test('a click under the bell opens no agent that has just come under the pointer', async () => {
  useAgentStatusStore.getState().apply({ paneId: 'b1', status: 'waiting', event: '', ts: 1 })
  onTestFinished(() => useAgentStatusStore.getState().clear('b1'))
  await renderPage(withParts(<TitleBar />, workspacesPart))
  await click('[aria-label="Уведомления"]')
  await clickNewcomer(query('.bell-wait'))
  expect(useStore.getState().activeWorkspaceId).toBe('a')
  await click('.bell-wait')
  expect(useStore.getState().activeWorkspaceId).toBe('b')
})

test('a row shows its workspace, its toggle only the panes', async () => {
  await renderPage(withParts(<Sidebar />, workspacesPart))
  await click('.ws-group:nth-of-type(2) .ws-toggle')
  expect(useStore.getState().activeWorkspaceId).toBe('a')
  expect(localStorage.getItem('yelto.wsExpanded')).toBe('["b"]')
  await click('.pane-row-open', { ctrlKey: true })
  expect(useStore.getState().activeWorkspaceId).toBe('a')
  expect(query('.pane-row-open').getAttribute('aria-pressed')).toBe('true')
  await click('.pane-row-open')
  expect(useStore.getState()).toMatchObject({ activeWorkspaceId: 'b' })
  await click('.pane-row-close')
  expect(bridge.ptyKill).toHaveBeenCalledWith('b1')
  expect(useStore.getState().workspaces[1]?.panes).toEqual([])
})

test('a row that the keys move keeps the keyboard, and does not take it back from where the user went next', async () => {
  await renderPage(withParts(<Sidebar />, workspacesPart))
  const opener = query('[data-ws-id="a"] .ws-open')
  opener.focus()
  await act(async () => {
    opener.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', altKey: true, bubbles: true }))
    expect(document.activeElement).toBe(opener)
    query('[data-ws-id="b"] .ws-open').focus()
    await new Promise(requestAnimationFrame)
  })
  expect(useStore.getState().workspaces.map(({ id }) => id)).toEqual(['b', 'a', 'c'])
  expect(document.activeElement).toBe(query('[data-ws-id="b"] .ws-open'))
})

test('the keyboard stays in the list when the row under it goes', async () => {
  await renderPage(withParts(<Sidebar />, workspacesPart))
  query('.ws-actions [aria-label^="В архив"]').focus()
  await click('.ws-actions [aria-label^="В архив"]')
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Проект b')
})

test('a double click archives one workspace, not its neighbour too', async () => {
  await renderPage(withParts(<Sidebar />, workspacesPart))
  const archived = () => useStore.getState().workspaces.flatMap((one) => (one.archived ? one.id : []))
  await click('.ws-actions [aria-label^="В архив"]', { detail: 1 })
  await click('.ws-actions [aria-label^="В архив"]', { detail: 2 })
  expect(archived()).toEqual(['a', 'c'])
  await click('.ws-actions [aria-label^="В архив"]', { detail: 1 })
  expect(archived()).toEqual(['a', 'b', 'c'])
})

test('Tab stops at one row of the list, and the arrow keys lead to the others', async () => {
  await renderPage(withParts(<Sidebar />, workspacesPart))
  await click('.ws-group:nth-of-type(2) .ws-toggle')
  const stops = () =>
    [...document.querySelectorAll<HTMLElement>('.ws-list button')].flatMap((each) =>
      each.tabIndex === 0 ? (each.getAttribute('aria-label') ?? each.textContent) : [],
    )
  expect(stops().slice(0, 2)).toEqual(['Проект a', 'Открыть в отдельном окне'])
  query('[data-ws-id="a"] .ws-open').focus()
  const down = () =>
    act(async () => {
      document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true }))
    })
  await down()
  await down()
  expect(document.activeElement).toBe(query('[data-row-of="b1"] .pane-row-open'))
  expect(stops()).toEqual(['Панель b', 'Закрыть «Панель b»', 'Архив1'])
})

test('a right click leads to a new name, too', async () => {
  await renderPage(withParts(<Sidebar />, workspacesPart))
  await act(async () => {
    query('[data-ws-id="b"]').dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
  })
  await act(async () => screen.getByRole('button', { name: 'Переименовать' }).click())
  expect([document.activeElement?.className, screen.queryByRole('dialog')]).toEqual([
    expect.stringContaining('ui-label-editor'),
    null,
  ])
})

test('a workspace is deleted only after the question', async () => {
  fakeBridge({
    ...bridge,
    paneDraft: async () => ({ text: 'почини вход', shown: '', queued: [] }),
    ptyJob: async () => 'python3',
  })
  await renderPage(withParts(<Sidebar />, workspacesPart))
  const names = () => useStore.getState().workspaces.map(({ id }) => id)
  await click('.ws-delete')
  expect(query('.ui-question').textContent).toMatch(
    /^Удалить воркспейс «Проект a»\?.* Папка проекта останется на диске\./,
  )
  expect(query('.ui-question').textContent).toContain('В панели «Панель a» ещё выполняется python3.')
  expect(query('.ui-question').textContent).toContain('«Панель a» остался неотправленный текст: «почини вход».')
  await click('.ui-question button')
  expect(names()).toEqual(['a', 'b', 'c'])
  await click('.ws-delete')
  await click('.ui-question .ui-danger')
  expect(names()).toEqual(['b', 'c'])
})

test.each([
  ['Git has told what is only in the copies', async (answer: () => void) => answer()],
  ['some seconds are over', async () => void vi.advanceTimersByTime(5000)],
])('a workspace can be deleted only once %s', async (_, pass) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  let answer = (_: UnreleasedWork[]) => {}
  const parallelUnreleased = () => new Promise<UnreleasedWork[]>((resolve) => (answer = resolve))
  const { emit } = fakeBridge({ ...bridge, parallelUnreleased })
  onTestFinished(startParallelSync())
  emit('onParallelState', [{ paneId: 'a1', inCopy: true }])
  await renderPage(withParts(<Sidebar />, workspacesPart))
  await click('.ws-delete')
  const confirm = query('.ui-question .ui-danger')
  expect([isDisabled(confirm), document.activeElement?.textContent]).toEqual([true, 'Отмена'])
  await click('.ui-question .ui-danger')
  expect(useStore.getState().workspaces).toHaveLength(3)
  expect(query('.ui-tip').textContent).toContain('Проверяем')
  await act(() => pass(() => answer([{ paneId: 'a1', amount: { files: 2, commits: 0 } }])))
  expect(isDisabled(confirm)).toBe(false)
  await click('.ui-question .ui-danger')
  dispatchEvent(new Event('pointermove'))
  expect(useStore.getState().workspaces).toHaveLength(2)
})

test('going to a pane raises the window that has it, or takes its workspace out of the archive', () => {
  useStore.setState({ poppedOut: ['b'] })
  gotoPane('b', 'b1')
  expect(bridge.raiseWorkspace).toHaveBeenCalledWith('b')
  expect(useStore.getState().activeWorkspaceId).toBe('a')
  gotoPane('c', 'c1')
  const { activeWorkspaceId, workspaces } = useStore.getState()
  expect([activeWorkspaceId, workspaces[2]?.archived ?? false, workspaces[2]?.activePaneId]).toEqual(['c', false, 'c1'])
})

test('the window of one workspace leaves the others to the windows that show them', () => {
  location.hash = 'popout=a'
  onTestFinished(() => {
    location.hash = ''
  })
  useStore.setState({ poppedOut: ['a', 'b'] })
  gotoPane('a', 'a1')
  gotoPane('b', 'b1')
  gotoPane('c', 'c1')
  gotoWorkspace('c')
  expect(bridge.raiseWorkspace.mock.calls).toEqual([['b']])
  expect(bridge.notifyActivate.mock.calls).toEqual([['c1'], ['c']])
  const { activeWorkspaceId, workspaces } = useStore.getState()
  expect([activeWorkspaceId, workspaces[2]?.archived]).toEqual(['a', true])
})

test('the most used actions change their places only when the pointer has left them', async () => {
  const { settings } = useSettingsStore.getState()
  onTestFinished(() => useSettingsStore.setState({ settings }))
  const count = (quickBarCounts: Record<string, number>) =>
    act(async () =>
      useSettingsStore.setState({
        settings: { ...settings, quickBarMode: 'auto', quickBarAutoCount: 2, quickBarCounts },
      }),
    )
  const first = () => query('.title-quick').textContent
  await count({ memory: 2, usage: 1 })
  await renderPage(withParts(<TitleBar />, workspacesPart))
  fireEvent.pointerEnter(query('.title-actions'))
  await count({ memory: 2, usage: 3 })
  expect(first()).toBe('Память')
  fireEvent.pointerLeave(query('.title-actions'))
  expect(first()).toBe('Расход')
})

test('the title bar names the place, and nothing for an archived workspace', async () => {
  await renderPage(withParts(<TitleBar />, workspacesPart))
  expect(query('.title-place').textContent).toBe('Проект a')
  await act(async () => useStore.setState({ activeWorkspaceId: 'c' }))
  expect(document.querySelector('.title-place')).toBeNull()
  expect(document.querySelector('.title-actions')).toBeNull()
  await renderPage(withParts(<TitleBar popout={null} />, workspacesPart))
  expect(query('.title-center').textContent).toBe('YeltoCode')
  expect(document.querySelector('.title-sidebar')).toBeNull()
})

let broken: boolean
const Region = () => {
  if (broken) throw 'нет данных'
  return <i>готово</i>
}

test('a region that fails leaves the others alone and can be drawn again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const onClose = vi.fn()
  broken = true
  await renderPage(
    <>
      <b>рядом</b>
      <ErrorBoundary label="Окно дало сбой" onClose={onClose}>
        <Region />
      </ErrorBoundary>
      <ErrorBoundary silent>
        <Region />
      </ErrorBoundary>
    </>,
  )
  expect(document.body.textContent).toBe('рядомОкно дало сбойнет данных↻ ПовторитьЗакрыть')
  expect(bridge.crashReport).toHaveBeenCalledTimes(2)
  broken = false
  await click('[role=alert] .ui-primary')
  expect(query('i').textContent).toBe('готово')
  expect(onClose).not.toHaveBeenCalled()
})

test('Ctrl+F6 leads from any border between panes to the next part of the window', async () => {
  // Nothing has a place here.
  Element.prototype.checkVisibility = () => true
  onTestFinished(() => void Reflect.deleteProperty(Element.prototype, 'checkVisibility'))
  const border = (name: string) => <button type="button" className="split-bar" aria-label={name} />
  await renderPage(
    withParts(
      <>
        <div className="pane-frame active">
          <div className="pane-body">
            <button type="button">Терминал</button>
          </div>
        </div>
        {border('1')}
        {border('2')}
        <TitleBar />
      </>,
      workspacesPart,
    ),
  )
  for (const name of ['1', '2']) {
    screen.getByRole('button', { name }).focus()
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'F6', ctrlKey: true }))
    expect(document.activeElement?.closest('.title-bar')).not.toBeNull()
  }
})
