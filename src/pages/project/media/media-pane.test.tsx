// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { watchKeyboard } from '#pages/kit/keyboard'
import { renderPage } from '#pages/kit/ui/testing'
import { WorkspaceVisibility } from '#pages/model/panes'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { MediaPane } from './media-pane.tsx'
import { showMedia } from './show-media.ts'

// Its viewer is the browser's own, which there is none of here.
vi.mock('./pdf-frame.tsx', () => ({ PdfFrame: ({ src }: { src: string }) => <img src={src} alt="" /> }))

const workspace = () => useStore.getState().workspaces[0]!

beforeEach(() => {
  localStorage.clear()
  fakeBridge({ platform: 'linux', pathInfo: async () => ({ exists: true, isDir: false }) })
  const panes = [{ id: 'agent', title: 'Агент', agent: 'claude' }]
  const first = { id: 'w', name: 'w', root: '/w', layout: null, panes, activePaneId: 'agent' }
  useStore.setState({ loaded: true, workspaces: [first as Workspace], activeWorkspaceId: 'w' })
})

const show = (paths: string[], focus = false) =>
  showMedia(
    'w',
    paths.map((path) => ({ path })),
    { focus },
  )

function Shown({ visible = true }) {
  const pane = useStore(({ workspaces }) => workspaces[0]!.panes[1]!)
  return (
    <WorkspaceVisibility value={visible}>
      <MediaPane pane={pane} workspaceId="w" root="/w" active onFocus={() => {}} />
    </WorkspaceVisibility>
  )
}

/** Whether the pane took the key. */
const press = (key: string, more = {}) => !fireEvent.keyDown(screen.getByRole('application'), { key, ...more })

/** The player's element, once it knows that its film lasts 100 seconds. */
function loadFilm(): HTMLVideoElement {
  const video = document.querySelector<HTMLVideoElement>('.media-player > video')!
  Object.defineProperty(video, 'duration', { value: 100 })
  fireEvent.loadedMetadata(video)
  return video
}

test('all files go to one pane, which becomes the active one only when asked', () => {
  expect([show([]), workspace().panes.length]).toEqual([undefined, 1])
  const paneId = show(['/a.png'])
  expect(workspace().activePaneId).toBe('agent')
  expect([show(['/b.png'], true), workspace().activePaneId]).toEqual([paneId, paneId])
  expect(workspace().panes[1]?.media).toEqual({ items: [{ path: '/a.png' }, { path: '/b.png' }], index: 1 })
})

test('the pane takes the keyboard when it comes into view, but from nobody who writes', async () => {
  onTestFinished(watchKeyboard())
  show(['/a.png'])
  const comes = async (leave: (notes: HTMLElement) => void) => {
    const view = (visible: boolean) => renderPage([<textarea key="notes" />, <Shown key="pane" visible={visible} />])
    await view(false)
    const notes = document.querySelector('textarea')!
    notes.focus()
    leave(notes)
    await view(true)
    return document.activeElement
  }
  expect((await comes((notes) => notes.blur()))?.role).toBe('application')
  expect((await comes(() => {}))?.tagName).toBe('TEXTAREA')
  const writes = (notes: HTMLElement) => void (fireEvent.keyDown(notes, { key: 'a' }) && notes.blur())
  expect(await comes(writes)).toBe(document.body)
})

test('a key means what suits the shown file, in both layouts, and else is left to the application', async () => {
  show(['/keys.mp4', '/a.png'])
  await renderPage(<Shown />)
  const video = loadFilm()
  const timeAfter = (key: string, more?: object) => press(key, more) && video.currentTime
  const times = [timeAfter('5'), timeAfter('д'), timeAfter('ArrowLeft', { shiftKey: true }), timeAfter('End')]
  expect([...times, timeAfter('ArrowRight'), timeAfter('l', { ctrlKey: true })]).toEqual([50, 60, 30, 99.9, 100, false])
  for (const key of [...'ъъъъъ', 'ArrowDown']) press(key)
  expect([video.playbackRate, video.volume]).toEqual([3, 0.95])

  press('ArrowRight', { altKey: true })
  expect(['д', '5', 'к', 'Delete'].map((key) => press(key))).toEqual([false, false, true, true])
  expect(workspace().panes[1]?.media).toEqual({ items: [{ path: '/keys.mp4' }], index: 0 })
  expect(loadFilm().playbackRate).toBe(3)
})

