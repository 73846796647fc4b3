/** A word of the user's voice vocabulary: how it is written and how it may be heard. */
export interface VoiceTerm {
  id: string
  text: string
  aliases: string[]
  /** Absent: the term counts in every workspace. */
  workspaceId?: string
  enabled: boolean
}

export const MAX_VOICE_TERMS = 300
export const MAX_VOICE_ALIASES = 12
const MAX_TERM_LENGTH = 120

const DEFAULT_VOICE_TERMS: readonly VoiceTerm[] = [
  { id: 'yelto', text: 'YeltoCode', aliases: ['елто код', 'ельто код', 'йелто код'], enabled: true },
  {
    id: 'yelto-site',
    text: 'yeltocode.ru',
    aliases: [
      'yeltocode ru',
      'yelto code ru',
      'yeltocode dot ru',
      'yelto code dot ru',
      'елтокод ру',
      'елто код ру',
      'елто код точка ру',
      'ельто код ру',
      'ельто код точка ру',
    ],
    enabled: true,
  },
  { id: 'claude-code', text: 'Claude Code', aliases: ['клод код', 'клауд код', 'clod code'], enabled: true },
  { id: 'codex', text: 'Codex', aliases: ['кодекс'], enabled: true },
]

/** Control characters become spaces, white space runs join: what is left fits a recogniser's hint. */
export function cleanVoiceText(value: unknown): string {
  if (typeof value !== 'string') return ''
  return value
    .replace(/[\u0000-\u001f\u007f-\u009f]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, MAX_TERM_LENGTH)
    .trimEnd()
}

/** Equal for texts that sound alike: a recogniser is sure neither of letter case nor of "ё". */
export const voiceTermKey = (text: string): string => text.normalize('NFKC').toLowerCase().replaceAll('ё', 'е')

/** A term as a regular expression that matches just this text. */
export const escapeRegExp = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/** The terms that count in a workspace, its own first. */
export function scopedVoiceTerms(terms: readonly VoiceTerm[], workspaceId?: string): VoiceTerm[] {
  const enabled = terms.filter((term) => term.enabled)
  const own = enabled.filter((term) => term.workspaceId && term.workspaceId === workspaceId)
  return [...own, ...enabled.filter((term) => !term.workspaceId)]
}

export function normalizeVoiceTerms(value: unknown): VoiceTerm[] {
  if (!Array.isArray(value)) return DEFAULT_VOICE_TERMS.map((term) => ({ ...term, aliases: [...term.aliases] }))
  const terms = new Map<string, VoiceTerm>()
  for (const [index, item] of value.slice(0, MAX_VOICE_TERMS).entries()) {
    if (typeof item !== 'object' || item === null) continue
    const raw = item as Partial<Record<keyof VoiceTerm, unknown>>
    const text = cleanVoiceText(raw.text)
    const id = cleanVoiceText(raw.id) || `term-${index}`
    if (!text || terms.has(id)) continue
    const aliases = Array.isArray(raw.aliases) ? raw.aliases.map(cleanVoiceText).filter(Boolean) : []
    const workspaceId = cleanVoiceText(raw.workspaceId)
    terms.set(id, {
      id,
      text,
      aliases: [...new Set(aliases)].slice(0, MAX_VOICE_ALIASES),
      ...(workspaceId && { workspaceId }),
      enabled: raw.enabled !== false,
    })
  }
  return [...terms.values()]
}
