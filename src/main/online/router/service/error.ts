/** The account page still shows him as signed in. */
const REFUSED = 'Yelto Router не принял ваш вход в YeltoCode — выйдите из аккаунта и войдите заново'

const DEFAULT_MESSAGES = {
  /** No user is signed in, or the service does not take the account. */
  account: 'Войдите в аккаунт YeltoCode — Yelto Router работает по нему',
  rate: 'Слишком частые запросы к Yelto Router — подождите минуту',
  unavailable: 'Yelto Router сейчас недоступен — попробуйте позже',
  invalid: 'Сервер Yelto Router отклонил запрос',
  network: 'Нет связи с сервером YeltoCode',
}

export type RouterErrorCode = keyof typeof DEFAULT_MESSAGES

export const isRouterErrorCode = (value: unknown): value is RouterErrorCode =>
  typeof value === 'string' && Object.hasOwn(DEFAULT_MESSAGES, value)

/** A failure of the router's web API, in the user's words. */
export class RouterClientError extends Error {
  readonly code: RouterErrorCode
  /** 0 when the service did not answer. */
  readonly status: number

  constructor(code: RouterErrorCode, message = '', status = 0) {
    super(message || (code === 'account' && status > 0 ? REFUSED : DEFAULT_MESSAGES[code]))
    this.code = code
    this.status = status
  }
}
