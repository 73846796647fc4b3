import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { UsageSource } from '#shared/online/statistics'

const CODEX_DEPTH = 5

export interface SessionFile {
  path: string
  source: UsageSource
  project: string
}

const entriesOf = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => [])
const isSessionFile = (name: string): boolean => /\.jsonl$/i.test(name)

/** Claude Code names a project's folder after its path, with hyphens for everything but letters and digits. */
function projectFromClaudeSlug(slug: string): string {
  const last = slug.split('-').findLast(Boolean) ?? ''
  return last.length > 1 ? last : slug
}

/** What sub-agents spend stands only in files of their own, those of workflows in folders further down. */
async function subagentFiles(session: string): Promise<string[]> {
  const folder = join(session, 'subagents')
  const names = await readdir(folder, { recursive: true }).catch(() => [])
  return names.filter(isSessionFile).map((name) => join(folder, name))
}

async function claudeFiles(projects: string): Promise<SessionFile[]> {
  const folders = (await entriesOf(projects)).map(async ({ name: slug }) => {
    const folder = join(projects, slug)
    const project = projectFromClaudeSlug(slug)
    const entries = await entriesOf(folder)
    const sessions = entries.filter((entry) => entry.isDirectory()).map(({ name }) => subagentFiles(join(folder, name)))
    // The session's own file comes last: it names the model.
    const own = entries.filter(({ name }) => isSessionFile(name)).map(({ name }) => join(folder, name))
    const paths = [...(await Promise.all(sessions)).flat(), ...own]
    return paths.map((path): SessionFile => ({ path, source: 'claude', project }))
  })
  return (await Promise.all(folders)).flat()
}

async function codexFiles(folder: string, depth = 0): Promise<SessionFile[]> {
  const found = (await entriesOf(folder)).map((entry): SessionFile[] | Promise<SessionFile[]> => {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) return depth < CODEX_DEPTH ? codexFiles(path, depth + 1) : []
    return entry.isFile() && isSessionFile(entry.name) ? [{ path, source: 'codex', project: 'codex' }] : []
  })
  return (await Promise.all(found)).flat()
}

/** Claude Code's first. */
export const listSessionFiles = async (folders: { claude: string; codex: string[] }): Promise<SessionFile[]> =>
  (await Promise.all([claudeFiles(folders.claude), ...folders.codex.map((folder) => codexFiles(folder))])).flat()
