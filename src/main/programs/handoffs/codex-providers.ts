import { codexSessionProvider, modelProviderOf } from '#main/programs/sessions'
import { objectOrEmpty, onlyTexts } from '#shared/base'
import { atomicJsonFile } from '#shared/platform'

/** By home. */
type Providers = Record<string, string[]>

const normalize = (value: unknown): Providers =>
  Object.fromEntries(Object.entries(objectOrEmpty(value)).map(([home, names]) => [home, onlyTexts(names)]))

/**
 * The model providers with which the user has set up Codex so far. Codex goes on in a session only with the one that it was
 * begun with, and would wait without a word once `config.toml` or the user's `command` names another. A provider that was never
 * named there comes from an alias, and is still the session's.
 */
export function createCodexProviders(path: string, command: () => string) {
  const file = atomicJsonFile<Providers>(path, { fallback: () => ({}), normalize, backup: false })
  let known: Providers | undefined

  /** Notes the present one; nothing where the settings can't be read, of which Codex itself tells. */
  async function present(home: string): Promise<string | undefined> {
    let provider: string
    try {
      provider = modelProviderOf(command(), home)
    } catch {
      return undefined
    }
    known ??= file.loadSync()
    const before = known[home] ?? []
    if (!before.includes(provider)) {
      known = { ...known, [home]: [...before, provider] }
      await file.keep(known)
    }
    return provider
  }

  return {
    present,
    /** The user has replaced the provider of this session. */
    async hasLeft(session: string, home: string): Promise<boolean> {
      const provider = await present(home)
      try {
        const begun = codexSessionProvider(session)
        return provider !== undefined && begun !== provider && Boolean(known?.[home]?.includes(begun))
      } catch {
        return false // Codex will tell what is wrong with it
      }
    },
  }
}

export type CodexProviders = ReturnType<typeof createCodexProviders>
