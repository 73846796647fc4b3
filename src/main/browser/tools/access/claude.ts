// Claude Code learns of the tool server from a file that its pane's command line names, or else from the project's own.
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { projectFile } from '#main/base/path-guards'
import { reviseFile } from '#main/base/platform'
import { stdioServerEntry } from '#main/base/rpc'
import { excludeServiceFiles } from '#main/project/files'
import { isRecord, objectOrEmpty } from '#shared/base'
import { copyFileAtomic, writeJsonAtomic } from '#shared/platform'
import { SERVER_NAME, TOOL_TIMEOUT_MS } from './programs.ts'
import { tokenFilePath } from './tokens.ts'

const entryFor = (addressFile: string) => ({ ...stdioServerEntry({ file: addressFile }), timeout: TOOL_TIMEOUT_MS })

export const claudeServers = (paneId: string) => ({ [SERVER_NAME]: entryFor(tokenFilePath(paneId)) })

/**
 * For a program without the option. All panes of the project read the same file, so it names the pane by the variable
 * that each has in its environment. The user's other servers stay.
 */
export async function addToProject(cwd: string): Promise<void> {
  const path = join(cwd, '.mcp.json')
  await projectFile(cwd, '.mcp.json')
  // biome-ignore lint/suspicious/noTemplateCurlyInString: Claude Code puts the variable's value in
  const entry = entryFor(join(dirname(tokenFilePath('p')), '${YELTO_PANE_ID}.json'))

  async function withEntry() {
    const config: unknown = existsSync(path) ? JSON.parse(await readFile(path, 'utf8')) : {}
    if (!isRecord(config)) throw new Error(`${path} — не JSON-объект`)
    const servers = objectOrEmpty(config.mcpServers)
    if (JSON.stringify(servers[SERVER_NAME]) === JSON.stringify(entry)) return
    return { ...config, mcpServers: { ...servers, [SERVER_NAME]: entry } }
  }
  await reviseFile(path, withEntry, async (next, check) => {
    // Git isn't to offer a file that is for this machine alone.
    await excludeServiceFiles(cwd)
    if (existsSync(path)) await copyFileAtomic(path, `${path}.yelto-bak`)
    await writeJsonAtomic(path, next, { backup: false, foreign: true, tempEnding: '.yelto-tmp', check })
  })
}
