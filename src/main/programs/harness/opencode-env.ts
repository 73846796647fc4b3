import { randomUUID } from 'node:crypto'
import { isAbsolute, join } from 'node:path'
import { isDefaultProfile, opencodeProfileEnv } from '#main/base/platform'
import {
  opencodeConfigs,
  opencodeHome,
  opencodeSessionProvider,
  opencodeSettings,
  readOpencodeConfig,
  readOpencodeFile,
  usersCommandEnv,
} from '#main/programs/sessions'
import { isRecord, listOrEmpty, objectOrEmpty, textOrEmpty } from '#shared/base'
import type { OpencodeChoice } from './choices/opencode.ts'
import { opencodePluginDir, syncOpencodePlugin } from './opencode-plugin.ts'

type Env = Record<string, string>
type JsonObject = Record<string, unknown>

export interface OpencodePaneOptions {
  /** the program is older than version 2: it takes no plugin and no session of ours */
  legacy: boolean
  sessionId?: string
  /** the pane's own address of the browser tools */
  browserUrl?: string
  model?: string
  /** a file with what the agent has to know about its pane */
  instructions?: string
  /** what the session has to go on with */
  chosen?: OpencodeChoice
  /** for the user's own servers, where the pane works in a project that is not trusted */
  elsewhere?: string
  /** what the pane's environment is without us */
  baseEnv: Env
}

/** The browser tools in OpenCode's configuration. */
const BROWSER_SERVER = 'yelto-browser'
/** OpenCode's own limit would cut off a tool that waits for the human. */
const TOOL_TIMEOUT_MS = 960_000
/** The model router's provider. Where it serves OpenCode, its model is the default, and the pane's own would lead past it. */
const ROUTER = 'yelto-router'
/** OpenCode's own provider. Its free hosted models silently stand in for a model that is not to be had. */
const VENDOR = 'opencode'
/**
 * Where a plugin is to be loaded, 1.x first looks into npm's registry for a package that plugins may use, and shows nothing
 * until npm gives up: with npm's own pauses of up to a minute, that takes minutes where the registry is out of reach.
 */
const SHORT_NPM_PAUSES = { npm_config_fetch_retry_mintimeout: '1000', npm_config_fetch_retry_maxtimeout: '2000' }
const MODEL_NAME = /^[^\s/]+\/\S+$/

/** As it stands in the user's own configuration folder. */
function usersSetting(name: 'model' | 'enabled_providers', env: Env): unknown {
  const folder = opencodeSettings(env)
  return (
    readOpencodeFile(join(folder, 'opencode.jsonc'))?.[name] ?? readOpencodeFile(join(folder, 'opencode.json'))?.[name]
  )
}

const isRouted = (config: JsonObject = {}): boolean => ROUTER in objectOrEmpty(config.provider)

function serversIn({ mcp }: JsonObject): JsonObject {
  const { servers } = objectOrEmpty(mcp)
  // So 2.x may have them too.
  return isRecord(servers) && !('type' in servers) ? servers : objectOrEmpty(mcp)
}

/**
 * The servers that OpenCode would start in the pane's folder, for another one: in a stranger's project `npx` takes a package
 * from its `node_modules`. 2.x replaces a server as a whole, so each is told in full.
 */
function ownServersElsewhere(config: JsonObject, { legacy, baseEnv, elsewhere: cwd }: OpencodePaneOptions): JsonObject {
  if (!cwd) return {}
  const configs = opencodeConfigs(baseEnv, legacy).map((path) => readOpencodeFile(path) ?? {})
  const servers: JsonObject = Object.assign({}, ...[...configs, config].map(serversIn))
  const started = Object.entries(servers).flatMap(([name, server]) => {
    const { type, command, cwd: own, environment, enabled, disabled } = objectOrEmpty(server)
    const isOurs = type === 'local' && enabled !== false && !disabled && !isAbsolute(textOrEmpty(own))
    return isOurs ? [[name, { type, command, cwd, environment, enabled: true }]] : []
  })
  return Object.fromEntries(started)
}

