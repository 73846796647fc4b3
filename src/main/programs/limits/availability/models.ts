/** Vendors name some families in their limits by what was planned for them. */
const FAMILIES: Readonly<Record<string, string>> = { overageincluded: 'fable' }

const plain = (name: string): string => name.toLowerCase().replace(/[^a-z0-9]/g, '')

/** Whether a limit named "Opus" or "GPT-5.3-Codex-Spark" is one of this model, as "claude-opus-5-6[1m]" or "opus". */
export function isOfModel(limit: string, model: string): boolean {
  const name = plain(limit)
  return name !== '' && plain(model).includes(FAMILIES[name] ?? name)
}
