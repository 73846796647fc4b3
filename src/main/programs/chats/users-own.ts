// Without a project's settings Claude Code also leaves out some that the user has made himself: the servers that he added
// for this project alone, and what lies in his home folder above it. So it gets them from us.
//
// His own programs would obey the project in whose folder Claude Code starts them: `npx` takes a package from its
// `node_modules` and its registry from `.npmrc`. So his servers start elsewhere, and his hooks, which are there to work on
// the project, not at all.

import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { claudeConfigJson, codexConfig, folderOutsideProjects, readForeignObject } from '#main/base/platform'
import { foldersOfAnswer, foldersOfCheckout } from '#main/base/trust'
import { claudeSettingsFor } from '#main/programs/sessions'
import { isRecord, objectOrEmpty, onlyTexts } from '#shared/base'
import { isInside, platform } from '#shared/platform'
import type { ChatEngineId } from '#shared/programs/chats'

const textOf = (path: string) => readFile(path, 'utf8').catch(() => '') // most users have none
const fieldsOf = async (path: string) => objectOrEmpty(await readForeignObject(path))

export interface UsersOwn {
  /** In Claude Code's own form. */
  servers: Record<string, unknown>
  notes: string
  /** What keeps Claude Code from starting others in the project, as those of plugins. */
  settings: Record<string, unknown>
}

export const NOTHING_OWN: UsersOwn = { servers: {}, notes: '', settings: {} }

/** How the user's settings sign Claude Code in, and for which model. */
const SIGN_IN = ['apiKeyHelper', 'awsAuthRefresh', 'awsCredentialExport', 'gcpAuthRefresh', 'env', 'model']

/** The path as Claude Code has it in its rules, also under Windows. */
export const inRules = (path: string) =>
  path.replace(/^([a-z]):/i, (_, disk) => `/${disk.toLowerCase()}`).replaceAll('\\', '/')

/**
 * Of the user's settings, which Claude Code leaves out in a chat that only reads, those without which it can't work, and what he
 * forbids it. `project`: a folder whose settings count too.
 */
export async function settingsForReading(claudeFolder: string, project?: string): Promise<Record<string, unknown>> {
  const all = await claudeSettingsFor(claudeFolder, project)
  const settings = all.at(-1) ?? {}
  const deny = all.flatMap(({ permissions }, at) => {
    // Such a path begins at the folder to which the settings belong.
    const root = inRules((at < all.length - 1 && project) || claudeFolder)
    return onlyTexts(objectOrEmpty(permissions).deny).map((rule) =>
      rule.replace(/^Read\(\/(?!\/)/, () => `Read(/${root}/`),
    )
  })
  return {
    ...Object.fromEntries(SIGN_IN.filter((name) => name in settings).map((name) => [name, settings[name]])),
    ...(deny.length > 0 && { permissions: { deny } }),
  }
}

/** The command interpreter of Windows would act on these. */
const NOT_FOR_CMD = /["&|<>^%]/

/** Claude Code itself starts every server in the chat's folder. Nothing for a server that is reached by its address. */
function commandIn(folder: string, server: unknown): string[] | undefined {
  const { command, args } = objectOrEmpty(server)
  if (typeof command !== 'string') return undefined
  const words = [command, ...onlyTexts(args)]
  if (!platform.isWindows) return ['sh', '-c', 'cd "$0" && exec "$@"', folder, ...words]
  return words.some((word) => NOT_FOR_CMD.test(word))
    ? undefined
    : ['cmd', '/d', '/c', 'cd', '/d', folder, '&&', ...words]
}

/** The servers that he has added for himself, for all projects or for this one, without those that he has switched off here. */
async function ownServers(cwd: string): Promise<Record<string, unknown>> {
  const home = homedir()
  const [config, ofHome, folders] = await Promise.all([
    fieldsOf(claudeConfigJson()),
    isInside(home, cwd) ? fieldsOf(join(home, '.mcp.json')) : objectOrEmpty(undefined),
    foldersOfAnswer(cwd),
  ])
  const projects = objectOrEmpty(config.projects)
  const records = folders.map((folder) => objectOrEmpty(projects[folder.replaceAll('\\', '/')]))
  const servers: Record<string, unknown> = Object.assign(
    {},
    ...[config, ofHome, ...records].map(({ mcpServers }) => objectOrEmpty(mcpServers)),
  )
  for (const { disabledMcpServers, disabledMcpjsonServers } of records) {
    for (const name of [...onlyTexts(disabledMcpServers), ...onlyTexts(disabledMcpjsonServers)]) delete servers[name]
  }
  return servers
}

export async function usersOwn(cwd: string): Promise<UsersOwn> {
  const home = homedir()
  const [servers, notes, elsewhere] = await Promise.all([
    ownServers(cwd),
    isInside(home, cwd) ? textOf(join(home, 'CLAUDE.md')) : '',
    folderOutsideProjects(),
  ])
  const allowed: object[] = [{ serverUrl: '*' }]
  for (const [name, server] of Object.entries(servers)) {
    const serverCommand = commandIn(elsewhere, server)
    if (!serverCommand || !isRecord(server)) continue
    const [command, ...args] = serverCommand
    servers[name] = { ...server, command, args }
    allowed.push({ serverCommand })
  }
  return { servers, notes, settings: { disableAllHooks: true, allowedMcpServers: allowed } }
}

/** Codex notes there too, by tool, what it may always call. That is no reason to end what the agent has left running. */
const withoutTools = (key: string, value: unknown) => (key === 'tools' ? undefined : value)

/**
 * By program, what the user has set up in its own files or the project's, as by "claude mcp add" or in an editor, and it reads
 * only as it starts: servers, plugins, and what Codex is told and forbidden, also by hooks. The chats of OpenCode have none of
 * that. Folders without any of it don't count: they come and go with a repository around the project.
 */
export const setupOf: Partial<Record<ChatEngineId, (cwd: string, home: string) => Promise<string>>> = {
  async claude(cwd, home) {
    const folders = await foldersOfCheckout(cwd)
    const [servers, settings, ...ofProject] = await Promise.all([
      ownServers(cwd),
      claudeSettingsFor(home, cwd),
      ...folders.map((folder) => fieldsOf(join(folder, '.mcp.json'))),
    ])
    const plugins = settings.map(({ enabledPlugins }) => enabledPlugins)
    return JSON.stringify([servers, plugins, ofProject.map(({ mcpServers }) => mcpServers).filter(Boolean)])
  },
  async codex(cwd, home) {
    const homes = [home, ...(await foldersOfCheckout(cwd)).map((folder) => join(folder, '.codex'))]
    const ownHooks = await Promise.all(homes.map((folder) => textOf(join(folder, 'hooks.json'))))
    const setup = homes
      .map(codexConfig)
      .map(({ mcp_servers, plugins, developer_instructions, default_permissions, permissions, hooks }, at) => [
        [mcp_servers, plugins, developer_instructions],
        [default_permissions, permissions],
        [hooks, ownHooks[at]],
      ])
      .filter((parts) => parts.flat().some(Boolean))
    return JSON.stringify(setup, withoutTools)
  },
}
