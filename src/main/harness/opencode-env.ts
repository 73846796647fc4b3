import { randomUUID } from 'node:crypto'
import { opencodeProfileEnv } from '#main/platform'
import { isRecord } from '#shared/unknown'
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
  /** what the pane's environment is without us */
  baseEnv: Env
}

/** The browser tools in OpenCode's configuration. */
const BROWSER_SERVER = 'yelto-browser'
/** Set as the default when the model router serves OpenCode; the pane's own model would lead past it. */
const ROUTER_MODEL = 'yelto-router/'
/** OpenCode's own provider. Its free hosted models silently stand in for a model that is not to be had. */
const VENDOR = 'opencode'
const MODEL_NAME = /^[^\s/]+\/\S+$/

/** Nothing for a text that is no JSON object; OpenCode may still read it, since it allows comments. */
function readConfig(text = ''): JsonObject | undefined {
  try {
    const config: unknown = JSON.parse(text.trim() || '{}')
    return isRecord(config) ? config : undefined
  } catch {
    return undefined
  }
}

/** The status plugin, our browser tools and the pane's model, as far as the pane gets them. */
function additionsTo(config: JsonObject, { legacy, browserUrl, model }: OpencodePaneOptions): JsonObject {
  const added: JsonObject = {}
  if (!legacy && syncOpencodePlugin()) {
    // "plugin", not the newer "plugins": a program of unknown version may be 1.x.
    added.plugin = [...new Set([...(Array.isArray(config.plugin) ? config.plugin : []), opencodePluginDir()])]
  }
  if (browserUrl) {
    const servers = isRecord(config.mcp) ? config.mcp : {}
    added.mcp = { ...servers, [BROWSER_SERVER]: { type: 'remote', url: browserUrl } }
  }
  const wanted = model?.trim() ?? ''
  const routed = typeof config.model === 'string' && config.model.startsWith(ROUTER_MODEL)
  if (!routed && MODEL_NAME.test(wanted)) added.model = wanted
  return added
}

/** 1.x has no switch for the vendor's free models: none of the vendor's is listed. */
function withoutVendorModels({ provider }: JsonObject): JsonObject {
  return { ...(isRecord(provider) && provider), [VENDOR]: { whitelist: [] } }
}

/**
 * What an OpenCode pane's environment gets from us. All configuration goes through `OPENCODE_CONFIG_CONTENT`, which
 * is laid over the user's files. Never set `OPENCODE_CONFIG_DIR`: in 2.x it replaces the user's folder with his models
 * and permission rules, and prompts then go to the vendor's hosted model.
 */
export function opencodePaneEnv(options: OpencodePaneOptions): Env {
  const { legacy, sessionId, baseEnv } = options
  const env: Env = opencodeProfileEnv()
  if (!legacy && sessionId) env.YELTO_OC_SESSION = sessionId
  const config = readConfig(baseEnv.OPENCODE_CONFIG_CONTENT)
  // What we cannot read stays as the user wrote it; the screen then gives the pane's status.
  if (!config) return env
  const added = additionsTo(config, options)
  if (added.plugin) env.YELTO_OC_OWNER = randomUUID()
  // The pane's model hides the user's default; when it is mistyped or gone, the vendor must not get the prompt.
  if (typeof added.model === 'string' && !added.model.startsWith(`${VENDOR}/`)) {
    if (legacy) added.provider = withoutVendorModels(config)
    else env.OPENCODE_DISABLE_FREE_MODELS = '1'
  }
  if (Object.keys(added).length > 0) env.OPENCODE_CONFIG_CONTENT = JSON.stringify({ ...config, ...added })
  return env
}
