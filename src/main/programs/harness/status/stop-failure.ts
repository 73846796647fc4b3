import { NOT_SERVED, OF_REGION } from '#shared/programs/harness'
import { type NetFailureKind, netFailureKind } from '../screens/net-failure.ts'

/** The error text of our model router's rate limit, which ends within a minute. */
const ROUTER_RATE_LIMIT = 'Yelto Router ограничил частоту'
const ROUTER_BALANCE = 'Баланс Yelto Router закончился'

/** A turn that ended with an error of its model's service, and could not be continued. */
export const BROKE_OFF = 'Ход оборвался ошибкой API'
/** The pane may go on by itself once the limit was reset, or elsewhere. */
export const LIMIT_REACHED = 'Кончился лимит подписки'
export const LIMIT_RESET = 'Лимит подписки сброшен. Чтобы агент продолжил, нажмите в панели Enter'
export const PROGRAM_LOST = 'Программа агента завершилась посреди работы.'

const HUMAN_ERRORS: ReadonlyMap<string, string> = new Map([
  ['rate_limit', LIMIT_REACHED],
  ['billing_error', 'Проблема с оплатой аккаунта'],
  ['authentication_failed', 'Нужно войти в аккаунт заново'],
  ['oauth_org_not_allowed', 'Организация аккаунта не допущена'],
  ['cloud_credential_error', 'Ошибка ключей облачного провайдера'],
  ['account_on_hold', 'Аккаунт заблокирован или на проверке'],
  ['verification_required', 'Аккаунт требует подтверждения'],
  ['invalid_request', 'Запрос отклонён (invalid_request)'],
  ['model_not_found', 'Модель недоступна для аккаунта'],
])

const RETRY_KINDS: ReadonlyMap<string, NetFailureKind> = new Map([
  ['overloaded', 'unreachable'],
  ['server_error', 'unreachable'],
  ['max_output_tokens', 'mid-stream'],
])

/** Why a failed turn of Claude Code needs the human; nothing when it is one to try again. */
export function stopFailureNeedsHuman(error: string, text: string): string | undefined {
  const kind = error.trim()
  if (OF_REGION.test(text)) return NOT_SERVED
  if (kind === 'rate_limit' && text.includes(ROUTER_RATE_LIMIT)) return `${ROUTER_RATE_LIMIT} — подождите минуту`
  if (kind !== 'unknown') return HUMAN_ERRORS.get(kind)
  if (text.includes(ROUTER_BALANCE)) return 'Кончился баланс Yelto Router'
  return netFailureKind(text) ? undefined : BROKE_OFF
}

/** How a failed turn is to be tried again, as far as its error kind tells. */
export function stopFailureRetryKind(error: string, text: string): NetFailureKind | undefined {
  const kind = error.trim()
  if (kind === 'rate_limit') return text.includes(ROUTER_RATE_LIMIT) ? 'unreachable' : undefined
  return RETRY_KINDS.get(kind)
}
