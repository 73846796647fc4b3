// What the user has written to chats and nobody has taken yet outlives the window: drafts, and messages on their way, which
// may wait long for an answer of his.

import { isPopoutWindow } from '#pages/kit/system'
import { keptNames, readKept, readKeptJson, writeKept } from '#pages/model/modes'
import { objectOrEmpty, onlyTexts, textOrEmpty } from '#shared/base'

export const keepDraft = (key: string, text: string): boolean => writeKept(`chatDraft.${key}`, text || null)

/** Without a message it has arrived, or come back. */
export const keepSending = (chatId: string, message?: { text: string; attachments?: string[] }): boolean =>
  writeKept(`chatSending.${chatId}`, message ? JSON.stringify(message) : null)

/** By chat: what came back as a draft, and its files until the chat's input takes them. */
const returned = new Map<string, { text: string; files: string[] }>()

export function takeReturnedFiles(chatId: string): string[] {
  const message = returned.get(chatId)
  return message?.files.splice(0) ?? []
}

/** What is left of a draft when the message that came back into it is sent after all, since only the page had gone. */
export function draftWithoutSent(chatId: string, draft: string, sent: string): string {
  if (returned.get(chatId)?.text !== sent || !draft.startsWith(sent)) return draft
  returned.delete(chatId)
  return draft.slice(sent.length).trimStart()
}

/** At the start of a page: a message that was on its way then is a draft again, before what was typed after it. */
export function draftsAtStart(): Record<string, string> {
  const drafts = Object.fromEntries(keptNames('chatDraft.').map((key) => [key, readKept(`chatDraft.${key}`) ?? '']))
  // For one more window it still is on its way.
  for (const chatId of keptNames('chatSending.').filter(() => !isPopoutWindow())) {
    const { text, attachments } = objectOrEmpty(readKeptJson(`chatSending.${chatId}`))
    const message = { text: textOrEmpty(text), files: onlyTexts(attachments) }
    returned.set(chatId, message)
    drafts[chatId] = [message.text, drafts[chatId]].filter(Boolean).join('\n\n')
    keepDraft(chatId, drafts[chatId])
    keepSending(chatId)
  }
  return drafts
}
