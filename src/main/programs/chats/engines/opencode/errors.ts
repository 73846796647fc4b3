import { objectOrEmpty, textOrEmpty } from '#shared/base'
import type { ChatEventBody } from '#shared/programs/chats'
import { explain } from '../../failures.ts'

const DETAIL_LENGTH = 300
const KEY_REFUSED: unknown[] = [401, 403]

export type Outcome = Pick<ChatEventBody<'turn.end'>, 'status' | 'error' | 'failure'>

function describeOpencodeError(
  name: unknown,
  { message, statusCode }: Record<string, unknown>,
): Omit<Outcome, 'status'> {
  if (name === 'ProviderAuthError' || KEY_REFUSED.includes(statusCode)) {
    return { error: 'Провайдер AI отклонил ключ. Проверьте ключ в настройках.', failure: { kind: 'login' } }
  }
  if (name === 'ContextOverflowError') return explain('opencode', 'context overflow')
  const said = textOrEmpty(message).slice(0, DETAIL_LENGTH)
  const { error, failure } = explain('opencode', `${statusCode ? `status ${statusCode}: ` : ''}${said}`)
  if (failure) return { error, failure }
  const detail = said && `: ${said}`
  if (name !== 'APIError')
    return { error: `Провайдер AI не завершил задание${detail || '. Проверьте подключение и лимиты.'}` }
  return { error: ['Провайдер AI вернул ошибку', statusCode].filter(Boolean).join(' ') + detail }
}

/** How a turn ends that has this error of OpenCode. */
export function outcomeOf(error: unknown): Outcome {
  const { name, data } = objectOrEmpty(error)
  if (name === 'MessageAbortedError') return { status: 'stopped' }
  return { status: 'error', ...describeOpencodeError(name, objectOrEmpty(data)) }
}
