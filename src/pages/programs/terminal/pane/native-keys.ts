// The widget has no sequence for some keys, and one of its own for others. Programs get what other terminals send.

/** The characters that non-Latin layouts hide, by the key's place: bare and with Shift. */
const LATIN_KEYS: Readonly<Record<string, string>> = {
  Backquote: '`~',
  BracketLeft: '[{',
  BracketRight: ']}',
  Backslash: '\\|',
  Semicolon: ';:',
  Quote: '\'"',
  Comma: ',<',
  Period: '.>',
  Slash: '/?',
}
/** Below the letters only these have a control character: the digits since terminals without brackets. */
const CONTROLS: Readonly<Record<string, string>> = {
  2: '\x00',
  3: '\x1b',
  4: '\x1c',
  5: '\x1d',
  6: '\x1e',
  7: '\x1f',
  8: '\x7f',
  '/': '\x1f',
  '?': '\x7f',
}
const ARROWS: Readonly<Record<string, string>> = { ArrowUp: 'A', ArrowDown: 'B', ArrowRight: 'C', ArrowLeft: 'D' }
const PAGE_KEYS: Readonly<Record<string, number>> = { Insert: 2, PageUp: 5, PageDown: 6 }

function latinCharacter({ key, code, shiftKey }: KeyboardEvent): string | undefined {
  if (/^[!-~]$/.test(key)) return key
  if ([...key].length !== 1) return
  return /^Key([A-Z])$/.exec(code)?.[1] ?? LATIN_KEYS[code]?.[shiftKey ? 1 : 0]
}

const controlOf = (character: string): string =>
  CONTROLS[character] ?? (character >= '@' ? String.fromCharCode(character.charCodeAt(0) & 0x1f) : character)

/** The sequence of a key where the widget's own isn't that of other terminals. */
export function nativeSequence(event: KeyboardEvent, mac: boolean): string | undefined {
  const { key, ctrlKey, altKey, shiftKey, metaKey } = event
  // AltGr types characters, and on Windows it comes as Ctrl and Alt.
  if ((!ctrlKey && !altKey) || metaKey || event.getModifierState('AltGraph')) return
  const modifiers = 1 + (shiftKey ? 1 : 0) + (altKey ? 2 : 0) + (ctrlKey ? 4 : 0)
  const arrow = ARROWS[key]
  // On a Mac these jump by words everywhere, and the widget sends that.
  if (arrow) return altKey && !mac ? `\x1b[1;${modifiers}${arrow}` : undefined
  const pageKey = PAGE_KEYS[key]
  if (pageKey) return shiftKey ? undefined : `\x1b[${pageKey};${modifiers}~`
  const character = ctrlKey && latinCharacter(event)
  return character ? (altKey ? '\x1b' : '') + controlOf(character) : undefined
}
