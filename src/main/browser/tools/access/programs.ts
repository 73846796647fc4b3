// How each agent program learns of the tool server. The user sets up nothing.
import type { SpawnExtras } from '#main/programs/terminals'

/** In the configuration of every program. */
export const SERVER_NAME = 'yelto-browser'
/** Longer than the longest wait for the human, which is the one at a phone. */
export const TOOL_TIMEOUT_MS = 960_000
const START_TIMEOUT_MS = 20_000

const BROWSER_TOKEN_ENV = 'YELTO_BROWSER_TOKEN'

/** Codex gets the token by its environment: its command line can be read by others. */
export function codexExtras(url: string, token: string): Pick<SpawnExtras, 'env' | 'configOverrides'> {
  const address = url.slice(0, -token.length)
  const server = [
    `url=${JSON.stringify(address)}`,
    `bearer_token_env_var=${JSON.stringify(BROWSER_TOKEN_ENV)}`,
    'enabled=true',
    `startup_timeout_sec=${START_TIMEOUT_MS / 1000}`,
    `tool_timeout_sec=${TOOL_TIMEOUT_MS / 1000}`,
  ]
  return { env: { [BROWSER_TOKEN_ENV]: token }, configOverrides: [`mcp_servers.${SERVER_NAME}={${server.join(', ')}}`] }
}