test('a film goes on where it was left, unless it was played to its end; out of sight it pauses', async () => {
  show(['/resumed.mp4', '/a.png'])
  await renderPage(<Shown />)
  const comeBack = () => {
    for (const key of ['PageDown', 'PageUp']) press(key)
    return loadFilm()
  }
  fireEvent.timeUpdate(Object.assign(loadFilm(), { currentTime: 42 }))
  const resumed = comeBack()
  expect(resumed.currentTime).toBe(42)
  fireEvent.ended(resumed)
  const again = comeBack()
  expect(again.currentTime).toBe(0)

  const pause = vi.spyOn(again, 'pause')
  await renderPage(<Shown visible={false} />)
  expect(pause).toHaveBeenCalled()
})

test('what an agent names waits in the strip while a film plays or a PDF is read', async () => {
  const later = (ms: number) => vi.spyOn(Date, 'now').mockReturnValue(Date.now() + ms)
  const shown = () => workspace().panes[1]?.media?.index
  show(['/played.mp4'])
  await renderPage(<Shown />)
  const film = loadFilm()
  const paused = vi.spyOn(film, 'paused', 'get').mockReturnValue(false)
  fireEvent.timeUpdate(film)
  act(() => void show(['/a.png']))
  expect([shown(), workspace().panes[1]?.media?.items.length]).toEqual([0, 2])
  paused.mockReturnValue(true)
  later(5000)
  onTestFinished(() => void vi.restoreAllMocks())
  act(() => void show(['/b.png']))
  expect(shown()).toBe(2)

  act(() => void show(['/c.pdf'], true))
  act(() => void show(['/d.png']))
  expect(shown()).toBe(3)
  act(() => void show(['/d.png'], true))
  expect(shown()).toBe(4)

  press('PageUp')
  later(9 * 60_000)
  fireEvent.pointerDown(screen.getByRole('application'))
  later(9 * 60_000)
  act(() => void show(['/e.png']))
  expect(shown()).toBe(3)
  later(9 * 60_000)
  act(() => void show(['/f.png']))
  expect(shown()).toBe(6)
})

test('a failure is forgotten when a new version of the file comes', async () => {
  show(['/a.png'])
  await renderPage(<Shown />)
  await act(async () => fireEvent.error(screen.getByAltText('a.png')))
  expect(screen.getByRole('alert').textContent).toContain('Этот файл здесь не открывается')
  act(() => void showMedia('w', [{ path: '/a.png', mtimeMs: 2 }]))
  expect(screen.getByAltText('a.png').getAttribute('src')).toBe('/.file/a.png?v=2')
})

test.each(['/w-worktrees/1/a.png', '/w/out/a.png', '/w/dist/a.pdf'])(
  '%s, which an agent makes anew, is followed while it is seen, though no watch tells of it',
  async (path) => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    let mtimeMs = 1
    fakeBridge({ platform: 'linux', pathInfo: async () => ({ exists: true, isDir: false, mtimeMs }) })
    show([path])
    const shownAfter = async (mtime: number, visible: boolean) => {
      mtimeMs = mtime
      await renderPage(<Shown visible={visible} />)
      await act(() => vi.advanceTimersByTimeAsync(2500))
      return /v=\d+/.exec(document.querySelector('.media-stage img')?.getAttribute('src') ?? '')?.[0]
    }
    expect([await shownAfter(5, true), await shownAfter(6, false), await shownAfter(7, true)]).toEqual([
      'v=5',
      'v=5',
      'v=7',
    ])
  },
)

test('pictures of an agent whose copy has gone are shown as the project has them', async () => {
  const copy = '/w-worktrees/p-0123456789ab'
  fakeBridge({
    platform: 'linux',
    pathInfo: async () => ({ exists: false, isDir: false }),
    pathResolve: async (path: string) => ({ exists: true, isDir: false, path: path.replace(copy, '/w') }),
  })
  show([`${copy}/a.png`, '/b.png', `${copy}/c.png`, '/w/c.png'])
  await renderPage(<Shown />)
  await act(async () => void fireEvent.error(screen.getByAltText('a.png')))
  expect(workspace().panes[1]?.media).toEqual({
    items: ['/w/a.png', '/b.png', '/w/c.png'].map((path) => ({ path })),
    index: 0,
  })
  await act(async () => void fireEvent.error(screen.getByAltText('a.png')))
  expect(screen.getByText('Файла больше нет на диске')).toBeTruthy()
})
