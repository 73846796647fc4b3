import { type Modifier, normalizeCombo, splitCombo } from '#shared/window/keys'

/** Neighbours on the keyboard have neighbouring numbers: the first key's, then the keys. */
const ROWS: [first: number, keys: string][] = [
  [9, 'Escape 1 2 3 4 5 6 7 8 9 0 - = Backspace Tab Q W E R T Y U I O P [ ] Enter'],
  [38, "A S D F G H J K L ; ' `"],
  [51, '\\ Z X C V B N M , . /'],
  [63, 'Num*'],
  [65, 'Space'],
  [67, 'F1 F2 F3 F4 F5 F6 F7 F8 F9 F10'],
  [79, 'Num7 Num8 Num9 Num- Num4 Num5 Num6 Num+ Num1 Num2 Num3 Num0 Num.'],
  [91, 'numdec'],
  [95, 'F11 F12'],
  [104, 'NumEnter'],
  [106, 'Num/ PrintScreen'],
  [110, 'Home ArrowUp PageUp ArrowLeft ArrowRight End ArrowDown PageDown Insert Delete'],
  [127, 'Pause'],
  [135, 'ContextMenu'],
  [191, 'F13 F14 F15 F16 F17 F18 F19 F20 F21 F22 F23 F24'],
]
const KEY_CODES = new Map(ROWS.flatMap(([first, keys]) => keys.split(' ').map((key, at) => [key, first + at])))

/** Bits of the state of a key event. */
const MODIFIER_BITS: Record<Modifier, number> = { Shift: 1, Ctrl: 1 << 2, Alt: 1 << 3, Meta: 1 << 6 }

export interface XKey {
  code: number
  modifiers: number
}

/**
 * The physical key that the accelerator means: as in the window, its place on the keyboard counts, not the letter that
 * the present layout gives it. Undefined for what no keyboard has.
 */
export function keyOfAccelerator(accelerator: string): XKey | undefined {
  const { mods, key } = splitCombo(normalizeCombo(accelerator))
  const code = KEY_CODES.get(key)
  if (code === undefined) return
  return { code, modifiers: mods.reduce((bits, modifier) => bits | MODIFIER_BITS[modifier], 0) }
}
