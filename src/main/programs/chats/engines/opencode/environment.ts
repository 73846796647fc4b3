import { join } from 'node:path'
import { yeltoPath } from '#main/base/platform'
import { oneOf, parsedOrNothing } from '#shared/base'
import {
  isLoopbackEndpoint,
  isModelId,
  normalizeEndpoint,
  OPENCODE_PROTOCOLS,
  OPENCODE_PROVIDERS,
  type OpenCodeProtocol,
  type OpenCodeProvider,
} from '#shared/programs/harness'

type Env = Record<string, string>

const BUILT_IN: OpenCodeProvider[] = ['openai', 'anthropic', 'google']
const ADAPTERS: Record<OpenCodeProtocol, string> = {
  'chat-completions': '@ai-sdk/openai-compatible',
  responses: '@ai-sdk/openai',
  anthropic: '@ai-sdk/anthropic',
}

const OWN_KEY = 'YELTO_OPENCODE_API_KEY'
/** Vendors name their keys in many ways, and OpenCode knows them all. */
const CREDENTIAL = /API_?KEY|_TOKEN$|_BEARER_TOKEN|ACCESS_KEY|SERVICE_KEY|_CREDENTIALS$/i
/**
 * For remote models whose limits are not known; nearly all hold as much. Without any, OpenCode shortens a conversation only
 * when it is refused, and then begins the turn anew, with all that it has done already.
 */
const USUAL_LIMIT = { context: 128_000, output: 32_000 }
/** Settings of the user's own OpenCode: they could name another store, or allow what a read-only chat forbids. */
const USERS_SETTING = /^OPENCODE_(?!DISABLE_)/i

/** The last rule that matches holds. */
const READ_ONLY = { '*': 'deny', read: 'allow', glob: 'allow', grep: 'allow', list: 'allow', question: 'allow' }

/** The rules of a session. */
export const permissionRules = (readOnly?: boolean) =>
  Object.entries(readOnly ? READ_ONLY : { '*': 'ask' }).map(([permission, action]) => ({
    permission,
    pattern: '*',
    action,
  }))

export const managedHome = () => yeltoPath('managed', 'opencode')

/** Keeps the sessions, settings and prompt history of chats apart from the user's own OpenCode. */
export function managedOpenCodeEnvironment(): Env {
  const home = managedHome()
  return {
    OPENCODE_DISABLE_AUTOUPDATE: 'true',
    OPENCODE_DISABLE_DEFAULT_PLUGINS: 'true',
    OPENCODE_DISABLE_PROJECT_CONFIG: 'true',
    XDG_CONFIG_HOME: join(home, 'config'),
    XDG_DATA_HOME: join(home, 'data'),
    XDG_CACHE_HOME: join(home, 'cache'),
    XDG_STATE_HOME: join(home, 'state'),
    OPENCODE_CONFIG_DIR: join(home, 'config', 'opencode'),
  }
}

/**
 * OpenCode takes the skills that other agents have in a project like settings of the user's. Without them it leaves out his
 * own as well, so it is told where those are.
 */
export const WITHOUT_PROJECT_SKILLS = {
  env: { OPENCODE_DISABLE_EXTERNAL_SKILLS: 'true' },
  config: { skills: { paths: ['~/.claude/skills', '~/.agents/skills'] } },
}

/**
 * Where a plugin is to be loaded, OpenCode first installs a package that plugins may use. Ours needs none, and the chat would
 * wait for that, or fail where npm's registry is out of reach.
 */
export const WITHOUT_INSTALLING = { npm_config_offline: 'true' }

/** OpenCode's configuration with the one provider of the stored connection. It names the key's variable, not the key. */
export function managedProviderConfig(env: Env, readOnly?: boolean) {
  const provider = oneOf(OPENCODE_PROVIDERS, undefined)(env.YELTO_OPENCODE_PROVIDER)
  if (!provider) throw new Error('Не выбрано подключение AI для OpenCode')
  const baseURL = normalizeEndpoint(env.YELTO_OPENCODE_BASE_URL)
  const isLocal = baseURL && isLoopbackEndpoint(baseURL)
  if (!env[OWN_KEY] && !isLocal) {
    throw new Error('Не указан API-ключ для удалённого провайдера')
  }
  const model = env.YELTO_OPENCODE_MODEL ?? ''
  const custom = !BUILT_IN.includes(provider)
  if (custom && !(baseURL && isModelId(model))) throw new Error('Укажите URL и модель локального/совместимого сервера')
  const protocol = oneOf(OPENCODE_PROTOCOLS, undefined)(env.YELTO_OPENCODE_PROTOCOL || 'chat-completions')
  if (!protocol) throw new Error('Неизвестный протокол модели')
  const limit = parsedOrNothing(env.YELTO_OPENCODE_LIMIT ?? '') ?? (isLocal ? undefined : USUAL_LIMIT)
  const sight = env.YELTO_OPENCODE_SEES && {
    attachment: true,
    modalities: { input: ['text', 'image'], output: ['text'] },
  }
  return {
    autoupdate: false,
    share: 'disabled',
    // With one refusal OpenCode drops the session's other requests, and would end the turn before the model hears of it.
    experimental: { continue_loop_on_deny: true },
    enabled_providers: [provider],
    provider: {
      [provider]: {
        ...(custom && {
          npm: ADAPTERS[protocol],
          name: provider,
          models: { [model]: { name: model, limit, ...sight } },
        }),
        options: { apiKey: env[OWN_KEY] ? `{env:${OWN_KEY}}` : undefined, baseURL },
      },
    },
    permission: readOnly ? READ_ONLY : 'ask',
  }
}

/** The user's environment without what must not reach the server. */
export const inheritedEnvironment = (env: Env): Env =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !(CREDENTIAL.test(name) || USERS_SETTING.test(name))))

/** The key of the stored connection. */
export const connectionKey = ({ [OWN_KEY]: key }: Env): Env => (key ? { [OWN_KEY]: key } : {})
