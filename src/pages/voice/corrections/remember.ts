import { useSettingsStore } from '#pages/model/settings'
import { MAX_VOICE_ALIASES, MAX_VOICE_TERMS, voiceTermKey } from '#shared/programs/settings'
import type { Correction } from './changed-words.ts'

/** Puts the name into the vocabulary, or what was heard beside the name that is there. Throws when there is no room. */
export function rememberCorrection({ from, to }: Correction, workspaceId: string | undefined): void {
  const { settings, update } = useSettingsStore.getState()
  const terms = settings.voiceVocabulary
  const known = terms.find((term) => term.workspaceId === workspaceId && voiceTermKey(term.text) === voiceTermKey(to))
  if (!known) {
    if (terms.length >= MAX_VOICE_TERMS) throw new Error('В словаре уже 300 названий. Удалите ненужные.')
    const term = {
      id: crypto.randomUUID(),
      text: to,
      aliases: [from],
      enabled: true,
      ...(workspaceId && { workspaceId }),
    }
    update({ voiceVocabulary: [...terms, term] })
    return
  }
  const isKnown = known.aliases.some((alias) => voiceTermKey(alias) === voiceTermKey(from))
  if (!isKnown && known.aliases.length >= MAX_VOICE_ALIASES)
    throw new Error('У названия уже 12 вариантов. Отредактируйте его в словаре.')
  const changed = { ...known, enabled: true, aliases: isKnown ? known.aliases : [...known.aliases, from] }
  update({ voiceVocabulary: terms.map((term) => (term === known ? changed : term)) })
}
