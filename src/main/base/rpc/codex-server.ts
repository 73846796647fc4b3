import { codexProxies } from '#main/base/platform'
import { stdioServerEntry } from './stdio-bridge.ts'

type Env = Readonly<Record<string, string | undefined>>

/**
 * Codex's own file replaces the exceptions that keep a proxy of any name, from there or the environment, out of our requests.
 * Neither "localhost" nor "*" means our address.
 */
function losesLoopback(env: Env): boolean {
  const { NO_PROXY } = codexProxies(env.CODEX_HOME?.trim() || undefined)
  return NO_PROXY !== undefined && !/127\.0\.0\.(?:1|0\/)/.test(NO_PROXY)
}

/**
 * How a Codex with this environment reaches one of our servers: by itself, or by our script where a proxy could get the
 * request and the token in it. Everybody can read a command line, so the token goes into the environment, as this `variable`.
 */
export function codexServer(url: string, variable: string, env: Env) {
  if (losesLoopback(env)) {
    const { command, args } = stdioServerEntry({ variable })
    return { env: { [variable]: url }, server: { command, args, env_vars: [variable] } }
  }
  const tokenAt = url.lastIndexOf('/') + 1
  return {
    env: { [variable]: url.slice(tokenAt) },
    server: { url: url.slice(0, tokenAt), bearer_token_env_var: variable },
  }
}

/** The same for one that is told of the server by a message. */
export function codexServerWithToken(url: string, env: Env) {
  if (!losesLoopback(env)) return { url }
  const { type: _known, ...server } = stdioServerEntry({ url })
  return server
}
