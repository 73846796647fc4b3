import { networkReason } from '#main/base/http'
import { messageOf, objectOrEmpty, textOrEmpty } from '#shared/base'

const LENGTH = 200

const REASONS: readonly [test: RegExp, message: (host: string, error: unknown) => string][] = [
  [/certificate|CERT_/, (host, error) => `Нет связи с ${host}: ${networkReason(error)}.`],
  [
    /redirect/i,
    () => 'Провайдер перенаправил запрос: репозиторий или проект переименован. Обновите owner/repo в подключении.',
  ],
  [/timeout|ETIMEDOUT/i, (host) => `Нет связи с ${host}: время ожидания вышло.`],
  [/ENOTFOUND|EAI_AGAIN/i, (host) => `Не удалось найти адрес ${host}. Проверьте API URL и интернет.`],
  [/ECONNREFUSED|ECONNRESET|fetch failed/i, (host) => `Нет связи с ${host}. Проверьте интернет.`],
]

/** Name, code and texts of a failure and its causes. */
function textOf(error: unknown): string {
  const { name, cause } = objectOrEmpty(error instanceof Error ? { name: error.name, cause: error.cause } : {})
  const { code } = objectOrEmpty(cause)
  const reason = cause instanceof Error ? `${textOrEmpty((cause as NodeJS.ErrnoException).code)} ${cause.message}` : ''
  return [textOrEmpty(name), textOrEmpty(code), reason, messageOf(error)].join(' ')
}

/** Why a request got no answer. */
export function describeNetworkError(error: unknown, host: string): string {
  const text = textOf(error)
  return REASONS.find(([test]) => test.test(text))?.[1](host, error) ?? messageOf(error).slice(0, LENGTH)
}

/** Worth one more try, where trying again changes nothing at the provider. */
export const mayPass = (error: unknown): boolean =>
  /fetch failed|timeout|aborted/i.test(textOf(error)) && !/redirect/i.test(textOf(error))
