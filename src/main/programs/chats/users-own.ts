// Without a project's settings Claude Code also leaves out some that the user has made himself: the servers that he added
// for this project alone, and what lies in his home folder above it. So it gets them from us.

import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { claudeConfigInUse } from '#main/base/platform'
import { foldersOfAnswer } from '#main/base/trust'
import { objectOrEmpty, onlyTexts, parsedOrNothing } from '#shared/base'
import { isInside } from '#shared/platform'

const textOf = (path: string) => readFile(path, 'utf8').catch(() => '') // most users have none of these
const fieldsOf = async (path: string) => objectOrEmpty(parsedOrNothing(await textOf(path)))

export interface UsersOwn {
  /** In Claude Code's own form. */
  servers: Record<string, unknown>
  notes: string
}

export async function usersOwn(cwd: string): Promise<UsersOwn> {
  const home = homedir()
  const isBelowHome = isInside(home, cwd)
  const [config, ofHome, notes, folders] = await Promise.all([
    fieldsOf(claudeConfigInUse()),
    isBelowHome ? fieldsOf(join(home, '.mcp.json')) : objectOrEmpty(undefined),
    isBelowHome ? textOf(join(home, 'CLAUDE.md')) : '',
    foldersOfAnswer(cwd),
  ])
  const projects = objectOrEmpty(config.projects)
  const records = folders.map((folder) => objectOrEmpty(projects[folder.replaceAll('\\', '/')]))
  const servers = Object.assign({}, ...[ofHome, ...records].map(({ mcpServers }) => objectOrEmpty(mcpServers)))
  for (const { disabledMcpServers, disabledMcpjsonServers } of records) {
    for (const name of [...onlyTexts(disabledMcpServers), ...onlyTexts(disabledMcpjsonServers)]) delete servers[name]
  }
  return { servers, notes }
}
