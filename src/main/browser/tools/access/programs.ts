// How each agent program learns of the tool server. The user sets up nothing.

import { tomlStr } from '#main/base/platform'
import { codexServer } from '#main/base/rpc'
import type { SpawnExtras } from '#main/programs/terminals'

/** In the configuration of every program. */
export const SERVER_NAME = 'yelto-browser'
/** Longer than the longest wait for the human, which is the one at a phone. */
export const TOOL_TIMEOUT_MS = 960_000
const START_TIMEOUT_MS = 20_000

const BROWSER_TOKEN_ENV = 'YELTO_BROWSER_TOKEN'

/** Gives the program of a pane that is to be Codex its way to the server. */
export function addToCodex({ env, configOverrides }: Pick<SpawnExtras, 'env' | 'configOverrides'>, url: string): void {
  const way = codexServer(url, BROWSER_TOKEN_ENV, env)
  Object.assign(env, way.env)
  const server = {
    ...way.server,
    enabled: true,
    startup_timeout_sec: START_TIMEOUT_MS / 1000,
    tool_timeout_sec: TOOL_TIMEOUT_MS / 1000,
  }
  configOverrides.push(`mcp_servers.${SERVER_NAME}=${tomlStr(server)}`)
}
