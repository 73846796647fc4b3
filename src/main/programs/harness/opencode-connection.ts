import { existsSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Keychain } from '#desktop'
import { NO_KEYCHAIN, openText, sealText } from '#main/base/platform'
import { createEvents, type EventSource, isRecord, isText, serialQueue } from '#shared/base'
import { writeJsonAtomic } from '#shared/platform'
import type { OpenCodeConnectionView } from '#shared/programs/harness'
import {
  isLoopbackEndpoint,
  isModelId,
  LOCAL_ENDPOINTS,
  normalizeEndpoint,
  OPENCODE_PROTOCOLS,
  OPENCODE_PROVIDERS,
  type OpenCodeProtocol,
  type OpenCodeProvider,
} from '#shared/programs/harness'

const ROUTER = 'yelto-router'
const KEY_LENGTH = 16_384
/** Providers whose own address OpenCode knows; the first version of the file held only these. */
const BUILT_IN: readonly unknown[] = ['openai', 'anthropic', 'google']

interface ConnectionRecord {
  version: 1 | 2
  provider: OpenCodeProvider
  model: string
  baseUrl?: string
  protocol?: OpenCodeProtocol
  /** the sealed secret in base64; empty for the model router and for a local model without a key */
  ciphertext: string
  source?: typeof ROUTER
}

/** The key is sealed together with the address that it was entered for, so that it is never sent to another one. */
interface Secret {
  apiKey: string
  provider: OpenCodeProvider
  /** empty when there is none */
  baseUrl: string
}

/** The model router, as far as OpenCode's connection needs it. */
export interface OpenCodeRouterSource {
  /** the local bridge's token; empty when there is none */
  key(): string
  /** Gets the bridge running and answers its token. */
  ensure(): Promise<string>
  baseUrl(): string
  /** In tokens, as OpenCode's configuration has them: it shortens a conversation before it reaches them. */
  limitsOf(model: string): { context: number; output: number }
}

export interface OpenCodeConnectionEnv {
  env: {
    YELTO_OPENCODE_API_KEY: string
    YELTO_OPENCODE_PROVIDER: OpenCodeProvider
    YELTO_OPENCODE_MODEL: string
    YELTO_OPENCODE_BASE_URL: string
    YELTO_OPENCODE_PROTOCOL: OpenCodeProtocol
    /** The model's limits as JSON; empty when they are not known. */
    YELTO_OPENCODE_LIMIT: string
  }
  /** provider and model as OpenCode names them together */
  model: string
}

/** `changed`: what programs were started with holds no longer. */
export interface OpenCodeConnection extends EventSource<{ changed: [] }> {
  setOpenCodeRouterSource(source: OpenCodeRouterSource): void
  openCodeConnectionView(): OpenCodeConnectionView
  /**
   * `input` comes from a page: `{router: true, model}` or `{provider, apiKey, model, baseUrl?, protocol?}`. To get the
   * router's key takes a while: `approve` is asked after that, and keeps the old connection by failing.
   */
  saveOpenCodeConnection(input: unknown, approve?: () => Promise<unknown>): Promise<OpenCodeConnectionView>
  removeOpenCodeConnection(): Promise<OpenCodeConnectionView>
  openCodeConnectionEnv(): OpenCodeConnectionEnv
  /** As `openCodeConnectionEnv`, once the router runs when the connection leads through it. */
  openCodeConnectionEnvReady(): Promise<OpenCodeConnectionEnv>
}

type Fields = Record<string, unknown>
const oneOf = <T extends string>(list: readonly T[], value: unknown): value is T =>
  (list as readonly unknown[]).includes(value)

function parseConnection(text: string): ConnectionRecord {
  const { version, provider, model, baseUrl, protocol, ciphertext, source } = (JSON.parse(text) ?? {}) as Fields
  const sound =
    (version === 2 || (version === 1 && BUILT_IN.includes(provider))) &&
    oneOf(OPENCODE_PROVIDERS, provider) &&
    isText(ciphertext) &&
    (source === undefined || (source === ROUTER && provider === 'compatible'))
  if (!sound) throw new Error('Повреждено подключение OpenCode')
  return {
    version,
    provider,
    model: isText(model) ? model : '',
    ciphertext,
    ...(version === 2 && isText(baseUrl) && { baseUrl }),
    ...(version === 2 && oneOf(OPENCODE_PROTOCOLS, protocol) && { protocol }),
    ...(source === ROUTER && { source }),
  }
}

/** What the user entered, checked; fails with the text that says what to mend. */
function checkedInput(input: Fields) {
  const { provider, apiKey, model, protocol = 'chat-completions' } = input
  const keyFits = isText(apiKey) && apiKey.length <= KEY_LENGTH && !/[\r\n\0]/.test(apiKey)
  if (!oneOf(OPENCODE_PROVIDERS, provider) || !keyFits) throw new Error('Проверьте провайдера и API-ключ')
  const given = isText(input.baseUrl) ? input.baseUrl.trim() : ''
  const baseUrl = normalizeEndpoint(given || LOCAL_ENDPOINTS[provider])
  if (!baseUrl && !BUILT_IN.includes(provider)) throw new Error('Укажите базовый URL сервера моделей')
  if (!apiKey && !(baseUrl && isLoopbackEndpoint(baseUrl))) {
    throw new Error('Укажите API-ключ. Без ключа разрешён только локальный сервер')
  }
  if (!oneOf(OPENCODE_PROTOCOLS, protocol)) throw new Error('Неизвестный протокол API')
  if (!isModelId(model)) throw new Error('Укажите идентификатор модели провайдера')
  return { provider, apiKey, model, protocol, baseUrl }
}

