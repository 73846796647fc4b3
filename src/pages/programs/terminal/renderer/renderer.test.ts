// @vitest-environment happy-dom
import type { WebglAddon } from '@xterm/addon-webgl'
import headless from '@xterm/headless'
import type { Terminal } from '@xterm/xterm'
import { afterEach, expect, test, vi } from 'vitest'
import { DEFAULT_THEME, isLightColor, THEMES } from '#pages/kit/themes'
import { GL_MAX, GL_RELEASE_MS } from '../pane/gpu-slots.ts'
import type { WebglController } from '../support/types.ts'
import { guardCodexColorQueries } from './codex-queries.ts'
import { guardSelectionRedraw } from './selection-redraw.ts'
import { terminalTheme } from './terminal-theme.ts'
import { applyInfo, pinTerminalDpr, terminalDpr } from './ui-scale.ts'
import { terminalViewport } from './viewport.ts'
import { createWebglController } from './webgl-controller.ts'

afterEach(() => vi.useRealTimers())

const terminal = (rows = 5): Terminal =>
  new headless.Terminal({ cols: 20, rows, allowProposedApi: true }) as unknown as Terminal

const write = (term: Pick<Terminal, 'write'>, text: string) => new Promise<void>((done) => term.write(text, done))

test('twelve terminals draw with the GPU; one that is hidden gives its place to the next', () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
  let fails = false
  const lose: (() => void)[] = []
  const create = () => {
    if (fails) throw new Error('no GPU')
    return { onContextLoss: (lost: () => void) => lose.push(lost), dispose() {} } as unknown as WebglAddon
  }
  const open = (visible = true): WebglController =>
    createWebglController({ loadAddon() {} } as unknown as Terminal, visible, create)
  const all = Array.from({ length: GL_MAX }, () => open())
  const late = open()
  const active = () => [...all, late].filter((one) => one.active()).length
  expect([active(), late.active()]).toEqual([GL_MAX, false])

  all[3]?.setVisible(false)
  vi.advanceTimersByTime(1)
  all[5]?.setVisible(false)
  late.setVisible(false)
  late.setVisible(true)
  expect([all[3]?.active(), all[5]?.active(), late.active()]).toEqual([false, true, true])

  vi.advanceTimersByTime(GL_RELEASE_MS - 10)
  all[5]?.setVisible(true)
  vi.advanceTimersByTime(GL_RELEASE_MS)
  expect(all[5]?.active()).toBe(true)
  all[5]?.setVisible(false)
  vi.advanceTimersByTime(GL_RELEASE_MS)
  expect(all[5]?.active()).toBe(false)

  lose[0]?.()
  expect(all[0]?.active()).toBe(false)
  fails = true
  const broken = open()
  fails = false
  broken.setVisible(false)
  broken.setVisible(true)
  expect(broken.active()).toBe(false)
  for (const one of [...all, late]) one.dispose()
  expect(active()).toBe(0)
})

test('terminals keep the pixel ratio of the display while a small window shows its page smaller', () => {
  const fire = vi.fn()
  const service = Object.create({ dpr: 1 }, { _onDprChange: { value: { fire } } })
  const unpin = pinTerminalDpr({ _core: { _coreBrowserService: service } } as unknown as Terminal)
  applyInfo({ on: true, scale: 0.5, dsf: 2 })
  expect([terminalDpr(), service.dpr, fire.mock.lastCall]).toEqual([2, 2, [2]])
  applyInfo({ on: false })
  expect(terminalDpr()).toBe(2)
  applyInfo({ on: false, scale: 1, dsf: 2 })
  expect([terminalDpr(), fire.mock.lastCall]).toEqual([devicePixelRatio, [devicePixelRatio]])
  unpin()
  expect([service.dpr, Object.hasOwn(service, 'dpr')]).toEqual([1, false])
})

