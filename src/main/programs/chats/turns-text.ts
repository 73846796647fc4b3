import type { ChatItem, ChatTurn } from '#shared/programs/chats'
import { HOOK_REFUSED } from './failures.ts'

function entryOf(item: ChatItem): string | undefined {
  switch (item.kind) {
    case 'text':
      return item.text.trim()
    case 'tool':
      return `[${item.verb} ${item.arg}${item.ok === false ? ' — ошибка' : ''}]`
    case 'permission':
      return item.resolved ? undefined : `[ждёт человека: ${item.title}]`
    case 'error':
      return `[ошибка: ${item.message}]`
    default:
      return undefined
  }
}

/** Nobody may take their words for the human's. `agent` is also the application, which lets a broken turn go on. */
const SENDERS: Record<NonNullable<ChatTurn['user']['source']>, string> = {
  routine: 'Рутина',
  agent: 'Другой агент или YeltoCode',
  yelt: 'YeltoAgent',
  self: 'Агент продолжил сам',
}

function turnText({ user, items, status, error, finalText = '' }: ChatTurn): string {
  const entries = items.map(entryOf)
  if (!entries.includes(finalText.trim())) entries.push(finalText.trim())
  const sender = user.source ? SENDERS[user.source] : 'Человек'
  // What his hook keeps from one model is for no other.
  const asked = error === HOOK_REFUSED ? `[${HOOK_REFUSED}]` : user.text
  return `${sender}: ${asked}\nАгент (${status}): ${entries.filter(Boolean).join('\n') || '…'}`
}

/** Turns as another agent reads them. */
export const turnsText = (turns: readonly ChatTurn[]): string => turns.map(turnText).join('\n\n')
