import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { MemoryWindow } from '#desktop'
import { createSettingsInForce } from '#main/base/platform'
import type { ControlInvoke } from '#shared/window/shell'
import { windowRequests } from './requests/windows.ts'
import { createTestShell } from './testing.ts'

/** An application with a pop-out of a workspace that was made after the start. */
async function withPopout() {
  const quit = vi.fn()
  const opened = await createTestShell(createSettingsInForce(), quit, new Set(['old']))
  const { windows, places } = opened.shell.ui()
  windows.openPopout('new')
  const popout = opened.desktop.windows.list().at(-1) as MemoryWindow
  return { ...opened, windows, quit, popout, kept: () => places.loadPopouts().map(({ workspaceId }) => workspaceId) }
}

test('a pop-out keeps its place when another main window opens beside it', async () => {
  const { main, windows, quit, popout, kept } = await withPopout()
  popout.page.unsaved = ['/project/notes.md']
  main.close()
  await vi.waitFor(() => expect(windows.main()).toBeDefined())
  expect(quit).not.toHaveBeenCalled()
  expect(kept()).toEqual(['new'])
})

test('pop-outs come back when the whole desktop went away, and not when the user closed them', async () => {
  const { desktop, windows, kept } = await withPopout()
  await desktop.close()
  expect(kept()).toEqual(['new'])

  windows.openMain()
  windows.openPopout('new')
  // It may still be asking whether the other windows may close.
  await vi.waitFor(async () => expect(await windows.closePopout('new')).toBe(true))
  expect(kept()).toEqual([])
})

test('what an agent shows comes before our other windows, but not before other programs, nor before a card or screenshot', async () => {
  const { shell, desktop, main, popout } = await withPopout()
  const { 'window:raise': show, 'window:comeForward': comeForward } = windowRequests(shell)
  const raised = (window: MemoryWindow, ask: () => void) => {
    window.blur()
    ask()
    return window.isFocused()
  }
  main.focus()
  expect(raised(popout, () => show('new'))).toBe(true)
  expect(raised(main, () => comeForward(main.page))).toBe(true)
  popout.blur()
  main.blur()
  const bothRaised = () => [raised(popout, () => show('new')), raised(main, () => comeForward(main.page))]
  expect(bothRaised()).toEqual([false, false])
  // The user writes a reply or a note there.
  desktop.windows.create({ title: '', width: 9, height: 9, backgroundColor: '', floating: true }).focus()
  expect(bothRaised()).toEqual([false, false])
})

test('whoever brings a workspace back from its own window goes on with it in the main one', async () => {
  const { shell, desktop, main, popout, windows } = await withPopout()
  const dock = windowRequests(shell)['window:dock']
  popout.page.unsaved = ['/project/notes.md']
  desktop.dialogs.answer.button = () => 1
  expect([await dock('new', popout.page), popout.isDestroyed()]).toEqual([false, false])

  popout.page.unsaved = []
  main.blur()
  const asked = () => main.page.sent.filter(([channel]) => channel === 'control:invoke')
  expect(asked()).toEqual([])
  const docked = dock('new', popout.page)
  await vi.waitFor(() => expect(asked()).toHaveLength(1))
  // He may be typing on, which is for no pane that the main window shows now.
  const [[, room]] = asked() as [[string, ControlInvoke]]
  expect([room, popout.isDestroyed()]).toEqual([
    expect.objectContaining({ cmd: 'awaitWorkspace', payload: { workspaceId: 'new' } }),
    false,
  ])
  const end = popout.close
  popout.close = () => {
    // By itself the desktop could lead him to the window of another workspace.
    expect(main.isFocused()).toBe(true)
    end.call(popout)
  }
  shell.requests['control:response']({ id: room.id, result: { ok: true }, error: undefined })
  expect([await docked, main.isFocused()]).toEqual([true, true])
  // The page that draws the workspace from now on has heard that before.
  expect(main.page.sent.slice(-2)).toEqual([
    ['popouts:changed', []],
    ['notify:goto', 'new'],
  ])
  // Called back from the main window, it changes nothing there.
  windows.openPopout('new')
  await dock('new', main.page)
  expect([main.page.sent.at(-1), asked().length]).toEqual([['popouts:changed', []], 1])
})

test('whoever goes to a workspace whose own window is closing, or has just closed, finds it in the main one', async () => {
  const { shell, desktop, main, popout, windows } = await withPopout()
  const { 'window:raise': show } = windowRequests(shell)
  const there = () => [main.isFocused(), main.page.sent.at(-1), desktop.windows.list().length]
  const end = popout.close
  popout.close = vi.fn()
  const closed = windows.closePopout('new')
  await vi.waitFor(() => expect(popout.close).toHaveBeenCalled())
  show('new')
  end()
  await closed
  expect(there()).toEqual([true, ['notify:goto', 'new'], 1])

  main.blur()
  main.page.sent.length = 0
  show('new')
  expect(there()).toEqual([true, ['notify:goto', 'new'], 1])
})

test.each([
  [false, 0.5],
  [true, 1],
])('half the size shows the page reduced, unless the desktop lays the windows out (%s)', async (tiling, zoom) => {
  const { desktop, main } = await createTestShell(createSettingsInForce())
  vi.spyOn(desktop.windows, 'isTiling').mockReturnValue(tiling)
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  for (const part of [1, 0.5]) {
    main.setBounds({ x: 0, y: 0, width: 1900 * part, height: 1000 * part })
    vi.advanceTimersByTime(50)
  }
  expect(main.page.zoom()).toBe(zoom)
})

test('the whole home folder, or that of downloads, is taken only by who says so', async () => {
  const { shell, desktop, main } = await createTestShell(createSettingsInForce())
  const project = join(homedir(), 'no-such-project')
  const chosen = [homedir(), join(homedir(), 'Downloads'), project]
  desktop.dialogs.answer.path = () => chosen.shift()
  const { 'dialog:pickFolder': pick } = windowRequests(shell)
  expect(await pick(main.page)).toBe(project)
  expect(desktop.dialogs.boxes).toHaveLength(2)
})