test('colours of a terminal', () => {
  const { id, terminal: palette } = DEFAULT_THEME
  expect(terminalTheme(id, false, 'claude')).toMatchObject({ brightRed: palette.red, background: palette.background })
  expect(terminalTheme(id, true, 'claude')).toMatchObject({ background: `${palette.background}00` })
  expect(terminalTheme(id, false, 'claude').extendedAnsi).toBeUndefined()
  const light = THEMES.find((theme) => isLightColor(theme.terminal.background))
  expect(terminalTheme(light?.id ?? '', false, 'shell')).toMatchObject({
    cursor: '#000000',
    selectionBackground: light?.terminal.selectionBackground,
  })

  const extended = terminalTheme(id, false, 'codex').extendedAnsi ?? []
  const plate = Math.round(0.88 * Number.parseInt(palette.background.slice(1, 3), 16) + 0.12 * 255)
  expect(extended).toHaveLength(240)
  expect([extended[0], extended[215], extended[216]]).toEqual(['#000000', '#ffffff', '#080808'])
  expect([extended[220], extended[239]].map((color) => Number.parseInt(color?.slice(1, 3) ?? '', 16))).toEqual([
    plate,
    plate,
  ])
})

test('new output leaves the user at the same text', async () => {
  const term = terminal()
  const host = document.createElement('div')
  const view = terminalViewport(term, host)
  const top = () => term.buffer.active.getLine(term.buffer.active.viewportY)?.translateToString(true)
  await write(view, Array.from({ length: 30 }, (_, n) => `line ${n}`).join('\r\n'))
  expect(top()).toBe('line 25')
  term.scrollLines(-10)
  await write(view, '\r\nmore\r\nmore')
  expect(top()).toBe('line 15')
  view.fit(() => term.resize(20, 4))
  expect(top()).toBe('line 15')

  const written = write(view, '\r\nmore')
  term.scrollLines(-5)
  host.dispatchEvent(new WheelEvent('wheel', { deltaY: -100 }))
  await written
  expect(top()).toBe('line 10')
  view.dispose()
})

test.each([
  ['Enter', 'line 25'],
  ['PageUp', 'line 20'],
])('%s while the page pushes a view up from the bottom leaves it at %s', async (key, expected) => {
  const term = terminal()
  const host = document.createElement('div')
  const view = terminalViewport(term, host)
  await write(view, Array.from({ length: 30 }, (_, n) => `line ${n}`).join('\r\n'))
  const written = write(view, '.')
  term.scrollLines(-5)
  host.dispatchEvent(new KeyboardEvent('keydown', { key }))
  await written
  expect(term.buffer.active.getLine(term.buffer.active.viewportY)?.translateToString(true)).toBe(expected)
  view.dispose()
})

test.each([
  [true, '\x1b]11;?\x07\x1b[c\x1b[>0c', ''],
  [false, '\x1b[c', '\x1b[?1;2c'],
  [true, '\x1b[5n', '\x1b[0n'],
])('queries of Codex, guarded: %s', async (enabled, query, answer) => {
  const term = terminal()
  const sent: string[] = []
  term.onData((data) => sent.push(data))
  guardCodexColorQueries(term, enabled)
  await write(term, query)
  expect(sent.join('')).toBe(answer)
})

test('a selection off screen is drawn once the terminal is back', () => {
  const redraw = vi.fn()
  const service = {
    handleSelectionChanged: redraw,
    _isPaused: false,
    _needsFullRefresh: false,
    _needsSelectionRefresh: false,
    _selectionState: { start: undefined, end: undefined, columnSelectMode: false },
  }
  const term = { _core: { _renderService: service } } as unknown as Terminal
  expect([guardSelectionRedraw(term), guardSelectionRedraw(term)]).toEqual([true, true])
  const select = service.handleSelectionChanged
  select(undefined, undefined, false)
  select([3, 1], [3, 1], false) // after a click
  expect(redraw).not.toHaveBeenCalled()
  select([0, 0], [5, 0], false)
  expect(redraw).toHaveBeenCalledOnce()
  service._isPaused = true
  select([0, 0], [5, 0], true)
  expect(redraw).toHaveBeenCalledOnce()
  expect(service).toMatchObject({
    _needsFullRefresh: true,
    _needsSelectionRefresh: true,
    _selectionState: { end: [5, 0], columnSelectMode: true },
  })
  service._isPaused = false
  // With corners: else a resize would show the last selection again.
  select(undefined, undefined, false)
  expect(redraw).toHaveBeenLastCalledWith([0, 0], [0, 0], false)
  expect(guardSelectionRedraw({} as Terminal)).toBe(false)
})
