// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import type { FinishNotice } from '#shared/programs/notices'
import type { Delivered } from '#shared/programs/terminals'
import type { Box, ShotFile, ShotOrder, ShotRegion, ShotTarget, ShotText } from '#shared/screenshots'
import { flattenShot } from '../marks/flatten.ts'
import { doSave } from './actions.ts'
import { ShotOverlay } from './shot-overlay.tsx'
import { getShot } from './store.ts'

vi.mock('../marks/flatten.ts', () => ({ flattenShot: vi.fn(async () => 'data:image/png;base64,marked') }))

const CLEAN: ShotText = { ok: true, width: 100, height: 100, blocks: [{ text: 'Войти', x: 0, y: 0, w: 50, h: 10 }] }
const SECRET: ShotText = { ...CLEAN, blocks: [{ text: 'http://a:b@c.de', x: 0, y: 0, w: 50, h: 10 }] }
const NO_ENGINE: ShotText = { ok: false, blocks: [], width: 0, height: 0, error: 'нет движка OCR' }
const pane = (id: string): ShotTarget => ({
  id,
  title: `Агент ${id}`,
  agent: 'claude',
  waits: false,
  workspaceId: 'w',
  workspaceName: 'api',
  root: '/a',
})

let main: FakeBridge
let session = 0
const shotOcr = vi.fn(async (_: ShotRegion): Promise<ShotText | null> => CLEAN)
const shotCommit = vi.fn(async (_: ShotOrder): Promise<ShotFile | null> => {
  main.emit('onShotClose', { sessionId: sessionId(), reason: 'commit' })
  return { width: 100, height: 100, path: '/tmp/shot.png' }
})
const shotCopyFile = vi.fn(async (_path: string, _text?: string) => true)
const clipboardWrite = vi.fn(async (_: string) => {})
const shotSubmitToPane = vi.fn(async (_: { paneId: string; text: string }): Promise<Delivered> => ({ ok: true }))
const shotTargets = vi.fn(async () => ({ activeWorkspaceId: 'w', activePaneId: null, panes: [pane('a')] }))
const shotCancel = vi.fn(async () => true)
const shotSetSel = vi.fn(async (_: { sessionId: string; sel: Box | null }) => true)
const notifyShow = vi.fn((_: FinishNotice) => {})

const sessionId = () => `s${session}`
const close = () => act(async () => main.emit('onShotClose', { sessionId: sessionId(), reason: 'cancel' }))
const open = () =>
  act(async () => {
    session++
    const bounds = { x: 1000, y: 0, w: 800, h: 600 }
    const ids = { sessionId: sessionId(), displayId: 3 }
    main.emit('onShotArm', { ...ids, bounds, cursorDip: { x: 0, y: 0 }, mode: 'region', scale: { sx: 1, sy: 1 } })
    main.emit('onShotFrame', { ...ids, previewDataUrl: 'data:,', physW: 800, physH: 600, sx: 1, sy: 1 })
  })

const pointer = (type: string, clientX: number, clientY: number, button = 0) =>
  act(async () => {
    const event = new PointerEvent(type, { clientX, clientY, button, bubbles: true, cancelable: true })
    document.querySelector('.shot')!.dispatchEvent(event)
  })
const drag = async (x: number, y: number, toX: number, toY: number, drop = true) => {
  await pointer('pointerdown', x, y)
  await pointer('pointermove', toX, toY)
  if (drop) await pointer('pointerup', toX, toY)
}
const press = (key: string, more: KeyboardEventInit = {}) =>
  act(async () => void dispatchEvent(new KeyboardEvent('keydown', { key, cancelable: true, ...more })))
const click = (name: string) =>
  act(async () => {
    const buttons = [...document.querySelectorAll('button')]
    buttons.find((button) => button.textContent === name || button.title.startsWith(name))!.click()
  })
const status = () => document.querySelector('.shot-toolbar [role=status]')?.textContent
const said = () => notifyShow.mock.calls.map(([{ text }]) => text)

