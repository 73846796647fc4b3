// One exclude file serves the main folder and all its copies.
import { appendFile, mkdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { commonDirOf } from '#main/git'

/** What the application itself writes into project folders; it never counts as work. */
const SERVICE_EXCLUDES = ['.mcp.json', '.mcp.json.yelto-*']
const LOCAL_HEADING = '# YeltoCode: локальные файлы проекта (секреты, крупные файлы) — не версионируются'
const LINKS_HEADING = '# YeltoCode: папки, подключённые ссылкой в копии окон'

/** Matches this one path. A line end cannot be written in the file, so any character may stand in its place. */
const lineFor = (path: string) => `/${path.replace(/[\\*?[\]!#]| $/g, '\\$&').replace(/[\r\n]/g, '?')}`

async function exclude(repo: string, lines: readonly string[], heading?: string) {
  if (lines.length === 0) return
  const file = join(await commonDirOf(repo), 'info', 'exclude')
  const text = await readFile(file, 'utf8').catch(() => '')
  const present = new Set(text.split(/\r?\n/))
  const missing = lines.filter((line) => !present.has(line) && !present.has(`/${line}`))
  if (missing.length === 0) return
  const above = [
    ...(text && !text.endsWith('\n') ? [''] : []),
    ...(heading && !present.has(heading) ? ['', heading] : []),
  ]
  await mkdir(dirname(file), { recursive: true })
  await appendFile(file, `${[...above, ...missing].join('\n')}\n`)
}

/** Never rejects: without these lines a copy only looks less clean than it is. */
export const excludeServiceFiles = (repo: string): Promise<void> => exclude(repo, SERVICE_EXCLUDES).catch(() => {})

export const excludeLocalFiles = (repo: string, paths: readonly string[]): Promise<void> =>
  exclude(repo, paths.map(lineFor), LOCAL_HEADING)

/** The usual `node_modules/` matches no link. Committed and released, the link would replace the real folder. */
export const excludeLinks = (repo: string, paths: readonly string[]): Promise<void> =>
  exclude(repo, paths.map(lineFor), LINKS_HEADING)
