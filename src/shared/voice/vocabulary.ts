import { cleanVoiceText, escapeRegExp, type VoiceTerm, voiceTermKey } from '#shared/programs/settings'

const MAX_CONTEXT_TERMS = 20
const MAX_HINTS = 40
/** A recogniser takes only a short prompt, and counts it in tokens: Cyrillic letters cost as much as they have bytes. */
const MAX_HINT_BYTES = 480

const bytesOf = (text: string) => new TextEncoder().encode(text).length

/** Names that a recogniser should expect, the user's own first. */
export function voiceHints(terms: readonly VoiceTerm[], context: readonly string[]): string[] {
  const hints = new Map<string, string>()
  let room = MAX_HINT_BYTES
  for (const given of [...terms.map(({ text }) => text), ...context.slice(0, MAX_CONTEXT_TERMS)]) {
    const hint = cleanVoiceText(given)
    const key = voiceTermKey(hint)
    const bytes = bytesOf(hint)
    if (!hint || hints.has(key) || bytes > room) continue
    if (hints.size === MAX_HINTS) break
    hints.set(key, hint)
    room -= bytes
  }
  return [...hints.values()]
}

/** Finds the alias as whole words, however the recogniser wrote "ё" and the gaps between them. */
const aliasPattern = (alias: string): string =>
  alias
    .split(/[\s-]+/)
    .map((word) => escapeRegExp(word).replace(/[её]/giu, '[её]'))
    .join('[\\s-]+')

/** Writes the user's names as he does, where the recogniser heard one of their aliases. */
export function createCorrector(terms: readonly VoiceTerm[]): (text: string) => string {
  const aliases = terms
    .flatMap(({ text, aliases }) => aliases.map((alias) => ({ alias, text })))
    // "елто код ру" before "елто код", which is in it.
    .sort((one, other) => other.alias.length - one.alias.length)
  if (aliases.length === 0) return (text) => text
  const groups = aliases.map(({ alias }) => `(${aliasPattern(alias)})`).join('|')
  const pattern = new RegExp(`(?<![\\p{L}\\p{N}])(?:${groups})(?![\\p{L}\\p{N}])`, 'giu')
  return (text) =>
    text.replace(pattern, (heard, ...found) => aliases[found.findIndex((group) => group !== undefined)]?.text ?? heard)
}