beforeEach(async () => {
  vi.clearAllMocks()
  location.hash = 'shot=3'
  const requests = { shotOcr, shotCommit, shotCopyFile, shotSubmitToPane, shotTargets, shotCancel, shotSetSel }
  main = fakeBridge({
    ...requests,
    notifyShow,
    clipboardWrite,
    shotCrop: async () => ({ dataUrl: 'data:,', width: 100, height: 100 }),
  })
  HTMLElement.prototype.setPointerCapture = () => {}
  document.elementsFromPoint = () => []
  await renderPage(<ShotOverlay />)
  await open()
})

afterEach(async () => {
  // The page remembers for ever that its user knows there is no recogniser.
  shotOcr.mockResolvedValueOnce(CLEAN)
  await open()
  await drag(10, 10, 90, 90)
  await close()
  location.hash = ''
})

test('the selection is told in the coordinates of the whole desktop; a click leaves it, and thin strips are dropped', async () => {
  await drag(100, 100, 104, 200)
  const sel = { x: 1100, y: 100, w: 4, h: 100 }
  expect(shotSetSel).toHaveBeenLastCalledWith({ sessionId: sessionId(), sel, masks: [] })
  await drag(300, 300, 303, 303)
  expect(getShot().sel).toMatchObject({ w: 4, h: 100 })
  await drag(300, 300, 303, 400)
  expect(getShot().sel).toBeUndefined()
})

test('a region with secrets leaves only once the user has seen the masks', async () => {
  shotOcr.mockResolvedValueOnce(SECRET)
  await drag(100, 100, 200, 200)
  expect(document.body.textContent).toContain('Замазал возможные секреты: 1 — URL с паролем')
  await press('Enter')
  expect(status()).toBe('сначала проверьте замазанные секреты')
  expect(shotCommit).not.toHaveBeenCalled()
  await click('Ок')
  expect(status()).toBeUndefined()
  await press('Enter')
  expect(shotCommit).toHaveBeenCalledWith(expect.objectContaining({ pngBase64: 'data:image/png;base64,marked' }))
})

test('a screenshot that finds no room tells why, and can be saved again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await drag(100, 100, 200, 200)
  shotCommit.mockRejectedValueOnce(new Error('на диске нет места'))
  await act(doSave)
  expect(status()).toBe('не удалось сохранить: на диске нет места')
  await act(doSave)
  expect(shotCommit).toHaveBeenCalledTimes(2)
})

test('a screenshot that the user leaves while it is packed is no failure', async () => {
  shotCommit.mockImplementationOnce(async () => {
    main.emit('onShotClose', { sessionId: sessionId(), reason: 'cancel' })
    return null
  })
  await drag(100, 100, 200, 200)
  await click('В агента')
  expect([shotCommit.mock.calls.length, shotSubmitToPane.mock.calls, said()]).toEqual([1, [], []])
})

test('the question about the masks never lies under the toolbar, also where the whole display is marked', async () => {
  const topOf = (panel: string) => Number.parseFloat(document.querySelector<HTMLElement>(panel)!.style.top)
  shotOcr.mockResolvedValueOnce(SECRET)
  await drag(0, 0, 800, 600)
  expect(topOf('.shot-secrets') - topOf('.shot-toolbar')).toBeGreaterThan(44)
})

test('Enter in the middle of a drag reads what is marked by then, and copies nothing unread', async () => {
  await drag(100, 100, 200, 200)
  shotOcr.mockResolvedValueOnce(SECRET)
  await drag(300, 300, 400, 400, false)
  await press('Enter')
  expect(shotOcr.mock.lastCall?.[0].sel).toEqual({ x: 1300, y: 300, w: 100, h: 100 })
  expect([status(), shotCommit.mock.calls]).toEqual(['сначала проверьте замазанные секреты', []])
})