/** Our plugins, our browser tools and the pane's model, as far as the pane gets them. */
function additionsTo(config: JsonObject, plugins: string[], options: OpencodePaneOptions): JsonObject {
  const { browserUrl, model, instructions } = options
  const added: JsonObject = {}
  // "plugin", not the newer "plugins", which 1.x does not know.
  if (plugins.length > 0) added.plugin = [...new Set([...listOrEmpty(config.plugin), ...plugins])]
  const browser = browserUrl && { [BROWSER_SERVER]: { type: 'remote', url: browserUrl, timeout: TOOL_TIMEOUT_MS } }
  const servers = { ...ownServersElsewhere(config, options), ...browser }
  if (Object.keys(servers).length > 0) added.mcp = { ...objectOrEmpty(config.mcp), ...servers }
  if (instructions) added.instructions = [...listOrEmpty(config.instructions), instructions]
  const wanted = model?.trim() ?? ''
  const routed = typeof config.model === 'string' && config.model.startsWith(`${ROUTER}/`)
  if (!routed && MODEL_NAME.test(wanted)) added.model = wanted
  // A list of the only providers that the user wants to see would shut ours out. 2.x heeds none but his.
  const wantedProviders = config.enabled_providers ?? usersSetting('enabled_providers', options.baseEnv)
  if (isRouted(config) && Array.isArray(wantedProviders))
    added.enabled_providers = [...new Set([...wantedProviders, ROUTER])]
  return added
}

/**
 * 1.x has no switch for the vendor's free models, so none of the vendor's is listed, unless the user has an account
 * there. 2.x ignores this list, so it also serves a program of unknown version.
 */
function withoutVendorModels({ provider }: JsonObject, env: Env): JsonObject {
  if (env.OPENCODE_API_KEY || readOpencodeFile(join(opencodeHome(env), 'auth.json'))?.[VENDOR]) return {}
  return { provider: { ...(isRecord(provider) && provider), [VENDOR]: { whitelist: [] } } }
}

/**
 * What an OpenCode pane's environment gets from us. All configuration goes through `OPENCODE_CONFIG_CONTENT`, which
 * is laid over the user's files. Never set `OPENCODE_CONFIG_DIR`: in 2.x it replaces the user's folder with his models
 * and permission rules, and prompts then go to the vendor's hosted model.
 */
export function opencodePaneEnv(options: OpencodePaneOptions): Env {
  const { legacy, sessionId, chosen, baseEnv } = options
  const env: Env = opencodeProfileEnv()
  const ownLogins = !isDefaultProfile()
  const commands = ownLogins ? usersCommandEnv(Object.keys(env), baseEnv) : undefined
  if (!legacy && sessionId) {
    env.YELTO_OC_SESSION = sessionId
    if (chosen) env.YELTO_OC_CHOICE = JSON.stringify(chosen)
  }
  const config = readOpencodeConfig(baseEnv.OPENCODE_CONFIG_CONTENT)
  const plugins = [syncOpencodePlugin() && opencodePluginDir(), commands?.plugin].flatMap((folder) => folder || [])
  const added = config ? additionsTo(config, plugins, options) : {}
  if (added.plugin) Object.assign(env, { YELTO_OC_OWNER: randomUUID() }, commands?.env, legacy && SHORT_NPM_PAUSES)
  // The user's model may be out of reach through us: the pane's model hides it, and may be mistyped or gone; another
  // profile lacks the login for it; or the model router has served the conversation, and does so no longer. The vendor must
  // not get the prompt then.
  const hidesModels = added.model !== undefined || ownLogins
  const wasRouted =
    sessionId && !isRouted(config) && opencodeSessionProvider(sessionId, { ...baseEnv, ...env }) === ROUTER
  if (hidesModels || wasRouted) {
    const chosen = textOrEmpty(added.model ?? config?.model ?? usersSetting('model', baseEnv))
    if (!chosen.startsWith(`${VENDOR}/`)) {
      // 2.x leaves a conversation its model, so there the user may still choose a free one.
      if (hidesModels) env.OPENCODE_DISABLE_FREE_MODELS = '1'
      if (config) Object.assign(added, withoutVendorModels(config, { ...baseEnv, ...env }))
    }
  }
  // What we cannot read stays as the user wrote it; the screen then gives the pane's status.
  if (!config) console.warn('[opencode] OPENCODE_CONFIG_CONTENT не разобран: панель без плагина статуса и своей модели')
  if (Object.keys(added).length > 0) env.OPENCODE_CONFIG_CONTENT = JSON.stringify({ ...config, ...added })
  return env
}
