import type { CommunityChat, CommunityProfile } from '#shared/online/community'

/** The chat that everybody is in. */
export const LOBBY_CHAT = '00000000-0000-4000-8000-000000000001'

const NICK = /^[a-z\d_]{3,24}$/
/** Nicknames with which a user could pass for the service itself. */
const RESERVED_NICKS = new Set(['admin', 'moderator', 'yeltocode', 'yelto', 'support', 'system', 'root'])

export const validNick = (value: unknown): value is string =>
  typeof value === 'string' && NICK.test(value) && !RESERVED_NICKS.has(value)

export function displayName(profile: CommunityProfile | undefined, id: number | undefined = profile?.id): string {
  if (profile?.nick) return `@${profile.nick}`
  return profile?.name || (id ? `Йелткодер ${id}` : '…')
}

export const chatTitle = (chat: CommunityChat, profiles: Readonly<Record<number, CommunityProfile>>): string =>
  chat.kind === 'dm' ? displayName(profiles[chat.peer ?? 0], chat.peer) : chat.title || 'Без названия'
