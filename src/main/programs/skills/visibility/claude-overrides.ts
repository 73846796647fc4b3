// Claude Code keeps its switches in `skillOverrides` of a settings file, by the names of the skills' folders.
import { isRecord } from '#shared/base'

type Overrides = Record<string, unknown>

function parseClaudeSettings(text: string): Record<string, unknown> {
  const plain = text.replace(/^\uFEFF/, '')
  const settings: unknown = plain.trim() ? JSON.parse(plain) : {}
  if (!isRecord(settings)) throw new Error('Настройки Claude должны быть JSON-объектом.')
  return settings
}

function overridesIn({ skillOverrides = {} }: Record<string, unknown>): Overrides {
  if (!isRecord(skillOverrides)) throw new Error('Поле skillOverrides в настройках Claude повреждено.')
  return skillOverrides
}

/** What the text of a settings file says of skills: "off" hides one, and anything else means on. */
export const claudeOverrides = (text: string): Overrides => overridesIn(parseClaudeSettings(text))

/** The text of a settings file with the skill switched on or off, or without a word of it. */
export function setClaudeEnabled(text: string, slug: string, enabled: boolean | undefined): string {
  const settings = parseClaudeSettings(text)
  const { [slug]: present, ...others } = overridesIn(settings)
  const wanted = enabled === undefined ? undefined : enabled ? 'on' : 'off'
  if (present === wanted) return text
  const skillOverrides = wanted ? { ...overridesIn(settings), [slug]: wanted } : others
  const { skillOverrides: _old, ...rest } = settings
  const next = Object.keys(skillOverrides).length > 0 ? { ...settings, skillOverrides } : rest
  return `${JSON.stringify(next, null, 2)}\n`
}
