import { objectOrEmpty, onlyObjects, text } from '#shared/base'
import type { Fields } from '../fields.ts'
import { type Client, Refusal } from './client.ts'
import { isOfModel } from './turn-reader.ts'

/** OpenCode keeps the order to shorten the conversation in it, as a message with such a part. */
export const isShorteningOrder = ({ type }: Fields): boolean => type === 'compaction'

/**
 * What the last turn has left in the session and would spoil the next one. An order to shorten that was not carried out comes
 * first with the next prompt, and OpenCode then goes back to the message before it, although the user has stopped that. And a
 * message that the model can't hold, however short the rest is, would have each later one refused too.
 */
export function leftoversIn(messages: readonly Fields[]): Fields[] {
  const all = messages.map((message) => ({ info: objectOrEmpty(message.info), parts: onlyObjects(message.parts) }))
  const lastAnswer = all.findLastIndex(
    ({ info, parts }) => info.role === 'assistant' && !info.summary && parts.some(isOfModel),
  )
  const since = all.slice(lastAnswer + 1)
  const summaryOf = (order: Fields) =>
    objectOrEmpty(since.find(({ info }) => info.summary && info.parentID === order.id)?.info)
  const orders = since.flatMap(({ info, parts }) =>
    parts.filter(isShorteningOrder).map(({ overflow }) => ({ id: info.id, overflow, summary: summaryOf(info) })),
  )
  const open = orders.filter(({ summary }) => !summary.finish || summary.error)
  const isTooLong =
    orders.filter(({ overflow }) => overflow).length > 1 ||
    open.some(({ summary }) => objectOrEmpty(summary.error).name === 'ContextOverflowError')
  // Of several in a row the first has told all that was said, and the later ones refer to messages that go.
  const kept = orders.find((order) => !open.includes(order))?.id
  return since
    .map(({ info }) => info)
    .filter(({ id, role, parentID }) => {
      const asked = role === 'user' ? id : parentID
      return isTooLong ? asked !== kept : open.some((order) => order.id === asked)
    })
}

export async function removeLeftovers(client: Client, sessionId: string) {
  try {
    const leftovers = leftoversIn(await client.lastMessages(sessionId))
    for (const { id } of leftovers) await client.removeMessage(sessionId, text(id))
  } catch (error) {
    // An old OpenCode removes nothing: the turn then goes as it can.
    if (!(error instanceof Refusal)) throw error
  }
}
