// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import {
  comboFromEvent,
  comboFromMouse,
  comboHint,
  formatCombo,
  fromAccelerator,
  hasCommandModifier,
  hotkeyConflicts,
  hotkeyFor,
  isAltGrText,
  isHotkeyCustom,
  isTypingKey,
  normalizeCombo,
  platformDefault,
  resolveHotkeyMap,
  toAccelerator,
  watchKeyboardLayout,
} from './index.ts'

const press = (code: string, key: string, held: KeyboardEventInit = {}) =>
  new KeyboardEvent('keydown', { code, key, ...held })
const ctrl = { ctrlKey: true }
const ctrlAlt = { ctrlKey: true, altKey: true }
const settings = (hotkeys: Record<string, string> = {}, hotkeysEnabled = true) => ({ hotkeys, hotkeysEnabled })

test('Ctrl+K opens the palette on a Russian layout', () => {
  const combo = comboFromEvent(press('KeyK', 'л', ctrl))
  expect(resolveHotkeyMap(settings(), false, false).get(combo)?.id).toBe('palette')
})

test.each([
  ['KeyC', 'с', ctrlAlt, 'Ctrl+Alt+C'],
  ['', 'ж', ctrl, 'Ctrl+Ж'],
  ['Numpad5', '5', {}, 'Num5'],
  ['NumpadEnter', 'Enter', {}, 'NumEnter'],
  ['Enter', 'Enter', {}, 'Enter'],
  ['Equal', '+', { ctrlKey: true, shiftKey: true }, 'Ctrl+Shift+='],
  ['ControlLeft', 'Control', ctrl, ''],
  ['', 'AltGraph', {}, ''],
  ['', 'Dead', {}, ''],
  ['', 'Esc', {}, 'Escape'],
  ['', 'constructor', {}, ''],
])('the key "%s" that types "%s" with %j is "%s"', (code, key, held, combo) => {
  expect(comboFromEvent(press(code, key, held))).toBe(combo)
})

test("an action can be put on the keypad's plus key", () => {
  const combo = comboFromEvent(press('NumpadAdd', '+', ctrl))
  expect(resolveHotkeyMap(settings({ 'font-bigger': combo }), false, false).get(combo)?.id).toBe('font-bigger')
  expect(fromAccelerator(toAccelerator(combo, false), false)).toBe('Ctrl+Num+')
})

test('mouse buttons but the primary and the secondary one make combinations', () => {
  const buttons = [0, 1, 2, 3, 4, 5, 19, 20, -1].map((button) =>
    comboFromMouse(new MouseEvent('mousedown', { button })),
  )
  expect(buttons).toEqual(['', 'MouseMiddle', '', 'MouseBack', 'MouseForward', 'Mouse6', 'Mouse20', '', ''])
})

test.each([
  ['Ctrl+Plus', 'Ctrl++'],
  ['Ctrl++', 'Ctrl++'],
  ['Ctrl+', 'Ctrl++'],
  ['ctrl+num+', 'Ctrl+Num+'],
  ['Ctrl+Shift', ''],
  ['', ''],
  [' ctrl + alt + c', 'Ctrl+Alt+C'],
  ['meta+shift+ctrl+alt+x', 'Ctrl+Alt+Shift+Meta+X'],
  ['A+B', 'B'],
  ['Cmd+Option+Left', 'Alt+Meta+ArrowLeft'],
  ['CmdOrCtrl+K', 'Ctrl+K'],
  ['f5', 'F5'],
  ['num.', 'Num.'],
  ['mouse12', 'Mouse12'],
  ['пробел', 'Space'],
  ['Ctrl+constructor', 'Ctrl+constructor'],
])('"%s" is written "%s"', (written, combo) => {
  expect(normalizeCombo(written)).toBe(combo)
})

test('a text field keeps what types', () => {
  expect(['A', 'Shift+Space', 'F5', ''].map(isTypingKey)).toEqual([true, true, false, false])
  expect(['Shift+A', 'Alt+A', 'Shift+Meta+A', ''].map(hasCommandModifier)).toEqual([false, true, true, false])
})

test.each([
  ['Ctrl+Alt+ArrowRight', 'Ctrl+Alt+→', '⌃⌥→'],
  ['Ctrl+Shift+Space', 'Ctrl+Shift+Пробел', '⌃⇧Space'],
  ['Ctrl+MouseBack', 'Ctrl+Мышь 4 (назад)', '⌃ Мышь 4 (назад)'],
  ['Mouse7', 'Мышь 7', 'Мышь 7'],
  ['', '', ''],
])('%s is shown as %s, on macOS as %s', (combo, elsewhere, mac) => {
  expect([formatCombo(combo, false), formatCombo(combo, true)]).toEqual([elsewhere, mac])
})

