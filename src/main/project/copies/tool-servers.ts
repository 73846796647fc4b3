import { claudeConfigJson, codexConfig, readForeignObject } from '#main/base/platform'
import { objectOrEmpty } from '#shared/base'
import { claudeEntryKey } from './claude-trust.ts'
import { movePaths } from './contents/moved-paths.ts'
import type { PaneCopy } from './pane-copy.ts'

type Place = Pick<PaneCopy, 'repo' | 'copy'>

/** IntelliJ and its kin, and Xcode: they work on the project that the user has open there, without being given its path. */
const OF_EDITOR =
  /IJ_MCP_SERVER_PORT|com\.intellij\.mcpserver|@jetbrains\/mcp-proxy|(?:localhost|127\.0\.0\.1):6434\d|"mcpbridge"/

const CONFIGURED: Readonly<Record<string, (repo: string) => Promise<Record<string, unknown>>>> = {
  codex: async () => objectOrEmpty(codexConfig().mcp_servers),
  async claude(repo) {
    const { mcpServers, projects } = (await readForeignObject(claudeConfigJson())) ?? {}
    const own = objectOrEmpty(objectOrEmpty(projects)[claudeEntryKey(repo)])
    return { ...objectOrEmpty(mcpServers), ...objectOrEmpty(own.mcpServers) }
  },
}

/**
 * The user's servers of tools that were given the project's path, as for a database or a language server: started from the
 * copy, they still work on his own files and data, as those of his editor do.
 */
async function serversOfMain({ repo, copy }: Place, program: string): Promise<string[]> {
  const servers = (await CONFIGURED[program]?.(repo)) ?? {}
  const move = movePaths(repo, copy)
  return Object.keys(servers).filter((name) => {
    const { enabled, args, env, cwd } = objectOrEmpty(servers[name])
    const given = JSON.stringify([args, env, cwd])
    const isOfMain = OF_EDITOR.test(JSON.stringify(servers[name])) || move(Buffer.from(given)).toString() !== given
    return enabled !== false && isOfMain
  })
}

/** What the program's agent is told of them; nothing where there are none. */
export async function aboutServers(place: Place, program = ''): Promise<string> {
  const names = await serversOfMain(place, program)
  return names.length > 0
    ? `- MCP-серверам ${names.join(', ')} указана основная папка: её файлы и базы через них не меняй и код не проверяй, твоей работы там нет.`
    : ''
}
