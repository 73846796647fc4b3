// What the agent programs' own configuration says is installed.

import { join, resolve } from 'node:path'
import { claudeConfigJson, claudeHome } from '#main/platform'
import type { InstallScope } from '#shared/library'
import { isRecord } from '#shared/unknown'
import { memberOf, readObject, serversFile } from '../install/server-config.ts'

const samePath = (path: string): string =>
  resolve(path)
    .replace(/[/\\]+$/, '')
    .replaceAll('\\', '/')
    .toLowerCase()

/** The MCP servers that Claude Code has in a folder: the user's, those noted for the folder, and the project's. */
export async function configuredMcpNames(cwd: string | undefined): Promise<string[]> {
  const config = await readObject(claudeConfigJson())
  const names = Object.keys(memberOf(config, 'mcpServers'))
  if (cwd) {
    for (const [folder, entry] of Object.entries(memberOf(config, 'projects'))) {
      if (isRecord(entry) && samePath(folder) === samePath(cwd))
        names.push(...Object.keys(memberOf(entry, 'mcpServers')))
    }
    names.push(...Object.keys(memberOf(await readObject(serversFile('project', cwd)), 'mcpServers')))
  }
  return [...new Set(names)]
}

/** The folders in which the user has worked with Claude Code. */
export const knownFolders = async (): Promise<string[]> =>
  Object.keys(memberOf(await readObject(claudeConfigJson()), 'projects'))

export const hasMcpServer = async (name: string, scope: InstallScope, root?: string): Promise<boolean> =>
  Object.hasOwn(memberOf(await readObject(serversFile(scope, root)), 'mcpServers'), name)

/** Also when it is switched off. */
export async function hasPlugin(name: string, scope: InstallScope, root = ''): Promise<boolean> {
  const folder = scope === 'user' ? claudeHome() : join(root, '.claude')
  const plugins = memberOf(await readObject(join(folder, 'settings.json')), 'enabledPlugins')
  return Object.keys(plugins).some((id) => pluginOf(id) === name.toLowerCase())
}

/** The name without its marketplace, to compare. */
export const pluginOf = (id: string): string => (id.split('@', 1)[0] ?? '').toLowerCase()

/** The ids in Claude Code's answer, before which it may have written lines of its own. */
export function parsePluginList(output: string): string[] {
  const start = output.indexOf('[')
  if (start < 0) return []
  try {
    const list: unknown = JSON.parse(output.slice(start))
    const ids = Array.isArray(list) ? list.map((entry) => (isRecord(entry) ? entry.id : '')) : []
    return ids.filter((id): id is string => typeof id === 'string' && id !== '')
  } catch {
    return []
  }
}
