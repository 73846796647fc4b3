import { isMacPlatform } from '#pages/kit/system'
import { type Modifier, normalizeCombo, platformDefault, splitCombo } from '#shared/window/keys'

const ARROWS: [string, string][] = [
  ['ArrowUp', '↑'],
  ['ArrowDown', '↓'],
  ['ArrowLeft', '←'],
  ['ArrowRight', '→'],
]

const KEY_LABELS = new Map([
  ...ARROWS,
  ['Space', 'Пробел'],
  ['Escape', 'Esc'],
  ['Backspace', '⌫'],
  ['Delete', 'Del'],
  ['PageUp', 'PgUp'],
  ['PageDown', 'PgDn'],
  ['Insert', 'Ins'],
  ['NumEnter', 'Num Enter'],
])

const MAC_KEY_LABELS = new Map([
  ...ARROWS,
  ['Escape', '⎋'],
  ['Enter', '↩'],
  ['Backspace', '⌫'],
  ['Delete', '⌦'],
  ['PageUp', '⇞'],
  ['PageDown', '⇟'],
])

const MAC_MOD_SYMBOLS: Record<Modifier, string> = { Ctrl: '⌃', Alt: '⌥', Shift: '⇧', Meta: '⌘' }

const MOUSE_LABELS = new Map([
  ['MouseMiddle', 'Сред. кнопка мыши'],
  ['MouseBack', 'Мышь 4 (назад)'],
  ['MouseForward', 'Мышь 5 (вперёд)'],
])

const mouseLabel = (key: string): string | undefined =>
  MOUSE_LABELS.get(key) ?? (/^Mouse\d+$/.test(key) ? key.replace('Mouse', 'Мышь ') : undefined)

/** A combination as the user reads it. */
export function formatCombo(combo: string, mac = isMacPlatform()): string {
  const canonical = normalizeCombo(combo)
  if (!canonical) return ''
  const { mods, key } = splitCombo(canonical)
  const mouse = mouseLabel(key)
  if (!mac) return [...mods, KEY_LABELS.get(key) ?? mouse ?? key].join('+')
  const symbols = mods.map((modifier) => MAC_MOD_SYMBOLS[modifier]).join('')
  if (mouse) return symbols ? `${symbols} ${mouse}` : mouse
  return symbols + (MAC_KEY_LABELS.get(key) ?? key)
}

/** For combinations that are fixed: written for Windows and Linux, shown for this platform. */
export const comboHint = (combo: string, mac = isMacPlatform()): string => formatCombo(platformDefault(combo, mac), mac)
