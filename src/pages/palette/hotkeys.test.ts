// @vitest-environment happy-dom

import { beforeEach, expect, test } from 'vitest'
import { setHotkeyCapture } from '#pages/kit/hotkeys'
import { bindingsOf, browserForwardCombos } from '#pages/model/actions'
import { useChromeStore } from '#pages/model/modes'
import { joinParts } from '#pages/model/parts'
import { offering } from '#pages/model/parts/testing'
import { type AppSettings, defaults } from '#shared/settings'
import { listenForHotkeys, type TalkKey } from './hotkey-listener.ts'
import { palettePart } from './part.ts'

const page = joinParts([palettePart, offering('theme', 'new-claude', 'command-bar', 'font-bigger', 'ws-next')])
const settings = (change: Partial<AppSettings> = {}) => ({ ...defaults, ...change })

beforeEach(() => useChromeStore.setState({ paletteOpen: false }))

const listen = (change: Partial<AppSettings> = {}, talk: TalkKey = { combo: '', mode: 'hold' }) =>
  listenForHotkeys(page, bindingsOf(page, settings(change), false), talk)

function press(init: KeyboardEventInit, target: EventTarget = document.body, type = 'keydown') {
  const event = new KeyboardEvent(type, { bubbles: true, cancelable: true, ...init })
  target.dispatchEvent(event)
  return event.defaultPrevented
}

const CTRL_K = { code: 'KeyK', key: 'л', ctrlKey: true }

test('keys count by their place: a Russian layout opens the palette, once a press', () => {
  const end = listen()
  expect(press(CTRL_K)).toBe(true)
  expect(useChromeStore.getState().paletteOpen).toBe(true)
  expect(press({ ...CTRL_K, repeat: true })).toBe(true)
  expect(useChromeStore.getState().paletteOpen).toBe(true)
  end()
  expect(press(CTRL_K)).toBe(false)
})

test.each([
  ['an empty combination', { hotkeys: { palette: '' } }],
  ['hotkeys switched off', { hotkeysEnabled: false }],
])('%s leaves the key to the page', (_, change) => {
  const end = listen(change)
  expect(press(CTRL_K)).toBe(false)
  expect(useChromeStore.getState().paletteOpen).toBe(false)
  end()
})

test('while a combination is recorded, none runs', () => {
  const end = listen()
  setHotkeyCapture(true)
  expect(press(CTRL_K)).toBe(false)
  setHotkeyCapture(false)
  end()
})

test('a letter belongs to the field with the focus, a function key does not', () => {
  const field = document.body.appendChild(document.createElement('textarea'))
  const end = listen({ hotkeys: { palette: 'P', theme: 'F6' } })
  expect(press({ code: 'KeyP', key: 'p' }, field)).toBe(false)
  expect(press({ code: 'KeyP', key: 'p' })).toBe(true)
  expect(press({ code: 'F6', key: 'F6' }, field)).toBe(true)
  end()
})

test('an action that is not there keeps no combination from another', () => {
  const map = bindingsOf(page, settings({ hotkeys: { theme: 'Ctrl+Alt+L' } }), false)
  expect(map.get('Ctrl+Alt+L')?.id).toBe('theme')
})

test('web pages give back only combinations that they can spare', () => {
  const combos = browserForwardCombos(bindingsOf(page, settings(), false), 'F9')
  expect(combos).toEqual(expect.arrayContaining(['Ctrl+Alt+C', 'Ctrl+Shift+K', 'F9']))
  expect(combos.some((combo) => ['Ctrl+K', 'Ctrl+=', 'Ctrl+PageDown'].includes(combo))).toBe(false)
})
