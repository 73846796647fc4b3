import { join } from 'node:path'
import type { Keychain } from '#desktop'
import { NO_KEYCHAIN, openText, sealText } from '#main/base/platform'
import { objectOrEmpty, oneOf, textOnly, textOrEmpty } from '#shared/base'
import { type BrowserRunConfig, RUN_PROVIDERS, type RunProvider } from '#shared/browser'
import { atomicJsonFile } from '#shared/platform'
import { programCan } from '#shared/programs/harness'

type Stored = Omit<BrowserRunConfig, 'hasKey'> & {
  /** By provider. */
  sealedKeys: Partial<Record<RunProvider, string>>
}

/** Written by the first choice of the user. */
export const SETTINGS_FILE = 'settings.json'
const MODEL = /^[\w~/.:+-]{1,120}$/
const MAX_ADDRESS = 1000
const MAX_KEY = 5000
const LOOPBACK = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/
const KEY_VARIABLES: Partial<Record<RunProvider, string>> = {
  typesafe: 'TYPESAFE_API_KEY',
  openrouter: 'OPENROUTER_API_KEY',
}

const DEFAULTS: Stored = {
  provider: 'local',
  model: 'multilingual',
  localUrl: '',
  minConfidence: 0.55,
  planner: 'codex',
  sealedKeys: {},
}

function refuse(reason: string): never {
  throw new Error(reason)
}

/** Any stored or given values over the former ones; throws for those that make no sense. */
function checked(value: unknown, former: Stored): Stored {
  const { provider, model, localUrl, minConfidence, planner } = { ...former, ...objectOrEmpty(value) }
  const known = oneOf(RUN_PROVIDERS, undefined)(provider)
  const sure = typeof minConfidence === 'number' && minConfidence >= 0 && minConfidence <= 1
  if (!known || !MODEL.test(textOrEmpty(model)) || !sure) refuse('Проверьте настройки модели')
  if (!programCan(planner, 'oneShot')) refuse('Выберите Claude Code или Codex для общего плана')
  const address = textOnly(localUrl)?.trim() ?? refuse('Проверьте адрес локальной модели')
  const url = URL.canParse(address) ? new URL(address) : undefined
  if (address.length > MAX_ADDRESS || (address && !/^https?:$/.test(url?.protocol ?? ''))) {
    refuse('Проверьте адрес локальной модели')
  }
  if (url && !LOOPBACK.test(url.hostname)) refuse('Локальная модель должна быть доступна через localhost')
  return { provider: known, model, localUrl: address, minConfidence, planner, sealedKeys: former.sealedKeys }
}

function readStored(value: unknown): Stored {
  const { sealedKeys } = objectOrEmpty(value)
  try {
    return checked(value, { ...DEFAULTS, sealedKeys: objectOrEmpty(sealedKeys) as Stored['sealedKeys'] })
  } catch {
    return DEFAULTS
  }
}

/** Which model decides, and which program helps it. */
export function createRunSettings(folder: string, keychain: Keychain) {
  const file = atomicJsonFile<Stored>(join(folder, SETTINGS_FILE), {
    fallback: () => DEFAULTS,
    normalize: readStored,
  })
  let loading: Promise<Stored> | undefined
  const load = () => (loading ??= file.load())

  const keyOf = ({ provider, sealedKeys }: Stored): string => {
    const sealed = sealedKeys[provider]
    return (sealed && openText(keychain, sealed)) || process.env[KEY_VARIABLES[provider] ?? '']?.trim() || ''
  }
  const viewOf = (stored: Stored): BrowserRunConfig => {
    const { sealedKeys: _keys, ...config } = stored
    return { ...config, hasKey: keyOf(stored) !== '' }
  }

  return {
    config: async () => viewOf(await load()),
    /** The key of the provider in use; empty without one. */
    secret: async () => keyOf(await load()),

    async save(input: unknown): Promise<BrowserRunConfig> {
      const next = checked(input, await load())
      const { apiKey } = objectOrEmpty(input)
      if (apiKey !== undefined) {
        const key = textOnly(apiKey)
        if (key === undefined || key.length > MAX_KEY || /[\r\n]/.test(key)) refuse('Некорректный ключ')
        if (key.trim() && !keychain.available()) refuse(NO_KEYCHAIN)
        const sealed = key.trim() ? sealText(keychain, key.trim()) : undefined
        next.sealedKeys = { ...next.sealedKeys, [next.provider]: sealed }
      }
      await file.write(next)
      loading = Promise.resolve(next)
      return viewOf(next)
    },
  }
}
