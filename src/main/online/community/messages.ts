import { onlyTexts, textOrEmpty } from '#shared/base'
import {
  type CommunityChat,
  type CommunityProfile,
  chatFieldsOf,
  chatOf,
  countOf,
  each,
  messageOf,
  profileOf,
  type RtFrame,
} from '#shared/online/community'

const LONGEST_BODY = 140

/** A message of which the user is told. */
export interface MessageNews {
  author: number
  titleFor(name: string): string
  body: string
  chat: string
}

const isMentioned = (text: string, nick: string | undefined) =>
  nick !== undefined && /^\w+$/.test(nick) && new RegExp(`(?<![A-Za-z0-9_])@${nick}(?![A-Za-z0-9_])`).test(text)

/** Decides which pushed messages the user is told about. */
export function createMessageWatch() {
  let me: CommunityProfile | undefined
  let caps: string[] = []
  const chats = new Map<string, CommunityChat>()
  const names = new Map<number, string>()

  function noteName({ id, nick, name }: CommunityProfile) {
    const shown = nick ? `@${nick}` : name
    if (shown) names.set(id, shown)
  }

  const notes: Record<string, (frame: RtFrame) => MessageNews | undefined> = {
    welcome({ me: given, chats: listed, caps: known }) {
      me = profileOf(given) ?? undefined
      caps = onlyTexts(known)
      chats.clear()
      for (const chat of each(chatOf, listed)) chats.set(chat.id, chat)
      return undefined
    },
    chat({ chat }) {
      const fields = chatFieldsOf(chat)
      if (fields) chats.set(fields.id, { ...(chats.get(fields.id) ?? chatOf(fields)!), ...fields })
      return undefined
    },
    'chat.gone'({ chat }) {
      chats.delete(textOrEmpty(chat))
      return undefined
    },
    read({ chat, user, seq }) {
      const known = chats.get(textOrEmpty(chat))
      if (known && user === me?.id) known.readSeq = countOf(seq)
      return undefined
    },
    profile({ profile: given }) {
      const profile = profileOf(given)
      if (!profile) return undefined
      noteName(profile)
      if (me?.id === profile.id) me = profile
      return undefined
    },
    msg({ msg }) {
      const message = messageOf(msg)
      const chat = message && chats.get(message.chat)
      if (!me || !chat) return undefined
      const { seq, author, at } = message
      const isNewest = seq >= chat.seq
      const wasRead = seq <= chat.readSeq
      if (isNewest) {
        chat.seq = seq
        chat.last = { seq, author, text: message.text, at }
      }
      if (author === me.id) chat.readSeq = Math.max(chat.readSeq, seq)
      if (chat.muted || author === me.id || wasRead) return undefined
      const isDirect = chat.kind === 'dm'
      // Of all that was missed in a night one notice tells enough.
      if (isDirect ? !isNewest : !isMentioned(message.text, me.nick)) return undefined
      const body = message.card?.kind === 'game' ? 'Зовёт сыграть' : message.text.slice(0, LONGEST_BODY) || 'Карточка'
      return { author, titleFor: (name) => (isDirect ? name : `${name} в «${chat.title}»`), body, chat: chat.id }
    },
  }

  return {
    me: () => me?.id,
    /** What the service said at the connection, as it is now: for a page that has started since. */
    welcome: (): RtFrame | undefined => me && { t: 'welcome', me, chats: [...chats.values()], caps },
    name: (user: number): string | undefined => names.get(user),
    /** `profiles`: as the service answers them. */
    learn: (profiles: unknown): void => each(profileOf, profiles).forEach(noteName),
    read: (frame: RtFrame): MessageNews | undefined =>
      Object.hasOwn(notes, frame.t) ? notes[frame.t]!(frame) : undefined,
  }
}
