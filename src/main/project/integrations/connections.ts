import type { Keychain } from '#desktop'
import { NO_KEYCHAIN, openText, sealText } from '#main/base/platform'
import { objectOrEmpty, textOnly, textOrEmpty, trimmed } from '#shared/base'
import {
  INTEGRATION_BASES,
  INTEGRATION_PROVIDERS,
  type IntegrationConnection,
  type IntegrationProvider,
} from '#shared/project/integrations'
import { isUuid } from '#shared/team/tasks'

const LABEL = 120
const SECRET = /^[^\r\n\0]{1,16000}$/
const RESOURCE = 250
const SEGMENT = /^[\w-][\w.-]*$/
const KEY = /^[a-z][\w-]{0,80}$/i
const EMAIL = /^[^\s:@]+@[^\s:@]+\.[^\s:@]+$/
const ENCODED = /%(?:2f|5c|2e)/i

/** A connection as the file keeps it. The token is sealed together with the record, and so bound to its address. */
export interface SealedConnection {
  connection: IntegrationConnection
  ciphertext: string
}

function checkedBase(value: unknown): string {
  const url = URL.canParse(textOrEmpty(value)) ? new URL(textOrEmpty(value)) : undefined
  if (
    url?.protocol !== 'https:' ||
    !url.hostname ||
    url.username ||
    url.password ||
    /[?#]/.test(textOrEmpty(value)) ||
    ENCODED.test(url.pathname)
  )
    throw new Error('Нужен HTTPS API URL без логина, пароля и query')
  return url.href.replace(/\/$/, '')
}

function checkedResource(provider: IntegrationProvider, value: unknown): string {
  const resource = textOrEmpty(value)
  const segments = resource.split('/')
  if (resource.length > RESOURCE || !segments.every((segment) => SEGMENT.test(segment)))
    throw new Error('Проверьте идентификатор проекта')
  if ((provider === 'github' || provider === 'sentry') && segments.length !== 2)
    throw new Error('Укажите owner/repo или organization/project')
  if ((provider === 'jira' || provider === 'linear') && !KEY.test(resource))
    throw new Error('Укажите ключ проекта или команды')
  return resource
}

/** Checks what the user typed; the token itself is no part of the result. */
export function validateConnection(input: unknown): IntegrationConnection {
  const { id, provider: named, label, secret, confirmed, baseUrl, resource, email } = objectOrEmpty(input)
  const provider = INTEGRATION_PROVIDERS.find((known) => known === named)
  const sound = isUuid(id) && trimmed(textOnly(label)) && textOrEmpty(label).length <= LABEL
  if (!provider || !sound || !SECRET.test(textOrEmpty(secret)) || confirmed !== true)
    throw new Error('Проверьте подключение и подтвердите передачу ключа выбранному API')
  const base = checkedBase(baseUrl)
  if (provider === 'linear' && base !== INTEGRATION_BASES.linear)
    throw new Error(`Linear API: только ${new URL(INTEGRATION_BASES.linear).host}`)
  const connection = {
    id,
    provider,
    label: trimmed(label),
    baseUrl: base,
    resource: checkedResource(provider, resource),
  }
  if (provider !== 'jira') return connection
  if (!EMAIL.test(textOrEmpty(email))) throw new Error('Jira: укажите email владельца API-токена')
  return { ...connection, email: textOrEmpty(email) }
}

/** The members in a fixed order, so that equal records have equal texts. */
const recordText = ({ id, provider, label, baseUrl, resource, email }: IntegrationConnection) =>
  JSON.stringify([id, provider, label, baseUrl, resource, email])

export const sameConnection = (a: IntegrationConnection, b: IntegrationConnection): boolean =>
  recordText(a) === recordText(b)

export function createVault(keychain: Keychain) {
  function requireKeychain() {
    if (!keychain.available()) throw new Error(NO_KEYCHAIN)
  }
  return {
    seal(connection: IntegrationConnection, secret: string): SealedConnection {
      requireKeychain()
      return { connection, ciphertext: sealText(keychain, JSON.stringify({ connection, secret })) }
    },
    /** Refuses a token whose connection was edited in the file, for example towards another address. */
    open({ connection, ciphertext }: SealedConnection): string {
      requireKeychain()
      const sealed = objectOrEmpty(JSON.parse(openText(keychain, ciphertext) ?? 'null'))
      const bound = objectOrEmpty(sealed.connection) as unknown as IntegrationConnection
      if (typeof sealed.secret !== 'string' || !sameConnection(bound, connection))
        throw new Error('Адрес подключения изменён вне настроек. Введите ключ заново.')
      return sealed.secret
    },
  }
}
