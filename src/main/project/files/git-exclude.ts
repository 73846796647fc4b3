import { constants } from 'node:fs'
import { mkdir, open } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { commonDirOf, requireOwnRepository, topLevelOf } from '#main/base/git'
import { holdInside, projectFile } from '#main/base/path-guards'

/** What the application itself writes into project folders; it never counts as work. */
const SERVICE_FILES = ['.mcp.json', '.mcp.json.yelto-*']
const APPEND = constants.O_RDWR | constants.O_APPEND | constants.O_CREAT | constants.O_NOFOLLOW | constants.O_NONBLOCK

/** Adds the lines that are missing in the file that serves a repository's main folder and all its worktrees. */
export async function excludeFromGit(repo: string, lines: readonly string[], heading?: string): Promise<void> {
  if (lines.length === 0) return
  const common = await commonDirOf(repo)
  await requireOwnRepository(repo, await topLevelOf(repo), common)
  const path = await projectFile(common, 'info/exclude')
  const folder = dirname(path)
  await mkdir(folder, { recursive: true })
  await holdInside(folder, folder, 'folder', async (_, at) => {
    const file = await open(join(at, basename(path)), APPEND)
    try {
      const text = await file.readFile('utf8')
      const present = new Set(text.split(/\r?\n/))
      const missing = lines.filter((line) => !present.has(line) && !present.has(`/${line}`))
      if (missing.length === 0) return
      const above = [
        ...(text && !text.endsWith('\n') ? [''] : []),
        ...(heading && !present.has(heading) ? ['', heading] : []),
      ]
      await file.appendFile(`${[...above, ...missing].join('\n')}\n`)
    } finally {
      await file.close()
    }
  })
}

/** Never rejects: without these lines git only offers more than it should. */
export const excludeServiceFiles = (repo: string): Promise<void> => excludeFromGit(repo, SERVICE_FILES).catch(() => {})
