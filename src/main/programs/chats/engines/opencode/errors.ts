import { objectOrEmpty, textOrEmpty } from '#shared/base'
import type { TurnEndStatus } from '#shared/programs/chats'

const DETAIL_LENGTH = 300
const HINTS = new Map<unknown, string>([
  [401, 'ключ не принят'],
  [403, 'ключ не принят'],
  [402, 'на балансе не хватает средств'],
  [429, 'превышен лимит запросов или квота'],
])

export interface Outcome {
  status: TurnEndStatus
  error?: string
}

function describeOpencodeError(name: unknown, { message, statusCode }: Record<string, unknown>): string {
  const said = textOrEmpty(message).slice(0, DETAIL_LENGTH)
  const detail = said && `: ${said}`
  if (name === 'ProviderAuthError') return `Провайдер AI отклонил ключ${detail}. Проверьте ключ в настройках.`
  if (name === 'ContextOverflowError') return 'Контекст беседы переполнен. Начните новый чат или сожмите историю.'
  if (name !== 'APIError') return `Провайдер AI не завершил задание${detail || '. Проверьте подключение и лимиты.'}`
  const hint = HINTS.get(statusCode)
  return ['Провайдер AI вернул ошибку', statusCode, hint && `(${hint})`].filter(Boolean).join(' ') + detail
}

/** How a turn ends that has this error of OpenCode. */
export function outcomeOf(error: unknown): Outcome {
  const { name, data } = objectOrEmpty(error)
  if (name === 'MessageAbortedError') return { status: 'stopped' }
  return { status: 'error', error: describeOpencodeError(name, objectOrEmpty(data)) }
}

export const refusalText = (message: unknown): string => describeOpencodeError('APIError', { message })
export const retryText = (message: unknown): string => `${refusalText(message)} — OpenCode повторяет запрос`