test('a key that is pressed during the check for secrets lets nothing out unchecked', async () => {
  const answers: ((text: ShotText) => void)[] = []
  for (const _ of ['stopped', 'newer']) {
    shotOcr.mockReturnValueOnce(new Promise((resolve) => void answers.push(resolve)))
  }
  await drag(100, 100, 200, 200)
  await press('Enter')
  await act(async () => void dispatchEvent(new KeyboardEvent('keyup', { key: 'ArrowLeft' })))
  for (const answer of answers) await act(async () => answer(SECRET))
  expect([status(), shotCommit.mock.calls]).toEqual(['сначала проверьте замазанные секреты', []])
})

test('without a recogniser the first attempt says so, and an unread picture never goes in silence', async () => {
  shotOcr.mockResolvedValue(NO_ENGINE)
  await drag(100, 100, 200, 200)
  expect(document.querySelector('[data-warning]')?.textContent).toContain('OCR: нет движка OCR')
  await press('Enter')
  expect(status()).toBe('OCR недоступен, секреты не проверены — проверьте снимок и нажмите ещё раз')
  await press('Enter', { repeat: true })
  expect(shotCommit).not.toHaveBeenCalled()
  await press('Enter')
  await open()
  await drag(100, 100, 200, 200)
  await click('Сохранить')
  expect(said()).toEqual([
    'скопировано · секреты на снимке не проверены',
    'сохранено: /tmp/shot.png · секреты на снимке не проверены',
  ])
  shotOcr.mockResolvedValue(CLEAN)
})

test('who is told to press again sends to the only agent with the second press', async () => {
  shotOcr.mockResolvedValueOnce(NO_ENGINE)
  await drag(100, 100, 200, 200)
  await click('В агента')
  expect([status(), shotSubmitToPane.mock.calls.length]).toEqual([expect.stringContaining('нажмите ещё раз'), 0])
  await click('В агента')
  expect(shotSubmitToPane).toHaveBeenCalledOnce()
})

test.each<[string, move: () => Promise<unknown>, sel: Partial<Box>]>([
  ['drawn out at its upper left corner', () => drag(100, 100, 60, 70), { x: 60, y: 70, w: 140, h: 130 }],
  ['moved as a whole', () => drag(110, 190, 100, 180), { x: 90, y: 90, w: 100, h: 100 }],
  ['drawn anew', () => drag(90, 90, 300, 300), { x: 90, y: 90, w: 210, h: 210 }],
  ['moved with the keys', () => press('ArrowLeft'), { x: 99, y: 100, w: 100, h: 100 }],
])('what is covered leaves neither as pixels nor as words when the selection is then %s', async (_, move, sel) => {
  // The only word on the screen stands at 120, 120.
  shotOcr.mockImplementation(async ({ sel }) => {
    const place = { x: 1120 - sel.x, y: 120 - sel.y, w: 50, h: 10 }
    return { ok: true, width: sel.w, height: sel.h, blocks: [{ text: 'Анна', ...place }] }
  })
  await drag(100, 100, 200, 200)
  await click('замазать')
  await drag(115, 115, 175, 135)
  await click('выделение')
  await move()
  expect(getShot().sel).toEqual(sel)
  await press('Enter', { ctrlKey: true })
  shotOcr.mockImplementation(async () => CLEAN)

  const mask = { kind: 'mask', x: 115 - sel.x!, y: 115 - sel.y!, w: 60, h: 20 }
  expect(vi.mocked(flattenShot).mock.lastCall?.[0].layers).toMatchObject([mask])
  const { text } = shotSubmitToPane.mock.lastCall![0]
  expect(text).toContain('••••')
  expect(text).not.toContain('Анна')
})

test('an answer for an older selection masks nothing in the new one', async () => {
  let late = (_: ShotText) => {}
  shotOcr.mockReturnValueOnce(new Promise((resolve) => (late = resolve)))
  await drag(100, 100, 200, 200)
  await drag(300, 300, 400, 400)
  await act(async () => late(SECRET))
  expect(getShot().layers).toEqual([])
})

