import { existsSync } from 'node:fs'
import { type AdapterContext, SESSION_STORES } from '#main/programs/sessions'
import { conversationIdFor } from '#shared/programs/canon'
import type { ConversationLink, LinkEntry, NativeSession } from '#shared/programs/conversations'
import { agentForProvider, type ProviderId } from '#shared/programs/sessions'

/** The store that the variables name; nothing for the usual one. */
export const homeIn = (provider: ProviderId, env: Readonly<Record<string, string>> = {}): string | undefined =>
  env[SESSION_STORES[provider].homeVariable ?? '']

/** A removed account has left its conversations in the usual store. */
export const inItsHome = ({ home }: Pick<LinkEntry, 'home'>, context: AdapterContext): AdapterContext =>
  home && existsSync(home) ? { ...context, home } : context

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
