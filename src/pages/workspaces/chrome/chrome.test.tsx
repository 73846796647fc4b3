// @vitest-environment happy-dom
import { act, type ReactNode } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Yelto } from '#bridge'
import { useStore } from '#pages/model/workspaces'
import type { Pane, Workspace } from '#shared/state'
import { connectFrame, ErrorBoundary, gotoPane, Sidebar, TitleBar } from './index.ts'

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })

const initial = useStore.getState()
const bridge = {
  popoutWorkspace: vi.fn(async () => true as const),
  ptyKill: vi.fn(),
  crashReport: vi.fn(),
  saveState: vi.fn(),
}
let root: Root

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

const draw = (view: ReactNode) => act(async () => root.render(view))
const query = (selector: string) => document.querySelector<HTMLElement>(selector)!
const click = (selector: string, more: MouseEventInit = {}) =>
  act(async () => query(selector).dispatchEvent(new MouseEvent('click', { bubbles: true, ...more })))

beforeEach(() => {
  localStorage.clear()
  document.body.innerHTML = '<div id="root"></div>'
  root = createRoot(query('#root'))
  globalThis.yelto = bridge as unknown as Yelto
  const workspaces = [workspace('a'), workspace('b'), workspace('c', { archived: true })]
  useStore.setState({ ...initial, loaded: true, workspaces, activeWorkspaceId: 'a', screen: 'workspace' }, true)
})

afterEach(async () => {
  await act(async () => root.unmount())
  vi.clearAllMocks()
})

test('only what the page has is in the sidebar', async () => {
  await draw(<Sidebar />)
  expect(query('.sidebar-nav').textContent).toBe('')
  expect(document.querySelector('.sidebar-search')).toBeNull()
  await act(async () => root.unmount())
  connectFrame({ has: (view) => view === 'canvas' || view === 'palette' })
  root = createRoot(query('#root'))
  await draw(<Sidebar />)
  expect(query('.sidebar-nav').textContent).toBe('Главный холст')
  expect(query('.sidebar-search').textContent).toContain('Найти или запустить')
})

test('a row shows its workspace, its toggle only the panes', async () => {
  await draw(<Sidebar />)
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

test('the keyboard stays in the list when the row under it goes', async () => {
  await draw(<Sidebar />)
  query('.ws-actions [aria-label^="В архив"]').focus()
  await click('.ws-actions [aria-label^="В архив"]')
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Проект b')
})

test('a double click archives one workspace, not its neighbour too', async () => {
  await draw(<Sidebar />)
  const archived = () => useStore.getState().workspaces.flatMap((one) => (one.archived ? one.id : []))
  await click('.ws-actions [aria-label^="В архив"]', { detail: 1 })
  await click('.ws-actions [aria-label^="В архив"]', { detail: 2 })
  expect(archived()).toEqual(['a', 'c'])
  await click('.ws-actions [aria-label^="В архив"]', { detail: 1 })
  expect(archived()).toEqual(['a', 'b', 'c'])
})

test('a workspace is deleted only after the question', async () => {
  await draw(<Sidebar />)
  const names = () => useStore.getState().workspaces.map(({ id }) => id)
  await click('.ws-delete')
  expect(query('.ui-question').textContent).toContain('Удалить воркспейс «Проект a»?')
  await click('.ui-question button')
  expect(names()).toEqual(['a', 'b', 'c'])
  await click('.ws-delete')
  await click('.ui-question .ui-danger')
  expect(names()).toEqual(['b', 'c'])
})

test('going to a pane raises the window that has it, or takes its workspace out of the archive', () => {
  useStore.setState({ poppedOut: ['b'] })
  gotoPane('b', 'b1')
  expect(bridge.popoutWorkspace).toHaveBeenCalledWith('b')
  expect(useStore.getState().activeWorkspaceId).toBe('a')
  gotoPane('c', 'c1')
  const { activeWorkspaceId, workspaces } = useStore.getState()
  expect([activeWorkspaceId, workspaces[2]?.archived ?? false, workspaces[2]?.activePaneId]).toEqual(['c', false, 'c1'])
})

test('the title bar names the place, and nothing for an archived workspace', async () => {
  await draw(<TitleBar />)
  expect(query('.title-place').textContent).toBe('Проект a')
  await act(async () => useStore.setState({ activeWorkspaceId: 'c' }))
  expect(document.querySelector('.title-place')).toBeNull()
  expect(document.querySelector('.title-actions')).toBeNull()
  await draw(<TitleBar popout={null} />)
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
  await draw(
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
  await click('.region-failure .ui-primary')
  expect(query('i').textContent).toBe('готово')
  expect(onClose).not.toHaveBeenCalled()
})