test('on macOS a plain Ctrl of a default becomes Command', () => {
  const defaults = ['Ctrl+K', 'Ctrl+Shift+4', 'Ctrl+Alt+C', 'Ctrl+Alt+Shift+R']
  expect(defaults.map((combo) => platformDefault(combo, true))).toEqual([
    'Meta+K',
    'Shift+Meta+4',
    'Ctrl+Alt+C',
    'Ctrl+Alt+Shift+R',
  ])
  expect([comboHint('Ctrl+L', true), comboHint('Alt+ArrowLeft', true), comboHint('Ctrl+L', false)]).toEqual([
    '⌘L',
    '⌥←',
    'Ctrl+L',
  ])
})

test.each([
  ['Ctrl+Shift+4', 'CommandOrControl+Shift+4', false],
  ['Shift+Meta+4', 'Shift+Command+4', true],
  ['Ctrl+ArrowUp', 'Control+Up', true],
  ['Alt+Num.', 'Alt+numdec', false],
  ['Ctrl++', 'CommandOrControl+Plus', false],
])('%s is the global shortcut %s and back (macOS: %s)', (combo, accelerator, mac) => {
  expect([toAccelerator(combo, mac), fromAccelerator(accelerator, mac)]).toEqual([accelerator, combo])
})

test('a mouse button is no global shortcut; CommandOrControl is Command on macOS', () => {
  expect(toAccelerator('Ctrl+MouseBack', false)).toBe('')
  expect(fromAccelerator('CommandOrControl+Shift+4', true)).toBe('Shift+Meta+4')
})

test('what AltGr types runs nothing, as far as the layout tells', async () => {
  const typed = (code: string, key: string, { shiftKey = false, altGraph = false, mac = false } = {}) =>
    isAltGrText({ ...ctrlAlt, metaKey: false, shiftKey, code, key, getModifierState: () => altGraph }, mac)
  expect(typed('KeyQ', '@')).toBe(false)
  const layout = new Map([
    ['KeyQ', 'q'],
    ['KeyC', 'c'],
  ])
  vi.stubGlobal('navigator', { keyboard: { getLayoutMap: async () => layout } })
  watchKeyboardLayout()
  await Promise.resolve()
  expect(typed('KeyQ', '@')).toBe(true)
  expect(typed('KeyC', 'C')).toBe(false)
  // A browser tells of the Latin layout while the Russian one is in use.
  expect(typed('KeyC', 'с')).toBe(false)
  expect(typed('KeyQ', '@', { shiftKey: true })).toBe(false)
  expect(typed('KeyC', 'c', { altGraph: true })).toBe(true)
  expect(typed('KeyC', 'ç', { mac: true })).toBe(false)
})

test.each([false, true])('no two defaults clash (macOS: %s)', (mac) => {
  expect(resolveHotkeyMap(settings(), false, mac).size).toBe(38)
  expect(resolveHotkeyMap(settings(), true, mac).size).toBe(27)
  expect(resolveHotkeyMap(settings({}, false), false, mac).size).toBe(0)
  expect(hotkeyConflicts(settings(), mac).size).toBe(0)
})

test('the own combination holds; of two actions that share one, the earlier runs', () => {
  const own = settings({ palette: 'alt+ctrl+c', 'ws-next': '', 'voice-ptt': 'Ctrl+Alt+C', sidebar: 'ctrl+alt+0' })
  const map = resolveHotkeyMap(own, false, false)
  expect(map.get('Ctrl+Alt+C')?.id).toBe('new-claude')
  expect([map.has('Ctrl+K'), map.has('Ctrl+PageDown')]).toEqual([false, false])
  expect([...hotkeyConflicts(own, false)]).toEqual([['Ctrl+Alt+C', ['new-claude', 'palette', 'voice-ptt']]])
  const custom = ['palette', 'ws-next', 'sidebar', 'settings', 'constructor']
  expect(custom.map((id) => isHotkeyCustom(own, id, false))).toEqual([true, true, false, false, false])
  expect(['ws-next', 'settings', 'constructor'].map((id) => hotkeyFor(own, id, true))).toEqual(['', 'Meta+,', ''])
})
