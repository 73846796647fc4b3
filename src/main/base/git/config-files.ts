import { join } from 'node:path'
import { claudeConfigJson, claudeHome } from '#main/base/platform'
import { isThere } from '#shared/platform'
import type { AgentConfigFile } from '#shared/project/git'

type Row = [key: string, label: string, path: string]

const globalFiles = (): Row[] => [
  ['global-claude-md', 'Глобальный CLAUDE.md', join(claudeHome(), 'CLAUDE.md')],
  ['global-settings', 'Глобальный settings.json', join(claudeHome(), 'settings.json')],
  ['global-settings-local', 'Глобальный settings.local.json', join(claudeHome(), 'settings.local.json')],
  ['global-claude-json', 'Глобальный .claude.json', claudeConfigJson()],
]

const PROJECT_FILES = {
  'project-claude-md': 'CLAUDE.md',
  'project-claude-md-local': 'CLAUDE.local.md',
  'project-settings': '.claude/settings.json',
  'project-settings-local': '.claude/settings.local.json',
  'project-mcp': '.mcp.json',
}

const projectFiles = (root: string): Row[] =>
  Object.entries(PROJECT_FILES).map(([key, name]) => [key, `${name} проекта`, join(root, name)])

async function describe(scope: AgentConfigFile['scope'], [key, label, path]: Row): Promise<AgentConfigFile> {
  const exists = await isThere(path)
  return { key, label, scope, path, exists, kind: path.endsWith('.md') ? 'markdown' : 'json' }
}

/** The files that configure an agent in this folder; without a folder, the global ones. */
export const listConfigFiles = (root: string): Promise<AgentConfigFile[]> =>
  Promise.all([
    ...globalFiles().map((row) => describe('global', row)),
    ...(root.trim() ? projectFiles(root.trim()) : []).map((row) => describe('project', row)),
  ])
