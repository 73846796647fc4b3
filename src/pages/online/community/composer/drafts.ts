import { commonTable } from '#pages/kit/system'
import { forgetTyped } from '#pages/model/chats'
import { type MessageExtra, sendMessage, useCommunity } from '#pages/model/community'
import { CommunityError } from '#shared/online/community'

const PLACE = 'community:'

/** Where the user types what he has to say in that chat. */
export const draftOf = (chat: string): string => `${PLACE}${chat}`

/** What is left of a text when its beginning has been sent: the user may have typed on meanwhile. */
export const withoutSent = (now: string, sent: string): string => (now.startsWith(sent) ? now.slice(sent.length) : now)

/** The last message of a chat whose outcome is unknown. Sent again, it keeps its id, so that it arrives only once. */
const unsure = commonTable<{ id: string; content: string }>('unsure-messages')
export const shareUnsure = unsure.share

let writer = useCommunity.getState().me?.id

// The next user of this window neither reads what the last one has typed nor sends it.
useCommunity.subscribe(({ me }) => {
  if (!me || me.id === writer) return
  if (writer !== undefined) {
    forgetTyped((place) => place.startsWith(PLACE))
    for (const chat of unsure.keys()) unsure.set(chat)
  }
  writer = me.id
})

export async function sendOnce(chat: string, text: string, extra: Omit<MessageExtra, 'id'>): Promise<void> {
  const content = JSON.stringify([text, extra])
  const known = unsure.get(chat)
  const message = known?.content === content ? known : { id: crypto.randomUUID(), content }
  unsure.set(chat, message)
  const settle = () => {
    if (unsure.get(chat)?.id === message.id) unsure.set(chat)
  }
  try {
    await sendMessage(chat, text, { ...extra, id: message.id })
    settle()
  } catch (error) {
    if (!(error instanceof CommunityError) || !['offline', 'timeout'].includes(error.code)) settle()
    throw error
  }
}
