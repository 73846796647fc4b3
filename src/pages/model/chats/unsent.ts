// A message outlives its page until it has surely been taken: before that, it may wait long for an answer of the user.

import { ofApplication } from '#pages/kit/system'
import { objectOrEmpty, onlyTexts, textOrEmpty, without } from '#shared/base'

export interface Message {
  id: string
  text: string
  attachments: readonly string[]
}

const stored = () => objectOrEmpty(ofApplication.readJson('yelto.chatUnsent'))

export const keepMessage = (chatId: string, message: Message): boolean =>
  ofApplication.write('yelto.chatUnsent', JSON.stringify({ ...stored(), [chatId]: message }))

export function dropMessage(chatId: string): void {
  const messages = stored()
  if (messages[chatId]) ofApplication.write('yelto.chatUnsent', JSON.stringify(without(messages, chatId)))
}

/** By chat: what the pages before this one have not seen taken. */
export function keptMessages(): Map<string, Message> {
  const messages = Object.entries(stored()).map(([chatId, message]): [string, Message] => {
    const { id, text, attachments } = objectOrEmpty(message)
    return [chatId, { id: textOrEmpty(id), text: textOrEmpty(text), attachments: onlyTexts(attachments) }]
  })
  return new Map(messages)
}

/** What was sent comes back, and is followed by what the user has typed since. */
export const withReturned = (sent: string, typed: string | undefined): string =>
  [sent, typed].filter(Boolean).join('\n\n')
