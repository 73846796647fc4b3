import type { Shell } from '#main/window/shell'
import type { ChatMeta } from '#shared/programs/chats'

/** Tells the pages what has changed in the list of chats: after a year it has thousands, and changes many times a second. */
export function createListNews(shell: Pick<Shell, 'broadcast'>) {
  let told: ReadonlyMap<string, ChatMeta> | undefined

  return {
    /** A page has got this list, and needs only what comes after it. */
    begin(chats: readonly ChatMeta[]) {
      told ??= new Map(chats.map((chat) => [chat.id, chat]))
    },

    /** Records are never changed in place. */
    tell(chats: readonly ChatMeta[]) {
      // Before that no page has a list, and the first one will be whole.
      if (!told) return
      const before = told
      const now = new Map(chats.map((chat) => [chat.id, chat]))
      told = now
      const changed = chats.filter((chat) => before.get(chat.id) !== chat)
      const gone = [...before.keys()].filter((id) => !now.has(id))
      if (changed.length > 0) shell.broadcast('chats:changed', changed)
      if (gone.length > 0) shell.broadcast('chats:gone', gone)
    },
  }
}
