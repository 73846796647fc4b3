import { randomUUID } from 'node:crypto'
import { opencodeProfileEnv } from '#main/platform'
import { isRecord } from '#shared/unknown'
import { opencodeConfigDir, syncOpencodePlugin } from './opencode-plugin.ts'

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
export const BROWSER_SERVER = 'yelto-browser'
/** Set as the default when the model router serves OpenCode; the pane's own model would lead past it. */
const ROUTER_MODEL = 'yelto-router/'
const MODEL_NAME = /^[^\s/]+\/\S+$/

function readConfig(text: string | undefined): JsonObject {
  try {
    const config: unknown = JSON.parse(text ?? '')
    return isRecord(config) ? config : {}
  } catch {
    return {}
  }
}

/** The configuration that the pane's environment carries, with our browser tools and the pane's model in it. */
function configContent({ baseEnv, browserUrl, model }: OpencodePaneOptions): string | undefined {
  const config = readConfig(baseEnv.OPENCODE_CONFIG_CONTENT)
  const added: JsonObject = {}
  if (browserUrl) {
    const servers = isRecord(config.mcp) ? config.mcp : {}
    added.mcp = { ...servers, [BROWSER_SERVER]: { type: 'remote', url: browserUrl } }
  }
  const wanted = model?.trim() ?? ''
  const routed = typeof config.model === 'string' && config.model.startsWith(ROUTER_MODEL)
  if (!routed && MODEL_NAME.test(wanted)) added.model = wanted
  return Object.keys(added).length > 0 ? JSON.stringify({ ...config, ...added }) : undefined
}

/** What an OpenCode pane's environment gets from us. */
export function opencodePaneEnv(options: OpencodePaneOptions): Env {
  const { legacy, sessionId, baseEnv } = options
  const env: Env = opencodeProfileEnv()
  const ownFolder = baseEnv.OPENCODE_CONFIG_DIR?.trim()
  const usesOurs = !ownFolder || ownFolder === opencodeConfigDir()
  if (!legacy && usesOurs && syncOpencodePlugin()) {
    env.OPENCODE_CONFIG_DIR = opencodeConfigDir()
    env.YELTO_OC_OWNER = randomUUID()
  }
  if (!legacy && sessionId) env.YELTO_OC_SESSION = sessionId
  const content = configContent(options)
  if (content) env.OPENCODE_CONFIG_CONTENT = content
  return env
}
