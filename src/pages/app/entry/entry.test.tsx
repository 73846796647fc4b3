// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { getPopoutWorkspaceId, getShotDisplayId, holdWindow, isNotifyWindow } from '#pages/kit/system'
import { startPage } from './start.ts'

const Cards = () => <p>карточки</p>
const Main = () => <p>главное</p>
const Broken = () => {
  throw new Error('нет раскладки')
}

const crashReport = vi.fn()
const browserHideAll = vi.fn()

beforeEach(() => {
  document.body.innerHTML = '<div id="root"></div>'
  fakeBridge({ crashReport, browserHideAll })
})

afterEach(() => {
  vi.clearAllMocks()
  location.hash = ''
})

test.each<[string, { popout?: string; notify?: true; shot?: number }]>([
  ['', {}],
  ['popout=ab%20cd', { popout: 'ab cd' }],
  ['popout=', {}],
  ['notify', { notify: true }],
  ['notify=1', { notify: true }],
  ['x&notify', { notify: true }],
  ['notifyx', {}],
  ['shot=-1', { shot: -1 }],
  ['shot=abc', {}],
  ['shot=2&notify', { shot: 2, notify: true }],
])('the fragment "%s" makes a window of kind %j', (fragment, { popout = null, notify = false, shot = null }) => {
  location.hash = fragment
  expect([getPopoutWorkspaceId(), isNotifyWindow(), getShotDisplayId()]).toEqual([popout, notify, shot])
})

test('the first view that fits the window is shown', async () => {
  location.hash = 'notify'
  const views = [
    { fits: isNotifyWindow, load: async () => ({ View: Cards }) },
    { fits: () => true, load: async () => ({ View: Main }) },
  ]
  await act(async () => startPage(views))
  expect(document.body.textContent).toBe('карточки')
  expect(document.documentElement.className).toBe('notify-window')
})

test.each([
  ['', 1],
  ['popout=w1', 0],
  ['notify', 0],
  ['shot=1', 0],
])('the window "%s" installs the control bridge %i times, and is shown if that fails', async (fragment, times) => {
  location.hash = fragment
  const failing = () => {
    throw new Error('нет канала')
  }
  await act(async () =>
    startPage([{ fits: () => true, load: async () => ({ View: Main, installControlBridge: failing }) }]),
  )
  expect(document.body.textContent).toBe('главное')
  expect(crashReport.mock.calls).toEqual(
    Array(times).fill([expect.stringMatching(/^control-bridge: Error: нет канала/)]),
  )
})

test('a page that cannot draw itself says so, and the crash log gets the reason', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await act(async () => startPage([{ fits: () => true, load: async () => ({ View: Broken }) }]))
  expect(document.querySelector('[role=alert]')?.textContent).toContain('нет раскладки')
  expect(crashReport).toHaveBeenCalledWith(expect.stringMatching(/^drawing: Error: нет раскладки\n.*Broken/s))
  expect(browserHideAll).toHaveBeenCalledOnce()
  // The user is asked before he ends the agents, of which this page no longer knows.
  expect(dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(false)
})

test('its button loads the page anew, and does not end the application although an agent works', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  let isHeld: boolean | undefined
  vi.spyOn(location, 'reload').mockImplementation(() => {
    isHeld = !dispatchEvent(new Event('beforeunload', { cancelable: true }))
  })
  const letGo = holdWindow(() => true)
  await act(async () => startPage([{ fits: () => true, load: async () => ({ View: Broken }) }]))
  await act(async () => document.querySelector<HTMLElement>('[role=alert] button')?.click())
  letGo()
  expect(isHeld).toBe(false)
})

test('a window whose script does not load is not left blank', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await act(async () => startPage([{ fits: () => true, load: () => Promise.reject(new Error('нет файла')) }]))
  expect(document.querySelector('[role=alert]')?.textContent).toMatch(/нет файла.*Перезагрузить/s)
})

test('errors outside of drawing are reported, and a stray drop does not leave the page', async () => {
  await act(async () => startPage([{ fits: () => true, load: async () => ({ View: Main }) }]))
  crashReport.mockClear()
  dispatchEvent(new ErrorEvent('error', { message: 'Script error.' }))
  expect(crashReport).toHaveBeenCalledWith('error: Script error.')
  const drop = new Event('drop', { cancelable: true })
  dispatchEvent(drop)
  expect(drop.defaultPrevented).toBe(true)
})

test.each([
  ['a text', '<textarea></textarea>', { types: ['text/plain'] }, true],
  ['a file', '<input>', { types: ['Files'] }, false],
  ['a workspace’s row', '<input>', { types: ['text/plain'], effectAllowed: 'move' }, false],
  ['an address', '<textarea readonly></textarea>', { types: ['text/uri-list'] }, false],
  ['a text', '<p></p>', { types: ['text/plain'] }, false],
])('%s that is dropped on %s is left to the browser: %j %s', async (_, html, dataTransfer, isLeft) => {
  await act(async () => startPage([{ fits: () => true, load: async () => ({ View: Main }) }]))
  document.body.insertAdjacentHTML('beforeend', html)
  const drop = Object.assign(new Event('drop', { bubbles: true, cancelable: true }), { dataTransfer })
  document.body.lastElementChild?.dispatchEvent(drop)
  expect(drop.defaultPrevented).toBe(!isLeft)
})
