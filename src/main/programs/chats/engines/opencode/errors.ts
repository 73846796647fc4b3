import { objectOrEmpty, textOrEmpty } from '#shared/base'
import type { ChatEventBody } from '#shared/programs/chats'
import { type FailureKind, OF_REGION } from '#shared/programs/harness'
import { maskSecrets } from '#shared/secrets'

const DETAIL_LENGTH = 300
const HINTS = new Map<unknown, string>([
  [401, 'ключ не принят'],
  [403, 'ключ не принят'],
  [402, 'на балансе не хватает средств'],
  [429, 'превышен лимит запросов или квота'],
])
/** By the error's name or the answer's status. */
const KINDS = new Map<unknown, FailureKind>([
  ['ProviderAuthError', 'login'],
  ['ContextOverflowError', 'context'],
  [401, 'login'],
  [403, 'login'],
  [402, 'balance'],
  [429, 'rate'],
])

const CUT_OFF = 'Ответ оборвался: у модели кончилось место. Напишите «продолжай» или сожмите историю командой /compact.'

export type Outcome = Pick<ChatEventBody<'turn.end'>, 'status' | 'error' | 'failure'>

function describeOpencodeError(name: unknown, { message, statusCode }: Record<string, unknown>): string {
  // A service may repeat the key that it refused.
  const said = maskSecrets(textOrEmpty(message)).slice(0, DETAIL_LENGTH)
  const detail = said && `: ${said}`
  if (name === 'ProviderAuthError') return `Провайдер AI отклонил ключ${detail}. Проверьте ключ в настройках.`
  if (name === 'ContextOverflowError') return 'Контекст беседы переполнен. Начните новый чат или сожмите историю.'
  if (name !== 'APIError') {
    return said
      ? `Провайдер AI не завершил задание${detail}`
      : 'Провайдер AI не завершил задание. Проверьте подключение и лимиты.'
  }
  const hint = OF_REGION.test(said) ? 'страна не обслуживается: включите VPN или прокси' : HINTS.get(statusCode)
  return ['Провайдер AI вернул ошибку', statusCode, hint && `(${hint})`].filter(Boolean).join(' ') + detail
}

/** How a turn ends that has this error of OpenCode. */
export function outcomeOf(error: unknown): Outcome {
  const { name, data } = objectOrEmpty(error)
  if (name === 'MessageAbortedError') return { status: 'stopped' }
  const fields = objectOrEmpty(data)
  const isOfRegion = OF_REGION.test(textOrEmpty(fields.message))
  const kind: FailureKind | undefined = isOfRegion ? 'region' : (KINDS.get(name) ?? KINDS.get(fields.statusCode))
  return { status: 'error', error: describeOpencodeError(name, fields), ...(kind && { failure: { kind } }) }
}

/** How the turn ends whose last message this is. OpenCode takes an answer that has reached the model's limit for a whole one. */
export function endedBy({ error, finish }: Record<string, unknown>): Outcome {
  if (error) return outcomeOf(error)
  return finish === 'length' ? { status: 'error', error: CUT_OFF } : { status: 'ok' }
}
