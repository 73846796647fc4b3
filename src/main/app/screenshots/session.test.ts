import { beforeEach, expect, test, vi } from 'vitest'
import { fakePage, listed } from '#bridge/testing'
import type { MemoryDesktop, MemoryPage, MemoryWindow } from '#desktop'
import { createSettingsInForce } from '#main/base/platform'
import type { Harness } from '#main/programs/harness'
import { createTestShell } from '#main/window/shell/testing'
import type { Delivered } from '#shared/programs/terminals'
import { createScreenshots } from './subsystem.ts'

const DISPLAYS = [0, 1].map((id) => {
  const bounds = { x: id * 40, y: 0, width: 40, height: 30 }
  return { id, bounds, workArea: bounds, scaleFactor: 1, primary: id === 0 }
})
const PANES = [
  { id: 'a1', title: '', agent: 'claude' as const },
  { id: 's1', title: 'Оболочка' },
  { id: 'b1', title: 'Браузер', agent: 'browser' as const },
]

/** The first picture of a busy machine takes seconds. */
const BUSY = { timeout: 30_000 }

let desktop: MemoryDesktop
let shots: ReturnType<typeof createScreenshots>
const showNotice = vi.fn()
const submit = vi.fn(async (): Promise<Delivered> => ({ ok: true }))
const statusOf = vi.fn<Harness['statusOf']>()

beforeEach(async () => {
  vi.clearAllMocks()
  const settings = createSettingsInForce()
  const started = await createTestShell(settings)
  desktop = started.desktop
  desktop.displays.set(DISPLAYS)
  const picture = { width: 40, height: 30, pixels: new Uint8Array(40 * 30 * 3).fill(200) }
  desktop.screen.pictures = DISPLAYS.map(({ id }) => ({ displayId: id, ...picture }))
  desktop.screen.at = { x: 50, y: 5 }
  const shell = {
    ui: started.shell.ui,
    inPage: fakePage({ list: () => listed([{ name: 'api', root: '/a', panes: PANES }], 'w1') }),
  }
  shots = createScreenshots({ settings, shell, harness: { statusOf }, paneHands: { submit }, notices: { showNotice } })
})

const overlays = () => (desktop.windows.list() as MemoryWindow[]).filter(({ options }) => options.floating)
const sentTo = (page: MemoryPage, channel: string) =>
  page.sent.filter(([name]) => name === channel).map(([, payload]) => payload as Record<string, unknown>)

/** Starts a session whose overlays have drawn. */
async function open(): Promise<string> {
  for (const { page } of overlays()) page.sent.length = 0
  const started = shots.requests['shot:start']('region')
  const arms = await vi.waitUntil(() => {
    const each = overlays().map(({ page }) => sentTo(page, 'shot:frame').at(-1))
    return each.length === 2 && each.every(Boolean) && (each as { sessionId: string; displayId: number }[])
  }, BUSY)
  expect(overlays().some((window) => window.isVisible())).toBe(false)
  for (const { sessionId, displayId } of arms) shots.requests['shot:drawn']({ sessionId, displayId })
  expect(await started).toBe(true)
  return arms[0]!.sessionId
}

test('every display shows its frozen picture at once, and the one with the pointer has the keyboard', async () => {
  const sessionId = await open()
  expect(overlays().map((window) => [window.bounds(), window.isVisible(), window.isFocused()])).toEqual([
    [DISPLAYS[0]!.bounds, true, false],
    [DISPLAYS[1]!.bounds, true, true],
  ])
  expect(await shots.requests['shot:start']('region')).toBe(false)
  const [first, second] = overlays().map(({ page }) => page) as [MemoryPage, MemoryPage]
  const selection = { sessionId, sel: { x: 1, y: 2, w: 3, h: 4 }, masks: [] }
  shots.requests['shot:setSel']({ ...selection, sessionId: 'other' }, first)
  shots.requests['shot:setSel'](selection, first)
  await vi.waitFor(() => expect(sentTo(second, 'shot:sel')).toEqual([selection]))
  expect(sentTo(first, 'shot:sel')).toEqual([])
})

