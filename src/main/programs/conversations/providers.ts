import { agentForProvider } from '#main/programs/sessions'
import { conversationIdFor } from '#shared/programs/canon'
import type { ConversationLink, LinkEntry, NativeSession } from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'

interface ProviderRules {
  /** Between two such programs a conversation moves whole, without the carry limits. */
  universal: boolean
  /** Its sessions are listed by running the program, which is slow. */
  slowListing: boolean
  /** The characters that a continuation after a usage limit may carry into it. */
  continueBudget: number
  /** It goes on with a session in another file after the user went back in it. */
  changesFiles?: boolean
  /** The variable that names its store. */
  homeVariable?: string
}

export const PROVIDER_RULES: Readonly<Record<ProviderId, ProviderRules>> = {
  claude: { universal: true, slowListing: false, continueBudget: 300_000, homeVariable: 'CLAUDE_CONFIG_DIR' },
  codex: {
    universal: true,
    slowListing: false,
    continueBudget: 420_000,
    changesFiles: true,
    homeVariable: 'CODEX_HOME',
  },
  opencode: { universal: false, slowListing: true, continueBudget: 300_000 },
  generic: { universal: false, slowListing: true, continueBudget: 300_000 },
}

export const PROVIDERS = Object.keys(PROVIDER_RULES) as ProviderId[]

/** The store that the variables name; nothing for the usual one. */
export const homeIn = (provider: ProviderId, env: Readonly<Record<string, string>> = {}): string | undefined =>
  env[PROVIDER_RULES[provider].homeVariable ?? '']

export const entryKey = ({ provider, sessionId }: NativeSession): string => `${provider}|${sessionId}`

export const nativeOf = ({ provider, sessionId }: NativeSession): NativeSession => ({ provider, sessionId })

export const sameSession = (one: NativeSession, other: NativeSession): boolean =>
  one.provider === other.provider && one.sessionId === other.sessionId

export const entryOf = (link: ConversationLink | null | undefined, session: NativeSession): LinkEntry | undefined =>
  link?.links.find((entry) => sameSession(entry, session))

export const headEntryOf = (link: ConversationLink): LinkEntry | undefined => entryOf(link, link.head) ?? link.links[0]

/** The conversation of a session that no link holds. */
export const derivedConversationId = ({ provider, sessionId }: NativeSession): string =>
  conversationIdFor(agentForProvider(provider), sessionId)
