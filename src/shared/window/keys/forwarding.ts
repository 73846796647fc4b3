import { splitCombo } from './combo.ts'

/**
 * Whether a hotkey of the application works while a web page has the keyboard. A page keeps its plain Ctrl shortcuts,
 * even those that the application has too. `ptt`: the combination of push-to-talk.
 */
export function forwardsToApp(combo: string, registered: { has(combo: string): boolean }, ptt: string): boolean {
  if (!combo) return false
  if (combo === ptt) return true
  const { mods, key } = splitCombo(combo)
  const command = mods.includes('Ctrl') || mods.includes('Meta')
  return registered.has(combo) && command && (mods.includes('Alt') || (key === 'K' && mods.includes('Shift')))
}
