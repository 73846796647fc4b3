import { join } from 'node:path'
import { claudeConfigJson, readForeignObject } from '#main/base/platform'
import { isRecord } from '#shared/base'
import type { InstallScope } from '#shared/library/items'

type JsonObject = Record<string, unknown>

export const memberOf = (object: JsonObject | undefined, key: string): JsonObject => {
  const member = object && Object.hasOwn(object, key) ? object[key] : undefined
  return isRecord(member) ? member : {}
}

/** Where Claude Code keeps the MCP servers of a level. */
export const serversFile = (scope: InstallScope, cwd = ''): string =>
  scope === 'user' ? claudeConfigJson() : join(cwd, '.mcp.json')

export async function configuredServer(
  name: string,
  scope: InstallScope,
  cwd?: string,
): Promise<JsonObject | undefined> {
  const servers = memberOf(await readForeignObject(serversFile(scope, cwd)), 'mcpServers')
  return Object.hasOwn(servers, name) && isRecord(servers[name]) ? servers[name] : undefined
}

const isEmpty = (value: unknown): boolean =>
  Array.isArray(value) ? value.length === 0 : isRecord(value) && Object.keys(value).length === 0

/** Members in one order, and none that says nothing: Claude Code adds `args: []` by itself. */
function canonical(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(canonical)
  if (!isRecord(value)) return value
  const members = Object.keys(value)
    .toSorted()
    .filter((key) => !isEmpty(value[key]))
  return Object.fromEntries(members.map((key) => [key, canonical(value[key])]))
}

const withType = (server: JsonObject): JsonObject =>
  server.type === undefined && server.url === undefined ? { ...server, type: 'stdio' } : server

export const sameMcpServer = (a: JsonObject, b: JsonObject): boolean =>
  JSON.stringify(canonical(withType(a))) === JSON.stringify(canonical(withType(b)))
