import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { UsageSource } from '#shared/statistics'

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

async function claudeFiles(projects: string): Promise<SessionFile[]> {
  const folders = (await entriesOf(projects)).map(async ({ name: slug }) => {
    const project = projectFromClaudeSlug(slug)
    return (await entriesOf(join(projects, slug)))
      .filter(({ name }) => isSessionFile(name))
      .map(({ name }): SessionFile => ({ path: join(projects, slug, name), source: 'claude', project }))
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
export const listSessionFiles = async (folders: Record<UsageSource, string>): Promise<SessionFile[]> =>
  (await Promise.all([claudeFiles(folders.claude), codexFiles(folders.codex)])).flat()
