import { isMacPlatform } from '#pages/kit/system'
import { isMouseCombo, type Modifier, normalizeCombo, splitCombo } from '#shared/window/keys'

// The system's global shortcuts have a notation of their own.

const ACCEL_KEYS: [key: string, accelerator: string][] = [
  ['ArrowUp', 'Up'],
  ['ArrowDown', 'Down'],
  ['ArrowLeft', 'Left'],
  ['ArrowRight', 'Right'],
  ['Escape', 'Esc'],
  ['Enter', 'Return'],
  ['NumEnter', 'numenter'],
  ['+', 'Plus'],
  ['Num.', 'numdec'],
  ...Array.from({ length: 10 }, (_, digit): [string, string] => [`Num${digit}`, `num${digit}`]),
]
const TO_KEY = new Map(ACCEL_KEYS)
const FROM_KEY = new Map(ACCEL_KEYS.map(([key, accelerator]) => [accelerator.toLowerCase(), key]))

const MAC_MODIFIERS: Record<Modifier, string> = { Ctrl: 'Control', Alt: 'Alt', Shift: 'Shift', Meta: 'Command' }
const MODIFIERS: Record<Modifier, string> = { Ctrl: 'CommandOrControl', Alt: 'Alt', Shift: 'Shift', Meta: 'Super' }

/** Empty for a mouse button: global shortcuts know keys only. */
export function toAccelerator(combo: string, mac = isMacPlatform()): string {
  const canonical = normalizeCombo(combo)
  if (!canonical || isMouseCombo(canonical)) return ''
  const { mods, key } = splitCombo(canonical)
  const names = mac ? MAC_MODIFIERS : MODIFIERS
  return [...mods.map((modifier) => names[modifier]), TO_KEY.get(key) ?? key].join('+')
}

const COMMAND_OR_CONTROL = /^\s*(?:commandorcontrol|cmdorctrl)\s*$/i

export function fromAccelerator(accelerator: string, mac = isMacPlatform()): string {
  if (!accelerator) return ''
  const modifiers = accelerator.split('+')
  const key = modifiers.pop() ?? ''
  const onMac = (name: string) => (mac && COMMAND_OR_CONTROL.test(name) ? 'Meta' : name)
  return normalizeCombo([...modifiers.map(onMac), FROM_KEY.get(key.trim().toLowerCase()) ?? key].join('+'))
}
