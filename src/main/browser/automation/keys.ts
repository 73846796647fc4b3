import { BrowserCommandError } from './types.ts'

const MODIFIERS = new Map(
  Object.entries({
    alt: 1,
    option: 1,
    control: 2,
    ctrl: 2,
    meta: 4,
    command: 4,
    cmd: 4,
    shift: 8,
  }),
)
const [CONTROL, META, SHIFT] = [2, 4, 8]
const ALL_MODIFIERS = 15

/** With the numbers that old pages still ask for. */
const NAMED: Record<string, { code?: string; number: number; text?: string }> = {
  Enter: { number: 13, text: '\r' },
  Tab: { number: 9 },
  Escape: { number: 27 },
  Backspace: { number: 8 },
  Delete: { number: 46 },
  Insert: { number: 45 },
  ArrowLeft: { number: 37 },
  ArrowUp: { number: 38 },
  ArrowRight: { number: 39 },
  ArrowDown: { number: 40 },
  Home: { number: 36 },
  End: { number: 35 },
  PageUp: { number: 33 },
  PageDown: { number: 34 },
  ' ': { code: 'Space', number: 32, text: ' ' },
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, { number: 112 + index }])),
}
const NAMES = new Map([
  ...Object.keys(NAMED).map((name) => [name.toLowerCase(), name] as const),
  ['esc', 'Escape'],
  ['return', 'Enter'],
  ['space', ' '],
  ['del', 'Delete'],
  ['up', 'ArrowUp'],
  ['down', 'ArrowDown'],
  ['left', 'ArrowLeft'],
  ['right', 'ArrowRight'],
])

export interface KeyStroke {
  key: string
  code: string
  windowsVirtualKeyCode: number
  /** What the key writes; nothing for a key that only acts. */
  text?: string
  modifiers: number
}

/** "Enter", "a", "Control+A", "Shift+Tab". `modifiers` are held too. */
export function keyStroke(wanted: string, modifiers = 0): KeyStroke {
  // A plus sign may be the key itself.
  const parts = wanted.length > 1 ? wanted.split(/\+(?=.)/) : [wanted]
  const typed = parts.pop() ?? ''
  const bits = parts.map((part) => MODIFIERS.get(part.trim().toLowerCase()) ?? Number.NaN)
  const name = NAMES.get(typed.toLowerCase())
  const isSound = [...bits, modifiers].every((bit) => bit >= 0 && bit <= ALL_MODIFIERS)
  if (!isSound || (!name && [...typed].length !== 1))
    throw new BrowserCommandError(
      'bad_key',
      `нет клавиши «${wanted.slice(0, 40)}» — например Enter, Tab, ArrowDown, a, Control+A`,
    )

  const held = bits.reduce((sum, bit) => sum | bit, modifiers)
  /** With another modifier than Shift a key writes nothing. */
  const written = (text?: string) => (held & ~SHIFT ? undefined : text)
  if (name) {
    const { code = name, number, text } = NAMED[name]!
    return { key: name, code, windowsVirtualKeyCode: number, text: written(text), modifiers: held }
  }
  const isLetter = /^[a-z]$/i.test(typed)
  const isDigit = /^\d$/.test(typed)
  const key = isLetter && held & SHIFT ? typed.toUpperCase() : typed
  return {
    key,
    code: isLetter ? `Key${typed.toUpperCase()}` : isDigit ? `Digit${typed}` : '',
    windowsVirtualKeyCode: isLetter || isDigit ? typed.toUpperCase().charCodeAt(0) : 0,
    text: written(key),
    modifiers: held,
  }
}

/** What is selected goes to the clipboard. */
export const copies = ({ key, modifiers }: KeyStroke): boolean =>
  modifiers & (CONTROL | META) ? /^(?:c|x|insert)$/i.test(key) : key === 'Delete' && (modifiers & SHIFT) !== 0
