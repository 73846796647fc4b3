// What the agent programs' own configuration says is installed.

import { existsSync } from 'node:fs'
import { join, relative, resolve, sep } from 'node:path'
import { topLevelOrNone } from '#main/base/git'
import { claudeConfigJson, claudeHome, readForeignObject } from '#main/base/platform'
import { idOrNothing, isRecord, onlyObjects, parsedOrNothing } from '#shared/base'
import type { InstallScope } from '#shared/library/items'
import { isInside } from '#shared/platform'
import { memberOf, serversFile } from '../install/server-config.ts'

const samePath = (path: string): string =>
  resolve(path)
    .replace(/[/\\]+$/, '')
    .replaceAll('\\', '/')
    .toLowerCase()

/** A folder with those above it in its repository: agent programs also read the project files of these. */
export async function projectFolders(cwd: string | undefined): Promise<string[]> {
  if (!cwd) return []
  const top = await topLevelOrNone(cwd).catch(() => '') // git does not open it, and the folder stands for itself
  const above = top && isInside(top, cwd) ? relative(top, cwd).split(sep).filter(Boolean) : []
  return [cwd, ...above.map((_, steps) => join(cwd, ...Array(steps + 1).fill('..')))]
}

/** The MCP servers that Claude Code has in a folder: the user's, those noted for the folder, and the project's. */
export async function configuredMcpNames([cwd, ...above]: readonly string[]): Promise<string[]> {
  const config = await readForeignObject(claudeConfigJson())
  const names = Object.keys(memberOf(config, 'mcpServers'))
  if (cwd) {
    const folders = [cwd, ...above]
    // It notes them for the repository, wherever in it they were added.
    const places = new Set(folders.map(samePath))
    for (const [folder, entry] of Object.entries(memberOf(config, 'projects'))) {
      if (isRecord(entry) && places.has(samePath(folder))) names.push(...Object.keys(memberOf(entry, 'mcpServers')))
    }
    for (const folder of folders) {
      names.push(...Object.keys(memberOf(await readForeignObject(serversFile('project', folder)), 'mcpServers')))
    }
  }
  return [...new Set(names)]
}

/** The folders in which the user has worked with Claude Code. */
export const knownFolders = async (): Promise<string[]> =>
  Object.keys(memberOf(await readForeignObject(claudeConfigJson()), 'projects'))

export const hasMcpServer = async (name: string, scope: InstallScope, root?: string): Promise<boolean> =>
  Object.hasOwn(memberOf(await readForeignObject(serversFile(scope, root)), 'mcpServers'), name)

/** Where Claude Code keeps the plugins of a level. */
const pluginsFile = (scope: InstallScope, root = ''): string =>
  join(scope === 'user' ? claudeHome() : join(root, '.claude'), 'settings.json')

/** Whether the plugin is configured, also when it is switched off. */
export async function hasPlugin(name: string, scope: InstallScope, root?: string): Promise<boolean> {
  const plugins = memberOf(await readForeignObject(pluginsFile(scope, root)), 'enabledPlugins')
  return Object.keys(plugins).some((id) => pluginOf(id) === name.toLowerCase())
}

/** There is a file that names the servers or plugins of a level, and nobody can say which. */
export async function isDamaged(via: 'mcp-add-json' | 'plugin', scope: InstallScope, root?: string): Promise<boolean> {
  const file = (via === 'plugin' ? pluginsFile : serversFile)(scope, root)
  return existsSync(file) && !(await readForeignObject(file))
}

/** The name without its marketplace, to compare. */
export const pluginOf = (id: string): string => (id.split('@', 1)[0] ?? '').toLowerCase()

/** Parts of Claude Code itself, which nobody has installed. */
const OWN_PLUGIN = '@builtin'

/** The plugins that Claude Code has in a folder. It also lists those of all other projects. */
export function parsePluginList(output: string, cwd = ''): string[] {
  // Claude Code may have written other lines before its answer.
  const start = output.indexOf('[')
  const entries = onlyObjects(start < 0 ? [] : parsedOrNothing(output.slice(start)))
  const isHere = (project: unknown) => typeof project !== 'string' || (cwd && samePath(project) === samePath(cwd))
  const ids = entries.flatMap(({ id, projectPath }) => (isHere(projectPath) && idOrNothing(id)) || [])
  return ids.filter((id) => !id.endsWith(OWN_PLUGIN))
}
