import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { claudeProjectKey } from '#main/programs/sessions'
import { projectOf } from '#main/project/copies'
import type { UsageSource } from '#shared/online/statistics'

const CODEX_DEPTH = 5

export interface SessionFile {
  path: string
  source: UsageSource
  /** the name of Claude Code's folder for the project */
  key: string
}

const entriesOf = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => [])
const isSessionFile = (name: string): boolean => /\.jsonl$/i.test(name)

/**
 * The project's name, by a folder in which the program worked. Claude Code's own name for it is the path with hyphens for
 * everything but Latin letters and digits, so it has lost most names.
 */
export function projectName(key: string, cwd = ''): string {
  for (let folder = cwd; dirname(folder) !== folder; folder = dirname(folder)) {
    if (claudeProjectKey(folder) === key) return basename(projectOf(folder))
  }
  const last = key.split('-').findLast(Boolean) ?? ''
  return last.length > 1 ? last : key
}

/** What sub-agents spend stands only in files of their own, those of workflows in folders further down. */
async function subagentFiles(session: string): Promise<string[]> {
  const folder = join(session, 'subagents')
  const names = await readdir(folder, { recursive: true }).catch(() => [])
  return names.filter(isSessionFile).map((name) => join(folder, name))
}

async function claudeFiles(projects: string): Promise<SessionFile[]> {
  const folders = (await entriesOf(projects)).map(async ({ name: key }) => {
    const folder = join(projects, key)
    const entries = await entriesOf(folder)
    const sessions = entries.filter((entry) => entry.isDirectory()).map(({ name }) => subagentFiles(join(folder, name)))
    // The session's own file comes last: it names the model.
    const own = entries.filter(({ name }) => isSessionFile(name)).map(({ name }) => join(folder, name))
    const paths = [...(await Promise.all(sessions)).flat(), ...own]
    return paths.map((path): SessionFile => ({ path, source: 'claude', key }))
  })
  return (await Promise.all(folders)).flat()
}

async function codexFiles(folder: string, depth = 0): Promise<SessionFile[]> {
  const found = (await entriesOf(folder)).map((entry): SessionFile[] | Promise<SessionFile[]> => {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) return depth < CODEX_DEPTH ? codexFiles(path, depth + 1) : []
    return entry.isFile() && isSessionFile(entry.name) ? [{ path, source: 'codex', key: 'codex' }] : []
  })
  return (await Promise.all(found)).flat()
}

/** Claude Code's first. */
export const listSessionFiles = async (folders: { claude: string; codex: string[] }): Promise<SessionFile[]> =>
  (await Promise.all([claudeFiles(folders.claude), ...folders.codex.map((folder) => codexFiles(folder))])).flat()
