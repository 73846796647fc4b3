// A combination is text: modifiers in one order, then one key, joined by "+". Equal texts are equal combinations.

const MOD_ORDER = ['Ctrl', 'Alt', 'Shift', 'Meta'] as const
export type Modifier = (typeof MOD_ORDER)[number]

const NAMED_KEYS = [
  'Space',
  'Enter',
  'Tab',
  'Escape',
  'Backspace',
  'Delete',
  'Insert',
  'Home',
  'End',
  'PageUp',
  'PageDown',
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
  'PrintScreen',
  'Pause',
  'ContextMenu',
  'NumEnter',
]
const NAMED_SET = new Set(NAMED_KEYS)

const CODE_PUNCT = new Map([
  ['Minus', '-'],
  ['Equal', '='],
  ['BracketLeft', '['],
  ['BracketRight', ']'],
  ['Backslash', '\\'],
  ['IntlBackslash', '\\'],
  ['Semicolon', ';'],
  ['Quote', "'"],
  ['Comma', ','],
  ['Period', '.'],
  ['Slash', '/'],
  ['Backquote', '`'],
  ['NumpadAdd', 'Num+'],
  ['NumpadSubtract', 'Num-'],
  ['NumpadMultiply', 'Num*'],
  ['NumpadDivide', 'Num/'],
  ['NumpadDecimal', 'Num.'],
  ['NumpadEnter', 'NumEnter'],
])

const byAlias = <T extends string>(aliases: Record<T, string>): ReadonlyMap<string, T> =>
  new Map(
    Object.entries<string>(aliases).flatMap(([token, names]) => names.split(' ').map((name) => [name, token as T])),
  )

/** How people and other programs write keys, in lower case. */
const KEY_ALIASES = byAlias({
  Escape: 'esc escape',
  Enter: 'return enter',
  Space: 'space spacebar пробел',
  Tab: 'tab',
  Delete: 'del delete',
  Insert: 'ins insert',
  Backspace: 'backspace',
  Home: 'home',
  End: 'end',
  PageUp: 'pgup pageup',
  PageDown: 'pgdn pagedown',
  ArrowUp: 'up arrowup',
  ArrowDown: 'down arrowdown',
  ArrowLeft: 'left arrowleft',
  ArrowRight: 'right arrowright',
  PrintScreen: 'printscreen prtsc',
  Pause: 'pause',
  ContextMenu: 'contextmenu',
  '+': 'plus',
  NumEnter: 'numenter',
  MouseMiddle: 'mousemiddle',
  MouseBack: 'mouseback',
  MouseForward: 'mouseforward',
})

const MOD_ALIASES = byAlias<Modifier>({
  Ctrl: 'ctrl control ctl commandorcontrol cmdorctrl',
  Alt: 'alt option opt altgr',
  Shift: 'shift',
  Meta: 'meta cmd command super win',
})

const MODIFIER_CODE = /^(Control|Shift|Alt|Meta|OS)(?:Left|Right)?$/
const NO_KEY = new Set(['', 'Dead', 'Unidentified', 'Control', 'Shift', 'Alt', 'Meta', 'OS', 'AltGraph'])
const FUNCTION_KEY = /^F\d{1,2}$/

type Key = Record<'code' | 'key', string>

/** The physical key decides, so that combinations are the same on every keyboard layout. */
function keyFromEvent({ code, key }: Key): string {
  if (MODIFIER_CODE.test(code)) return ''
  const plain = /^(?:Key([A-Z])|Digit(\d)|Numpad(\d))$/.exec(code)
  if (plain) return plain[1] ?? plain[2] ?? `Num${plain[3]}`
  const punctuation = CODE_PUNCT.get(code)
  if (punctuation) return punctuation
  if (FUNCTION_KEY.test(code) || NAMED_SET.has(code)) return code
  if (!key || NO_KEY.has(key)) return ''
  if (isOneCharacter(key)) return key.toUpperCase()
  if (FUNCTION_KEY.test(key) || NAMED_SET.has(key)) return key
  return KEY_ALIASES.get(key.toLowerCase()) ?? ''
}

const isOneCharacter = (text: string): boolean => [...text].length === 1

type Modifiers = Record<'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey', boolean>

const withMods = ({ ctrlKey, altKey, shiftKey, metaKey }: Modifiers, key: string): string =>
  [ctrlKey && 'Ctrl', altKey && 'Alt', shiftKey && 'Shift', metaKey && 'Meta', key].filter(Boolean).join('+')