test('Escape ends it from another program, and the windows wait unseen for the next one', async () => {
  const sessionId = await open()
  const escapeKey = () => desktop.globalKeys.grabbed.get('Esc')
  await vi.waitUntil(() => !escapeKey(), BUSY)
  overlays()[1]!.blur()
  await vi.waitUntil(escapeKey, BUSY)
  escapeKey()?.()
  const [first] = overlays()
  await vi.waitFor(() => expect(sentTo(first!.page, 'shot:close')).toEqual([{ sessionId, reason: 'cancel' }]))
  expect(first!.isVisible()).toBe(false)
  await vi.waitUntil(() => !escapeKey(), BUSY)
  await open()
  expect(overlays()[0]).toBe(first)
})

test('a region that cannot be stored leaves the overlay with all that was marked there', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const sessionId = await open()
  const order = { sessionId, displayId: 0, sel: { x: 1, y: 2, w: 8, h: 8 }, action: 'clipboard' as const }
  vi.spyOn(desktop.clipboard, 'writeImage').mockRejectedValueOnce(new Error('нет места'))
  await expect(shots.requests['shot:commit'](order)).rejects.toThrow('нет места')
  expect(overlays().every((window) => window.isVisible())).toBe(true)
  expect(await shots.requests['shot:commit'](order)).toMatchObject({ width: 8 })
  expect(overlays().some((window) => window.isVisible())).toBe(false)
})

test.each(['clipboard', 'file'] as const)(
  'what the user has left while it was packed goes nowhere: %s',
  async (action) => {
    const sessionId = await open()
    const order = { sessionId, displayId: 0, sel: { x: 1, y: 2, w: 8, h: 8 }, action }
    const write = vi.spyOn(desktop.clipboard, 'writeImage')
    const committed = shots.requests['shot:commit'](order)
    shots.requests['shot:cancel']()
    expect([await committed, write.mock.calls]).toEqual([null, []])
  },
)

test('a display that comes or goes ends it', async () => {
  await open()
  desktop.displays.set(DISPLAYS.slice(0, 1))
  const { page } = overlays()[0]!
  await vi.waitFor(() => expect(sentTo(page, 'shot:close')).toMatchObject([{ reason: 'displays-changed' }]))
})

test('when the browser that draws the windows dies, nothing is left over the screen', async () => {
  await open()
  desktop.windows.emit('helperGone', { type: 'browser' })
  expect(overlays()).toEqual([])
  expect(await open()).toBeTruthy()
})

test('a screen that cannot be captured is told, and nothing covers it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  desktop.screen.pictures = []
  expect(await shots.requests['shot:start']('region')).toBe(false)
  expect(overlays().some((window) => window.isVisible())).toBe(false)
  expect(showNotice).toHaveBeenCalledWith(expect.objectContaining({ reason: 'error', force: true }))
  vi.spyOn(desktop.screen, 'capture').mockRejectedValueOnce(new Error('the X server is gone'))
  expect(await shots.requests['shot:start']('region')).toBe(false)
  expect(showNotice).toHaveBeenLastCalledWith(expect.objectContaining({ text: 'экран не отдал картинку' }))
})

test('a screenshot is offered to agents only, with those that wait for an answer, and tells why one did not take it', async () => {
  statusOf.mockImplementation((paneId) => (paneId === 'a1' ? 'waiting' : undefined))
  const { panes } = await shots.requests['shot:targets']()
  expect(panes).toEqual([
    { id: 'a1', title: 'claude', agent: 'claude', workspaceId: 'w1', workspaceName: 'api', root: '/a', waits: true },
  ])
  const refusal = { ok: false, reason: 'открыт список' } as const
  submit.mockResolvedValueOnce(refusal)
  expect(await shots.requests['shot:submitToPane']({ paneId: 'a1', text: 'т' })).toEqual(refusal)
  expect((await shots.requests['shot:targets']()).activePaneId).toBe('a1')
  // A shell would run what a screenshot says.
  expect(submit).toHaveBeenCalledWith('a1', 'т', { skipWait: false, forAgent: true })
})
