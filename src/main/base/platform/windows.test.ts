import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { DesktopWindow, Display, Displays, Rect } from '#desktop'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createWindowPlaces, fitState } from './window-geometry.ts'
import { createWindowScale, nextRef, scaleFor } from './window-scale.ts'

const FULL_HD: Rect = { x: 0, y: 0, width: 1920, height: 1040 }
const size = (width: number, height: number) => ({ width, height })

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'windows-'))
})
afterEach(() => {
  vi.useRealTimers()
  removeFolder(folder)
})
const put = (name: string, value: unknown) => writeFileSync(join(folder, name), JSON.stringify(value))
const stored = (name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8'))

function fakeDisplays(workArea: Rect = FULL_HD) {
  const display: Display = { id: 1, bounds: workArea, workArea, scaleFactor: 1, primary: true }
  const displays: Displays = {
    list: () => [display],
    primary: () => display,
    matching: () => display,
    on: () => () => {},
  }
  return { display, displays }
}

function fakeWindow(bounds: Rect) {
  const listeners = new Map<string, () => void>()
  const sent: unknown[] = []
  const now = {
    bounds,
    maximized: false,
    fullScreen: false,
    minimized: false,
    destroyed: false,
    limits: {},
    titleBar: 0,
  }
  const on = (event: string, listener: () => void) => {
    listeners.set(event, listener)
    return () => {}
  }
  const window = {
    id: 1,
    on,
    page: {
      on,
      isDestroyed: () => now.destroyed,
      send: (_: string, scale: unknown) => sent.push(scale),
      setZoom: (zoom: number) => sent.push(zoom),
    },
    bounds: () => now.bounds,
    normalBounds: () => now.bounds,
    contentSize: () => size(now.bounds.width, now.bounds.height),
    decorationSize: () => ({ width: 0, height: now.titleBar }),
    isDestroyed: () => now.destroyed,
    isMinimized: () => now.minimized,
    isMaximized: () => now.maximized,
    isFullScreen: () => now.fullScreen,
    limitSize: (width: number, height: number, aspect?: number) => {
      now.limits = { width, height, aspect }
    },
  } as unknown as DesktopWindow
  return { window, now, sent, emit: (event: string) => listeners.get(event)?.() }
}

describe('window places', () => {
  it.each<[x: number, y: number, width: number, height: number, visible: boolean]>([
    [-600, 0, 1000, 800, false],
    [-400, 0, 1000, 800, true],
    [0, 840, 1000, 1000, true],
    [0, 841, 1000, 1000, false],
    [3000, 100, 1000, 800, false],
  ])('at %i, %i with %i × %i', (x, y, width, height, visible) => {
    const state = { x, y, width, height }
    expect(fitState(state, [FULL_HD])).toEqual(visible ? state : { width, height })
  })

  it('brings the main window back as it was closed', async () => {
    const { displays } = fakeDisplays()
    const places = createWindowPlaces({ folder, displays })
    expect(places.loadMain()).toEqual({ width: 1320, height: 860, maximized: false, fullScreen: false })
    const { window, now, emit } = fakeWindow({ x: 10, y: 20, width: 1000, height: 700 })
    places.trackMain(window)
    now.maximized = true
    emit('maximize')
    now.destroyed = true
    emit('closed')
    const expected = { x: 10, y: 20, width: 1000, height: 700, maximized: true, fullScreen: false }
    await vi.waitFor(() => expect(createWindowPlaces({ folder, displays }).loadMain()).toEqual(expected))
  })

  it('repairs what the files hold', () => {
    put('window-state.json', { x: 5.4, y: null, width: 100, height: 'tall', maximized: 1 })
    const popout = { x: 1, y: 2, width: 500, height: 300, maximized: true }
    put('popout-windows.json', { w1: popout, w2: { ...popout, x: 5000 }, w3: { ...popout, y: undefined }, w4: null })
    const places = createWindowPlaces({ folder, displays: fakeDisplays().displays })
    expect(places.loadMain()).toEqual({ width: 320, height: 860, maximized: false, fullScreen: false })
    expect(places.loadPopouts()).toEqual([
      { workspaceId: 'w1', maximized: true, bounds: { x: 1, y: 2, width: 640, height: 480 } },
      { workspaceId: 'w2', maximized: true },
    ])
  })

  it('keeps pop-outs until they are forgotten', () => {
    vi.useFakeTimers()
    const places = createWindowPlaces({ folder, displays: fakeDisplays().displays })
    places.trackPopout('w1', fakeWindow({ x: 0, y: 0, width: 800, height: 600 }).window)
    places.trackPopout('w2', fakeWindow({ x: 9, y: 0, width: 800, height: 600 }).window)
    places.forgetPopout('w1')
    expect(places.loadPopouts().map(({ workspaceId }) => workspaceId)).toEqual(['w2'])
  })
})

describe('page scale', () => {
  const ref = size(1600, 1000)

  it.each([
    [size(800, 500), 0.5],
    [size(1598, 998), 1],
    [size(2000, 900), 0.9],
    [size(400, 250), 0.3],
    [size(0, 0), 1],
  ])('%j of the reference', (content, scale) => {
    expect(scaleFor(ref, content)).toBe(scale)
  })

  it.each([
    [undefined, size(800.4, 500), FULL_HD, size(800, 500)],
    [ref, size(1700, 1000), FULL_HD, size(1700, 1000)],
    [ref, size(2000, 900), size(2560, 1400), ref],
    [size(2560, 1400), size(1200, 700), FULL_HD, size(1920, 1040)],
    [ref, size(0, 0), FULL_HD, ref],
  ])('reference %j, content %j', (before, content, area, after) => {
    expect(nextRef(before, content, area)).toEqual(after)
  })

  it('follows the window, its display and the setting', async () => {
    vi.useFakeTimers()
    const { display, displays } = fakeDisplays()
    const scale = createWindowScale({ folder, displays })
    const { window, now, sent, emit } = fakeWindow({ x: 0, y: 0, ...ref })
    let enabled = true
    const resize = async (width: number, height: number) => {
      now.bounds = { x: 0, y: 0, width, height }
      emit('resize')
      emit('resize')
      await vi.advanceTimersByTimeAsync(16)
      return sent.splice(0)
    }
    expect(scale.scaleInfo(window)).toEqual({ on: false, scale: 1, dsf: 1 })
    scale.attachScale(window, { enabled: () => enabled, minSize: size(900, 600), persist: true })
    expect(sent.splice(0)).toEqual([{ on: true, scale: 1, dsf: 1 }, 1])
    expect(now.limits).toEqual(size(480, 300))

    expect(await resize(800, 500)).toEqual([{ on: true, scale: 0.5, dsf: 1 }, 0.5])
    expect(scale.scaleInfo(window)).toEqual({ on: true, scale: 0.5, dsf: 1 })
    expect(now.limits).toEqual({ ...size(480, 300), aspect: 1.6 })
    now.minimized = true
    expect(await resize(100, 100)).toEqual([])
    now.minimized = false
    display.scaleFactor = 2
    expect(await resize(800, 500)).toEqual([{ on: true, scale: 0.5, dsf: 2 }, 0.5])
    emit('loaded')
    expect(sent.splice(0)).toEqual([0.5, { on: true, scale: 0.5, dsf: 2 }])
    now.maximized = true
    expect(await resize(1800, 1000)).toEqual([{ on: true, scale: 1, dsf: 2 }, 1])
    now.maximized = false

    await vi.advanceTimersByTimeAsync(800)
    vi.useRealTimers()
    await vi.waitFor(() => expect(stored('window-scale.json')).toEqual({ ref: size(1800, 1000) }))
    enabled = false
    scale.refreshWindowScales()
    expect(scale.scaleInfo(window)).toEqual({ on: false, scale: 1, dsf: 2 })
    expect(now.limits).toEqual(size(900, 600))
  })
  it.each([
    [960, 1040, 1],
    [720, 1040, 0.8],
    // At a start its title bar is not known yet.
    [960, 1000, 1],
  ])('lays the page out anew in a window put beside another one, %i × %i', async (width, high, scale) => {
    vi.useFakeTimers()
    const { displays } = fakeDisplays()
    const { window, now, emit } = fakeWindow({ x: 0, y: 0, width: 1920, height: 1040 })
    const scales = createWindowScale({ folder, displays })
    scales.attachScale(window, { enabled: () => true, minSize: size(900, 600), persist: false })
    const resizedTo = async (height: number) => {
      now.bounds = { x: 0, y: 0, width, height }
      emit('resize')
      await vi.advanceTimersByTimeAsync(16)
      return [scales.scaleInfo(window).scale, (now.limits as { aspect?: number }).aspect]
    }
    expect(await resizedTo(high)).toEqual([scale, undefined])
    expect((await resizedTo(900))[0]).toBeLessThan(0.6)
  })
  it('leaves the page whole in a window that fills its display below the title bar', async () => {
    vi.useFakeTimers()
    const { displays } = fakeDisplays()
    const { window, now, emit } = fakeWindow({ x: 0, y: 0, width: 2200, height: 1200 })
    const scale = createWindowScale({ folder, displays })
    scale.attachScale(window, { enabled: () => true, minSize: size(900, 600), persist: false })
    now.titleBar = 20
    now.bounds = { x: 0, y: 20, width: 1920, height: 1020 }
    emit('resize')
    await vi.advanceTimersByTimeAsync(16)
    expect(scale.scaleInfo(window).scale).toBe(1)
  })
})