test('a click reads again only what was not read, and the answer that it stopped says nothing', async () => {
  let stopped = (_: ShotText) => {}
  shotOcr.mockReturnValueOnce(new Promise((resolve) => (stopped = resolve)))
  shotOcr.mockResolvedValueOnce(SECRET)
  await drag(100, 100, 200, 200)
  const clickInside = async () => {
    await pointer('pointerdown', 150, 150)
    await pointer('pointerup', 150, 150)
  }
  await clickInside()
  await act(async () => stopped(NO_ENGINE))
  expect(document.querySelector('[data-warning]')).toBeNull()
  await click('Ок')
  await clickInside()
  await act(async () => {
    document.querySelector('.shot')!.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
  })
  expect([shotOcr.mock.calls.length, shotCommit.mock.calls.length]).toEqual([2, 1])
})

test('a marked region goes to the only agent with its pins, and a failure is told after the overlay has gone', async () => {
  shotSubmitToPane.mockResolvedValueOnce({ ok: false, reason: 'агент ждёт ответа' })
  await drag(100, 100, 200, 200)
  await click('пин')
  await pointer('pointerdown', 150, 150)
  const field = document.querySelector<HTMLInputElement>('.shot-note')!
  expect(field.placeholder).toBe('что не так с [1]?')
  await act(async () => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, 'криво')
    field.dispatchEvent(new Event('input', { bubbles: true }))
  })
  await act(async () => void field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })))
  await press('Enter', { ctrlKey: true })
  const [{ paneId, text }] = shotSubmitToPane.mock.lastCall!
  expect([paneId, text]).toEqual(['a', expect.stringContaining('- [1] x=0.50 y=0.50 — криво')])
  expect(text).toContain('Войти')
  const kept = 'агент ждёт ответа\nснимок и пометки — в буфере обмена'
  expect(said()).toEqual([`не удалось отправить в панель — снимок сохранён: /tmp/shot.png\n${kept}`])
  expect(shotCopyFile).toHaveBeenCalledWith('/tmp/shot.png', text)
})

test('a copy with pins puts the prompt and the saved picture on the clipboard at once', async () => {
  await drag(100, 100, 200, 200)
  await click('пин')
  await pointer('pointerdown', 150, 150)
  await press('Enter')
  expect(shotCommit).toHaveBeenCalledWith(expect.objectContaining({ action: 'file' }))
  expect(shotCopyFile).toHaveBeenCalledWith('/tmp/shot.png', expect.stringMatching(/^Скриншот: \/tmp\/shot.png/))
})

test.each([
  ['the picture', true, '\nпометки — в буфере обмена'],
  ['everything', false, ''],
])('a clipboard that refuses %s loses no screenshot with pins', async (_, takesText, more) => {
  shotCopyFile.mockResolvedValueOnce(false)
  if (!takesText) clipboardWrite.mockRejectedValueOnce(new Error('занят'))
  await drag(100, 100, 200, 200)
  await click('пин')
  await pointer('pointerdown', 150, 150)
  await press('Enter')
  expect(clipboardWrite).toHaveBeenCalledWith(expect.stringMatching(/^Скриншот: \/tmp\/shot.png/))
  expect(said()).toEqual([`не удалось скопировать — снимок сохранён: /tmp/shot.png${more}`])
})

