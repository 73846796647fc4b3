// MCP servers in the configuration files of other programs, which all write them a little differently.
import { parse } from 'smol-toml'
import { isRecord, objectOrEmpty, plainJson, textOnly } from '#shared/base'
import type { ImportCandidate, ImportServer, OauthClient } from '#shared/library/items'
import { serverCandidate } from './names.ts'

const WEB = /^https?:\/\//i
export const looseJson = (text: string): unknown => JSON.parse(plainJson(text))

function stringMap(value: unknown): Record<string, string> | undefined {
  const entries = Object.entries(isRecord(value) ? value : {}).filter(
    ([name, item]) => /^[a-z_][\w-]{0,127}$/i.test(name) && ['string', 'number', 'boolean'].includes(typeof item),
  )
  return entries.length > 0 ? Object.fromEntries(entries.map(([name, item]) => [name, String(item)])) : undefined
}

/** Nothing else of it: a secret would go on unmasked. */
function clientIn(value: unknown): OauthClient | undefined {
  const { clientId, callbackPort } = objectOrEmpty(value)
  if (typeof clientId !== 'string') return undefined
  return { clientId, ...(typeof callbackPort === 'number' && { callbackPort }) }
}

export function normServer(entry: unknown): ImportServer | undefined {
  if (!isRecord(entry)) return undefined
  const url = [entry.url, entry.serverUrl, entry.httpUrl].find((address) => typeof address === 'string')
  if (typeof url === 'string' && url) {
    if (!WEB.test(url)) return undefined
    const type = String(entry.type ?? entry.transport).toLowerCase() === 'sse' ? 'sse' : 'http'
    const headers = stringMap(entry.headers)
    const oauth = clientIn(entry.oauth)
    return { type, url, ...(headers && { headers }), ...(oauth && { oauth }) }
  }
  const command = textOnly(entry.command)?.trim()
  if (!command) return undefined
  const args = Array.isArray(entry.args) ? entry.args.filter((arg) => typeof arg === 'string') : []
  const env = stringMap(entry.env)
  return { command, args, ...(env && { env }) }
}

function candidatesIn(servers: Record<string, unknown>, from: string): ImportCandidate[] {
  return Object.entries(servers).flatMap(([name, entry]) => {
    const server = normServer(entry)
    return server && objectOrEmpty(entry).disabled !== true ? [serverCandidate(server, from, name)] : []
  })
}

export function parseMcpJson(value: unknown, from = 'JSON'): ImportCandidate[] {
  if (!isRecord(value)) return []
  const maps = [
    value.mcpServers,
    value.servers,
    objectOrEmpty(value.mcp).servers,
    value['mcp.servers'],
    value.mcp_servers,
  ].filter(isRecord)
  if (maps.length > 0) return maps.flatMap((map) => candidatesIn(map, from))
  const single = normServer(value)
  if (!single) return candidatesIn(value, from)
  return value.disabled === true ? [] : [serverCandidate(single, from, textOnly(value.name))]
}

/** A pasted piece may stand among other text, and one broken table must not hide the others. */
function soundTables(text: string): string {
  let sound = ''
  for (const table of text.split(/^(?=\s*\[)/m)) {
    if (!/^\s*\[\s*mcp_servers\s*\./.test(table)) continue
    try {
      parse(sound + table)
      sound += table
    } catch {} // left out
  }
  return sound
}

export function codexServers(text: string): Record<string, unknown> {
  try {
    return objectOrEmpty(parse(text).mcp_servers)
  } catch {
    return objectOrEmpty(parse(soundTables(text)).mcp_servers)
  }
}

export function parseCodexToml(text: string, from = 'Codex'): ImportCandidate[] {
  return Object.entries(codexServers(text)).flatMap(([name, entry]) => {
    const {
      http_headers,
      headers = http_headers,
      bearer_token_env_var: variable,
      enabled,
      ...rest
    } = objectOrEmpty(entry)
    const bearer = typeof variable === 'string' && { Authorization: `Bearer \${${variable}}` }
    const server = enabled !== false && normServer({ ...rest, headers: { ...objectOrEmpty(headers), ...bearer } })
    return server ? [serverCandidate(server, from, name)] : []
  })
}
