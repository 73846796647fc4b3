import { join } from 'node:path'
import { readForeignObject } from '#main/base/platform'
import { objectOrEmpty, onlyTexts } from '#shared/base'

const fieldsOf = async (...path: string[]) => objectOrEmpty(await readForeignObject(join(...path)))

const serversIn = async (folder: string) => objectOrEmpty((await fieldsOf(folder, '.mcp.json')).mcpServers)

/**
 * The servers of a project for Claude Code in a copy of it whose own file lacks them: where git tracks that, it can't be given
 * the new ones. Only those that the user has allowed, since nobody will ask him about them there.
 */
export async function serversBeyond(copy: string, mainFolder: string): Promise<Record<string, unknown>> {
  const [servers, own, answers] = await Promise.all([
    serversIn(mainFolder),
    serversIn(copy),
    fieldsOf(mainFolder, '.claude/settings.local.json'),
  ])
  const { enableAllProjectMcpServers: areAllAllowed } = answers
  const [allowed, refused] = [answers.enabledMcpjsonServers, answers.disabledMcpjsonServers].map(onlyTexts)
  const isMissing = (name: string) =>
    !Object.hasOwn(own, name) && !refused!.includes(name) && (areAllAllowed === true || allowed!.includes(name))
  return Object.fromEntries(Object.entries(servers).filter(([name]) => isMissing(name)))
}
