import { create } from 'zustand'
import { type MessageExtra, sendMessage, useCommunity } from '#pages/model/community'
import { CommunityError } from '#shared/online/community'

interface Drafts {
  /** By chat: what the user has typed and not sent. */
  texts: Readonly<Record<string, string>>
  write(chat: string, text: string): void
}

/** Drafts outlive the view of their chat, as long as the page. */
export const useDrafts = create<Drafts>((set) => ({
  texts: {},
  write: (chat, text) => set(({ texts }) => ({ texts: { ...texts, [chat]: text } })),
}))

/** What is left of a text when its beginning has been sent: the user may have typed on meanwhile. */
export const withoutSent = (now: string, sent: string): string => (now.startsWith(sent) ? now.slice(sent.length) : now)

/** The last message of a chat whose outcome is unknown. Sent again, it keeps its id, so that it arrives only once. */
const unsure = new Map<string, { id: string; content: string }>()

let writer = useCommunity.getState().me?.id

// The next user of this window neither reads what the last one has typed nor sends it.
useCommunity.subscribe(({ me }) => {
  if (!me || me.id === writer) return
  if (writer !== undefined) {
    useDrafts.setState({ texts: {} })
    unsure.clear()
  }
  writer = me.id
})

export async function sendOnce(chat: string, text: string, extra: Omit<MessageExtra, 'id'>): Promise<void> {
  const content = JSON.stringify([text, extra])
  const known = unsure.get(chat)
  const message = known?.content === content ? known : { id: crypto.randomUUID(), content }
  unsure.set(chat, message)
  const settle = () => {
    if (unsure.get(chat) === message) unsure.delete(chat)
  }
  try {
    await sendMessage(chat, text, { ...extra, id: message.id })
    settle()
  } catch (error) {
    if (!(error instanceof CommunityError) || !['offline', 'timeout'].includes(error.code)) settle()
    throw error
  }
}
