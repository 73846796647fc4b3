import { commonTable, ofApplication } from '#pages/kit/system'
import { forgetTyped, setTyped, typedIn } from '#pages/model/chats'
import { type MessageExtra, sendMessage, useCommunity } from '#pages/model/community'
import { CommunityError } from '#shared/online/community'

const PLACE = 'community:'

/** Where the user types what he has to say in that chat. */
export const draftOf = (chat: string): string => `${PLACE}${chat}`

/** What is left of a text when its beginning has been sent: the user may have typed on meanwhile. */
export const withoutSent = (now: string, sent: string): string => (now.startsWith(sent) ? now.slice(sent.length) : now)

interface Unsure {
  id: string
  /** Its text and what goes with it, as JSON. */
  content: string
  /** No answer will come for it any more, but it may still arrive. */
  lost?: true
}

/** The last message of a chat whose outcome is unknown. Sent again, it keeps its id, so that it arrives only once. */
const unsure = commonTable<Unsure>('unsure-messages')
export const shareUnsure = unsure.share

/** Without a connection: a message of the chat will go out with the next one, whatever becomes of the text in the field. */
export const isUnsure = (chat: string): boolean => unsure.get(chat) !== undefined

/** Whose drafts these are. They outlive the application, so it does too. */
const WRITER = 'yelto.communityWriter'
let writer = ofApplication.readJson(WRITER)

// The next user neither reads what the last one has typed nor sends it.
useCommunity.subscribe(({ me }) => {
  if (!me || me.id === writer) return
  if (writer !== undefined) {
    forgetTyped((place) => place.startsWith(PLACE))
    for (const chat of unsure.keys()) unsure.set(chat)
  }
  writer = me.id
  ofApplication.write(WRITER, JSON.stringify(me.id))
})

/** Who finds his text in the field would send it again, with a word more and as another message. */
useCommunity.subscribe(({ msgs }, before) => {
  if (msgs === before.msgs) return
  for (const chat of [...unsure.keys()]) {
    const { id, content, lost } = unsure.get(chat)!
    if (!lost || !msgs[chat]?.some((message) => message.id === id)) continue
    unsure.set(chat)
    const [text] = JSON.parse(content) as [string]
    const now = typedIn(draftOf(chat)).trimStart()
    // Another word may begin with the same letters.
    if (!/^[\p{L}\d]/u.test(now.slice(text.length))) setTyped(draftOf(chat), withoutSent(now, text).trimStart())
  }
})

export async function sendOnce(chat: string, text: string, extra: Omit<MessageExtra, 'id'>): Promise<void> {
  const content = JSON.stringify([text, extra])
  const known = unsure.get(chat)
  const message = { id: known?.content === content ? known.id : crypto.randomUUID(), content }
  unsure.set(chat, message)
  const settle = () => {
    if (unsure.get(chat)?.id === message.id) unsure.set(chat)
  }
  try {
    await sendMessage(chat, text, { ...extra, id: message.id })
    settle()
  } catch (error) {
    if (!(error instanceof CommunityError) || !['offline', 'timeout'].includes(error.code)) settle()
    else if (unsure.get(chat)?.id === message.id) unsure.set(chat, { ...message, lost: true })
    throw error
  }
}
