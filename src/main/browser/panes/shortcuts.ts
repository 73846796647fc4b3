import type { KeyPress } from '#desktop'
import { comboFromEvent, splitCombo } from '#shared/window/keys'

export type Shortcut =
  | 'reload'
  | 'reload-hard'
  | 'focus-url'
  | 'devtools'
  | 'pick'
  | 'stop'
  | 'back'
  | 'forward'
  | 'prev-tab'
  | 'next-tab'
  | 'reopen-tab'
  | 'new-tab'
  | 'close-tab'
  | 'tab-last'
  | 'find'
  | 'print'
  | 'zoom-in'
  | 'zoom-out'
  | 'zoom-reset'

/** By the held modifiers; then by the key's value in lower case, or by the physical key's name. */
const SHORTCUTS: Record<string, Record<string, Shortcut>> = {
  '': { f5: 'reload', f6: 'focus-url', f12: 'devtools', escape: 'stop' },
  Shift: { f5: 'reload-hard' },
  Alt: { arrowleft: 'back', arrowright: 'forward', d: 'focus-url' },
  CtrlShift: {
    r: 'reload-hard',
    i: 'devtools',
    tab: 'prev-tab',
    t: 'reopen-tab',
    KeyT: 'reopen-tab',
    c: 'pick',
    KeyC: 'pick',
  },
  Ctrl: {
    l: 'focus-url',
    r: 'reload',
    t: 'new-tab',
    w: 'close-tab',
    f: 'find',
    p: 'print',
    KeyL: 'focus-url',
    KeyR: 'reload',
    KeyT: 'new-tab',
    KeyW: 'close-tab',
    KeyF: 'find',
    KeyP: 'print',
    tab: 'next-tab',
    pagedown: 'next-tab',
    pageup: 'prev-tab',
    '=': 'zoom-in',
    '+': 'zoom-in',
    Equal: 'zoom-in',
    NumpadAdd: 'zoom-in',
    '-': 'zoom-out',
    Minus: 'zoom-out',
    NumpadSubtract: 'zoom-out',
    0: 'zoom-reset',
    Digit0: 'zoom-reset',
    Numpad0: 'zoom-reset',
  },
}

/**
 * Another Latin letter was typed, as Z in the place of W on a French keyboard, or the comma that Dvorak has there. Where letters of
 * other scripts are typed, the place says which one is meant, also with a sign: the Hebrew layout has an apostrophe there.
 */
const isOther = (key: string, code: string) => /^[a-z,]$/i.test(key) && code.startsWith('Key')

/** A number is the place of a tab, from 0. */
export function shortcutFor({ key, code, ctrl, meta, alt, shift }: KeyPress): Shortcut | number | undefined {
  const held = `${ctrl || meta ? 'Ctrl' : ''}${alt ? 'Alt' : ''}${shift ? 'Shift' : ''}`
  const digit = held === 'Ctrl' ? /^Digit([1-9])$/.exec(code || `Digit${key}`)?.[1] : undefined
  if (digit) return digit === '9' ? 'tab-last' : Number(digit) - 1
  const table = SHORTCUTS[held]
  return table?.[key.toLowerCase()] ?? (isOther(key, code) ? undefined : table?.[code])
}

export const comboFromInput = ({ key, code, ctrl, alt, shift, meta }: KeyPress): string =>
  comboFromEvent({ key, code, ctrlKey: ctrl, altKey: alt, shiftKey: shift, metaKey: meta })

/**
 * AltGr comes as Ctrl with Alt. A Cyrillic letter is no such character: there Ctrl with Alt is a hotkey. So it always is on a
 * Mac, which has no AltGr.
 */
export const isAltGrPrint = ({ key, code, ctrl, alt, meta }: KeyPress, system = process.platform): boolean =>
  system !== 'darwin' &&
  ctrl &&
  alt &&
  !meta &&
  /^(?:Key[A-Z]|Digit\d)$/.test(code) &&
  /^(?![A-Za-z\d])[\p{Script=Latin}\p{P}\p{S}\p{N}]$/u.test(key)

const MODIFIER_KEYS = { Ctrl: /^Control/, Alt: /^Alt/, Shift: /^Shift/, Meta: /^(?:Meta|OS)/ }

export function releasesHotkey(released: KeyPress, combo: string): boolean {
  const { mods, key } = splitCombo(combo)
  const isModifier = mods.some(
    (name) => MODIFIER_KEYS[name].test(released.key) || MODIFIER_KEYS[name].test(released.code),
  )
  return isModifier || splitCombo(comboFromInput(released)).key === key
}