test('neither the second click on the button nor the key that opened the list of agents chooses one of them', async () => {
  shotTargets.mockResolvedValueOnce({ activeWorkspaceId: 'w', activePaneId: null, panes: [pane('a'), pane('b')] })
  await drag(100, 100, 200, 200)
  const on = (selector: string, event: Event) => act(async () => document.querySelector(selector)!.dispatchEvent(event))
  const clicked = (detail: number) => new MouseEvent('click', { detail, bubbles: true, cancelable: true })
  const enter = () => new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true })
  await on('.shot-toolbar .ui-primary', clicked(1))
  await on('.shot-picker .ui-item', clicked(2))
  // The browser would press the entry for a key that nobody has taken.
  expect([shotCommit.mock.calls.length, await on('.shot-picker .ui-item', enter())]).toEqual([0, false])
  await on('.shot-picker .ui-item', clicked(1))
  expect(shotSubmitToPane).toHaveBeenCalledWith(expect.objectContaining({ paneId: 'a' }))
})

test('Escape leaves one thing at a time', async () => {
  shotTargets.mockResolvedValueOnce({ activeWorkspaceId: 'w', activePaneId: null, panes: [pane('a'), pane('b')] })
  await drag(100, 100, 200, 200)
  await click('рамка')
  await click('В агента')
  expect(document.querySelectorAll('.shot-picker .ui-item')).toHaveLength(2)
  const seen = []
  for (let step = 0; step < 4; step++) {
    await press('Escape')
    const { pickerOpen, tool, sel } = getShot()
    seen.push([pickerOpen, tool, sel !== undefined, shotCancel.mock.calls.length])
  }
  expect(seen).toEqual([
    [false, 'rect', true, 0],
    [false, 'select', true, 0],
    [false, 'select', false, 0],
    [false, 'select', false, 1],
  ])
})

test('Escape keeps back what is being sent: while it is checked the marks stay, then the session ends', async () => {
  let endCheck = (_: ShotText) => {}
  shotOcr.mockReturnValueOnce(new Promise((done) => (endCheck = done)))
  await drag(100, 100, 200, 200)
  await click('рамка')
  await click('В агента')
  await press('Escape')
  await act(async () => endCheck(CLEAN))
  expect([getShot().tool, getShot().busy, shotCommit.mock.calls.length]).toEqual(['rect', false, 0])

  let endPacking = (_: null) => {}
  shotCommit.mockReturnValueOnce(new Promise((done) => (endPacking = done)))
  await click('В агента')
  await press('Escape')
  expect([shotCommit.mock.calls.length, shotCancel.mock.calls.length]).toEqual([1, 1])
  await act(async () => endPacking(null))
})

test('who has called a check off has not heard that nothing could be checked', async () => {
  let endCheck = (_: ShotText) => {}
  shotOcr.mockReturnValueOnce(new Promise((done) => (endCheck = done)))
  await drag(100, 100, 200, 200)
  await click('В агента')
  await press('Escape')
  await click('В агента')
  await act(async () => endCheck(NO_ENGINE))
  expect([status(), shotCommit.mock.calls]).toEqual([expect.stringContaining('нажмите ещё раз'), []])
})

test('the tools stay with the display on which the region was marked', async () => {
  await drag(100, 100, 200, 200)
  await click('замазать')
  await drag(110, 110, 150, 130)
  const masks = [{ x: 1110, y: 110, w: 40, h: 20 }]
  expect(shotSetSel.mock.lastCall![0]).toMatchObject({ masks })
  const sel = { x: 900, y: 0, w: 200, h: 100 }
  await act(async () => main.emit('onShotSel', { sessionId: sessionId(), sel, masks }))
  expect(getShot().layers).toMatchObject([{ kind: 'mask', x: 110, y: 110, w: 40, h: 20 }])
  expect(getShot().sel).toEqual({ x: -100, y: 0, w: 200, h: 100 })
  expect(document.querySelector('.shot-toolbar')).toBeNull()
  const calls = () => [shotSetSel, shotOcr, shotCommit].map(({ mock }) => mock.calls.length)
  const before = calls()
  // Neither a click nor a key that the overlay gets after it may take the selection away from its pins.
  await pointer('pointerdown', 300, 300)
  await pointer('pointerup', 300, 300)
  for (const key of ['ArrowLeft', 'Enter']) await press(key)
  expect(calls()).toEqual(before)
})