export function comboFromEvent(event: Key & Modifiers): string {
  const key = keyFromEvent(event)
  return key && withMods(event, key)
}

const MOUSE_BY_BUTTON = new Map([
  [1, 'MouseMiddle'],
  [3, 'MouseBack'],
  [4, 'MouseForward'],
])
/** More buttons than this no mouse reports. */
const LAST_MOUSE_BUTTON = 19

/** The primary and the secondary button belong to the views and never make a combination. */
function mouseButtonName(button: number): string {
  const isExtra = Number.isInteger(button) && button > 4 && button <= LAST_MOUSE_BUTTON
  return MOUSE_BY_BUTTON.get(button) ?? (isExtra ? `Mouse${button + 1}` : '')
}

export function comboFromMouse(event: { button: number } & Modifiers): string {
  const key = mouseButtonName(event.button)
  return key && withMods(event, key)
}

function normalizeKeyToken(written: string): string {
  const token = written.trim()
  // Splitting at "+" leaves nothing of the plus key.
  if (token === '') return '+'
  const alias = KEY_ALIASES.get(token.toLowerCase())
  if (alias) return alias
  if (isOneCharacter(token)) return token.toUpperCase()
  const numbered = /^(?:(f)(\d{1,2})|(mouse)(\d+)|(num)([\d+\-*/.]))$/i.exec(token)
  if (numbered) {
    const [, f, fNumber, mouse, button, , digit] = numbered
    return f ? `F${fNumber}` : mouse ? `Mouse${button}` : `Num${digit}`
  }
  return NAMED_KEYS.find((name) => name.toLowerCase() === token.toLowerCase()) ?? token
}

/** Every "+" but the one in the name of the keypad's plus key. */
const BETWEEN_TOKENS = /(?<!num)\+/i

/** Any accepted way to write a combination in, the canonical one out; empty when it has no key. */
export function normalizeCombo(combo: string): string {
  if (!combo) return ''
  const modifiers = new Set<Modifier>()
  let key = ''
  for (const piece of combo.split(BETWEEN_TOKENS)) {
    const modifier = MOD_ALIASES.get(piece.trim().toLowerCase())
    if (modifier) modifiers.add(modifier)
    else key = normalizeKeyToken(piece)
  }
  return key && [...MOD_ORDER.filter((modifier) => modifiers.has(modifier)), key].join('+')
}

/** Takes a canonical combination apart. */
export function splitCombo(combo: string): { mods: Modifier[]; key: string } {
  const mods: Modifier[] = []
  let key = combo
  for (const modifier of MOD_ORDER) {
    if (!key.startsWith(`${modifier}+`)) continue
    mods.push(modifier)
    key = key.slice(modifier.length + 1)
  }
  return { mods, key }
}

/** Whether letting go of this key or mouse button ends a combination that is held. */
export function endsCombo(released: Key | { button: number }, combo: string): boolean {
  if (!combo) return false
  const { mods, key } = splitCombo(combo)
  if ('button' in released) return mouseButtonName(released.button) === key
  const [, name] = MODIFIER_CODE.exec(released.code) ?? []
  if (name) return mods.includes(MOD_ALIASES.get(name.toLowerCase()) ?? 'Meta')
  return keyFromEvent(released) === key
}

const canonicalParts = (combo: string) => splitCombo(normalizeCombo(combo))

export const isMouseCombo = (combo: string): boolean => canonicalParts(combo).key.startsWith('Mouse')

export const hasCommandModifier = (combo: string): boolean =>
  canonicalParts(combo).mods.some((modifier) => modifier !== 'Shift')

const TYPING_KEYS = new Set(['Space', 'Enter', 'Tab', 'Backspace'])

/** Whether a text field wants the key for itself. */
export function isTypingKey(combo: string): boolean {
  const { key } = canonicalParts(combo)
  return isOneCharacter(key) || TYPING_KEYS.has(key)
}

/** Defaults are written for Windows and Linux; on macOS a plain Ctrl becomes Command. */
export function platformDefault(combo: string, mac = false): string {
  const canonical = normalizeCombo(combo)
  if (!mac || !canonical) return combo
  const { mods, key } = splitCombo(canonical)
  const modifiers = mods.join('+')
  if (modifiers !== 'Ctrl' && modifiers !== 'Ctrl+Shift') return canonical
  return normalizeCombo([...mods.map((modifier) => (modifier === 'Ctrl' ? 'Meta' : modifier)), key].join('+'))
}
