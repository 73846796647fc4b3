// @vitest-environment happy-dom

import { beforeEach, expect, test, vi } from 'vitest'
import { resolveHotkeyMap, setHotkeyCapture } from '#pages/kit/hotkeys'
import { browserForwardCombos } from '#pages/model/actions'
import { useChromeStore } from '#pages/model/modes'
import { joinParts } from '#pages/model/parts'
import { type AppSettings, defaults } from '#shared/programs/settings'
import { listenForHotkeys, type TalkKey } from './hotkey-listener.ts'
import { palettePart } from './part.ts'

const talk = vi.hoisted(() => ({ isOn: false }))
vi.mock('#pages/voice', async (load) => ({
  ...(await load<object>()),
  pttBusy: () => talk.isOn,
  pttCancel() {
    talk.isOn = false
  },
}))

const page = joinParts([palettePart, { actions: { theme() {} } }])
const settings = (change: Partial<AppSettings> = {}) => ({ ...defaults, ...change })

beforeEach(() => useChromeStore.setState({ paletteOpen: false }))

const listen = (change: Partial<AppSettings> = {}, talk: TalkKey = { combo: '', mode: 'hold' }) =>
  listenForHotkeys(page, resolveHotkeyMap(settings(change)), talk)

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

test('a key that is still down types nothing once its modifiers are up', () => {
  const end = listen()
  press(CTRL_K)
  expect(press({ code: 'KeyK', key: 'л', repeat: true })).toBe(true)
  press({ code: 'KeyK', key: 'л' }, document.body, 'keyup')
  expect(press({ code: 'KeyK', key: 'л' })).toBe(false)
  press(CTRL_K)
  // Let go elsewhere, and held in a terminal later on.
  expect([false, true].map((repeat) => press({ code: 'KeyK', key: 'л', repeat }))).toEqual([false, false])
  end()
})

test('the Escape that ends a dictation does not stop the agent when it is held', () => {
  const end = listen()
  talk.isOn = true
  const pressEscape = (repeat = false) => press({ code: 'Escape', key: 'Escape', repeat })
  expect([pressEscape(), talk.isOn, pressEscape(true), pressEscape()]).toEqual([true, false, true, false])
  end()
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

test('a button that ran something pastes nothing when it is let go, whatever is held by then', () => {
  const end = listen({ hotkeys: { palette: 'Shift+MouseMiddle' } })
  const taken = (type: string, shiftKey: boolean) => {
    const event = new MouseEvent(type, { button: 1, shiftKey, bubbles: true, cancelable: true })
    document.body.dispatchEvent(event)
    return event.defaultPrevented
  }
  expect([taken('mousedown', true), taken('mouseup', false)]).toEqual([true, true])
  expect([taken('mousedown', false), taken('mouseup', false)]).toEqual([false, false])
  taken('mousedown', true)
  end()
  // As after each answer to a changed setting.
  const endAgain = listen()
  expect(taken('mouseup', false)).toBe(true)
  endAgain()
})

test('web pages give back only combinations that they can spare', () => {
  const combos = browserForwardCombos(resolveHotkeyMap(settings()), 'F9')
  expect(combos).toEqual(expect.arrayContaining(['Ctrl+Alt+C', 'Ctrl+Shift+K', 'F9']))
  expect(combos.some((combo) => ['Ctrl+K', 'Ctrl+=', 'Ctrl+PageDown'].includes(combo))).toBe(false)
})
