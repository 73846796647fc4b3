import { defaultModel, isModelName, type ModelOption, type ModelProvider } from '#shared/programs/harness'

type Entry = Readonly<Record<string, unknown>>

/** The names of the fields that we show, in each program's list. */
const FIELDS = {
  claude: { value: ['value'], label: ['displayName', 'label'] },
  codex: { value: ['model', 'id'], label: ['displayName'] },
} as const satisfies Record<ModelProvider, { value: readonly string[]; label: readonly string[] }>

const firstText = (entry: Entry, fields: readonly string[]): string | undefined =>
  fields.map((field) => entry[field]).find((value): value is string => typeof value === 'string' && value !== '')

/** A program's own list as our pickers take it; throws when it offers nothing. */
export function normalizeModels(provider: ModelProvider, entries: unknown): ModelOption[] {
  if (!Array.isArray(entries)) throw new Error('CLI не вернул список моделей')
  const options = new Map([['', defaultModel(provider)]])
  for (const entry of entries as (Entry | null)[]) {
    if (typeof entry !== 'object' || entry === null || entry.hidden === true) continue
    const value = firstText(entry, FIELDS[provider].value)
    if (!isModelName(value) || options.has(value)) continue
    const label = firstText(entry, FIELDS[provider].label) ?? value
    options.set(value, { value, label, title: firstText(entry, ['description']) ?? label })
  }
  if (options.size === 1) throw new Error('CLI вернул пустой список моделей')
  return [...options.values()]
}