/** The model connection of OpenCode chats and tasks, in `opencode-connection.json` of the profile data folder. */
export function createOpenCodeConnection({
  folder,
  keychain,
  keysSettled,
}: {
  folder: string
  keychain: Keychain
  /** The key ring may still ask for its password. */
  keysSettled(): Promise<unknown>
}): OpenCodeConnection {
  const path = join(folder, 'opencode-connection.json')
  let router: OpenCodeRouterSource | undefined
  const changes = serialQueue()
  const events = createEvents<{ changed: [] }>('opencode-connection')

  const read = () => (existsSync(path) ? parseConnection(readFileSync(path, 'utf8')) : undefined)
  // The file names the user's provider and holds an encrypted key: only its owner may read it.
  const write = (record: ConnectionRecord) => writeJsonAtomic(path, record, { backup: false, mode: 0o600 })

  function view(): OpenCodeConnectionView {
    const record = read()
    if (!record) return { provider: 'openai', configured: false, model: '' }
    const { provider, model, baseUrl, protocol, source } = record
    return { provider, configured: true, model, baseUrl, protocol, ...(source && { router: true }) }
  }

  /** Makes changes one by one: a save that is still being written must not bring back a key that was removed since. */
  function change(work: () => Promise<void>): Promise<OpenCodeConnectionView> {
    return changes.run(async () => {
      await work()
      events.emit('changed')
      return view()
    })
  }

  async function routerRecord(model: unknown): Promise<ConnectionRecord> {
    if (!router) throw new Error('Yelto Router ещё не запущен в приложении')
    if (!isModelId(model)) throw new Error('Выберите модель Yelto Router')
    await router.ensure()
    return {
      version: 2,
      provider: 'compatible',
      model,
      baseUrl: normalizeEndpoint(router.baseUrl()),
      protocol: 'chat-completions',
      ciphertext: '',
      source: ROUTER,
    }
  }

  function ownRecord(input: Fields): ConnectionRecord {
    const { provider, apiKey, model, protocol, baseUrl } = checkedInput(input)
    if (!apiKey) return { version: 2, provider, model, baseUrl, protocol, ciphertext: '' }
    if (!keychain.available()) throw new Error(`API-ключ не сохранён. ${NO_KEYCHAIN}`)
    const secret: Secret = { apiKey, provider, baseUrl: baseUrl ?? '' }
    return { version: 2, provider, model, baseUrl, protocol, ciphertext: sealText(keychain, JSON.stringify(secret)) }
  }

  function openKey({ version, provider, baseUrl = '', ciphertext }: ConnectionRecord): string {
    if (!ciphertext) return ''
    if (!keychain.available()) throw new Error('Ключница ОС недоступна. Откройте её и перезапустите YeltoCode')
    const opened = openText(keychain, ciphertext)
    if (opened === undefined) {
      throw new Error('Ключ OpenCode не расшифрован: ключница ОС закрыта или сменилась. Введите ключ заново')
    }
    if (version === 1) return opened
    const secret = JSON.parse(opened) as Partial<Secret> | null
    if (secret?.provider !== provider || secret.baseUrl !== baseUrl || !isText(secret.apiKey)) {
      throw new Error('Адрес подключения изменён вне настроек. Введите ключ заново')
    }
    return secret.apiKey
  }

  function connectionEnv(): OpenCodeConnectionEnv {
    const record = read()
    if (!record) throw new Error('Подключите API или локальную модель в настройках OpenCode этого чата')
    const { provider, model, baseUrl = '', protocol = 'chat-completions', source } = record
    const key = source ? router?.key() : openKey(record)
    if (source && !key) throw new Error('Ключ Yelto Router ещё не получен — откройте Настройки → Yelto Router')
    return {
      env: {
        YELTO_OPENCODE_API_KEY: key ?? '',
        YELTO_OPENCODE_PROVIDER: provider,
        YELTO_OPENCODE_MODEL: model,
        YELTO_OPENCODE_BASE_URL: (source && router?.baseUrl()) || baseUrl,
        YELTO_OPENCODE_PROTOCOL: source ? 'chat-completions' : protocol,
        YELTO_OPENCODE_LIMIT: source && router ? JSON.stringify(router.limitsOf(model)) : '',
      },
      model: `${provider}/${model}`,
    }
  }

  return {
    on: events.on,
    setOpenCodeRouterSource(source) {
      router = source
    },
    openCodeConnectionView: view,
    async saveOpenCodeConnection(input, approve) {
      if (!isRecord(input)) throw new Error('Проверьте параметры подключения')
      return change(async () => {
        const record = input.router === true ? await routerRecord(input.model) : ownRecord(input)
        await approve?.()
        await write(record)
      })
    },
    removeOpenCodeConnection: () => change(() => rm(path, { force: true })),
    openCodeConnectionEnv: connectionEnv,
    async openCodeConnectionEnvReady() {
      if (view().router) await router?.ensure()
      else if (read()?.ciphertext && !keychain.available()) await keysSettled()
      return connectionEnv()
    },
  }
}
