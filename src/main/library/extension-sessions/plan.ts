import { CLAUDE_TOKEN, keyCommand } from '#main/base/platform'
import type { Credential, ExtensionManager } from '#main/library/extensions'
import type { NetPlan } from '#main/programs/chats'
import { withoutVendor } from '#main/programs/network'
import type { ExtensionSelection } from '#shared/library/items'

export type Engine = ExtensionSelection['engine']
type Env = Record<string, string>

export type AiProvider = NonNullable<ReturnType<ExtensionManager['providers']['ai']['get']>>

const CODEX_PROVIDER = 'yelto_extension'
/** Under this name the key reaches programs that are told where to look for it. */
const KEY_VARIABLE = 'YELTO_EXTENSION_AI_KEY'

/** Variables with which the guard signs Claude Code in. They would mix with the provider's key and models. */
const CLAUDE_ACCOUNT = /^(?:ANTHROPIC_|CLAUDE_AUTOCOMPACT_|CLAUDE_CODE_(?!PLUGIN_))/

const withoutAccount = (env: Env = {}): Env =>
  Object.fromEntries(Object.entries(env).filter(([name]) => name !== CLAUDE_TOKEN && !CLAUDE_ACCOUNT.test(name)))

/** The session pays with the key of the provider that the user has chosen, and has no other sign-in. */
export async function withAiProvider(
  plan: NetPlan,
  engine: Engine,
  { title, baseUrl }: Pick<AiProvider, 'title' | 'baseUrl'>,
  model: string,
  { secret }: Pick<Credential, 'secret'>,
): Promise<NetPlan> {
  if (engine === 'codex') {
    const provider = { name: title, base_url: baseUrl, env_key: KEY_VARIABLE, wire_api: 'responses' }
    const providerConfig = { model_provider: CODEX_PROVIDER, model, model_providers: { [CODEX_PROVIDER]: provider } }
    return { ...plan, env: { ...plan.env, [KEY_VARIABLE]: secret }, model, providerConfig }
  }
  // Empty, not absent: else a token of the user's own settings would be used.
  const open = { ANTHROPIC_BASE_URL: baseUrl, ANTHROPIC_AUTH_TOKEN: '', CLAUDE_CODE_OAUTH_TOKEN: '' }
  const users = await withoutVendor()
  return {
    ...plan,
    env: { ...withoutAccount(plan.env), ...users.env, ...open, ANTHROPIC_API_KEY: secret },
    settingsEnv: { ...withoutAccount(plan.settingsEnv), ...users.settingsEnv, ...open },
    apiKeyHelper: '',
    model,
  }
}

/**
 * In a terminal Claude Code asks about a key in its environment, and recommends "No": then it would send the user's own
 * login to the service. A key that a command names it takes without a question.
 */
export function withKeyCommand({ env, settingsEnv, ...plan }: NetPlan): NetPlan {
  const { ANTHROPIC_API_KEY: key, ...others } = env
  if (!key) return { env, settingsEnv, ...plan }
  const hidden = { ANTHROPIC_API_KEY: '' }
  return {
    ...plan,
    env: { ...others, ...hidden, [KEY_VARIABLE]: key },
    settingsEnv: { ...settingsEnv, ...hidden },
    apiKeyHelper: keyCommand(KEY_VARIABLE),
  }
}
