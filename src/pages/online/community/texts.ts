import { localFormat } from '#pages/kit/format'
import { chatTitle, displayName } from '#pages/model/community'
import { objectOnly, onlyObjects, plural } from '#shared/base'
import {
  type ChatKind,
  type CommunityChat,
  type CommunityMessage,
  type CommunityProfile,
  lineOf,
} from '#shared/online/community'

export const KIND_LABEL: Readonly<Record<ChatKind, string>> = {
  public: 'общий',
  dm: 'личный',
  group: 'группа',
  channel: 'канал',
  room: 'комната',
}

export const membersCounted = (count: number): string =>
  `${count} ${plural(count, 'участник', 'участника', 'участников')}`

const clock = localFormat({ hour: '2-digit', minute: '2-digit' })
const shortDay = localFormat({ day: 'numeric', month: 'short' })
const longDay = localFormat({ day: 'numeric', month: 'long' })
const dayOfYear = localFormat({ day: 'numeric', month: 'long', year: 'numeric' })

/** The local midnight before a moment; `ago` days earlier. */
const dayOf = (at: number, ago = 0): number => {
  const day = new Date(at)
  day.setDate(day.getDate() - ago)
  return day.setHours(0, 0, 0, 0)
}

export const time = (at: number, now = Date.now()): string => (dayOf(at) === dayOf(now) ? clock : shortDay)(at)

export function dayLabel(at: number, now = Date.now()): string {
  const day = dayOf(at)
  if (day === dayOf(now)) return 'Сегодня'
  if (day === dayOf(now, 1)) return 'Вчера'
  return (new Date(at).getFullYear() === new Date(now).getFullYear() ? longDay : dayOfYear)(at)
}

/** The message is the first of its day, so far as the chat is loaded. */
export const startsDay = ({ at }: CommunityMessage, before?: CommunityMessage): boolean =>
  !before || dayOf(before.at) !== dayOf(at)

const SAME_BREATH_MS = 5 * 60_000

/** Whether the message goes on with what its author has just written. */
export const isGrouped = (message: CommunityMessage, before?: CommunityMessage): boolean =>
  before !== undefined &&
  !startsDay(message, before) &&
  before.author === message.author &&
  message.at - before.at < SAME_BREATH_MS &&
  !message.replyTo

type Profiles = Readonly<Record<number, CommunityProfile>>

export const faceOf = (profile?: CommunityProfile): string => profile?.avatar || '🙂'

export const chatFace = ({ kind, peer = 0, emoji }: CommunityChat, profiles: Profiles): string =>
  kind === 'dm' ? faceOf(profiles[peer]) : emoji || '💬'

/** The chat for everybody first, then those with the newest messages. */
export const inOrder = (chats: Readonly<Record<string, CommunityChat>>): CommunityChat[] =>
  Object.values(chats).sort(
    (one, other) =>
      Number(other.kind === 'public') - Number(one.kind === 'public') || (other.last?.at ?? 0) - (one.last?.at ?? 0),
  )

export function findChats(chats: Readonly<Record<string, CommunityChat>>, words: string, profiles: Profiles) {
  const wanted = words.toLowerCase()
  return inOrder(chats).filter((chat) => chatTitle(chat, profiles).toLowerCase().includes(wanted))
}

export const unreadIn = ({ seq, readSeq }: CommunityChat): number => Math.max(0, seq - readSeq)

const MOST_COUNTED = 99

export const countText = (count: number): string => (count > MOST_COUNTED ? `${MOST_COUNTED}+` : `${count}`)

/** The last message of a chat in one line. */
export function lastLine(chat: CommunityChat, me: number | undefined, profiles: Profiles): string {
  const { kind, last, about } = chat
  if (!last) return about ?? ''
  const words = last.text || 'карточка'
  if (last.author === me) return `Вы: ${words}`
  return kind === 'dm' ? words : `${displayName(profiles[last.author], last.author)}: ${words}`
}

/** What a user who is online does. */
export function presenceLine(status: string, work: unknown): string {
  const card = objectOnly(work)
  if (!card && status === 'busy') return 'агент работает'
  if (!card) return status === 'away' ? 'отошёл' : 'в сети'
  const working = onlyObjects(card.agents).filter((agent) => agent.status === 'working').length
  return `${lineOf(card.emoji) || '📁'} ${lineOf(card.project)} · ${working} работают`
}
