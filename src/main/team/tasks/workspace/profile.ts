import { gitLine, lastCommitOf, projectTopOrNone, runGit, topLevelOf } from '#main/base/git'
import { messageOf } from '#shared/base'
import { sha256 } from '#shared/platform'
import {
  emptyWorkspaceConfig,
  type PrivateFileCopy,
  type WorkspaceConfig,
  type WorkspaceConsent,
  type WorkspaceProfile,
} from '#shared/team/tasks'
import { NO_PROJECT } from '../worktrees.ts'
import { parseWorkspaceConfig } from './config.ts'
import { privateFile } from './private-files.ts'

const FILE = '.yelto/workspace.json'
const MOST_CONFIG = 64_000
const MOST_COPIES = 128 * 1024 * 1024

async function committedConfig(repo: string, checkpoint: string): Promise<WorkspaceConfig | undefined> {
  const entry = await runGit(repo, ['ls-tree', '-z', checkpoint, '--', FILE])
  if (!entry) return undefined
  const [mode = '', type, object = ''] = entry.split(/[\s\0]/)
  if (type !== 'blob' || !['100644', '100755'].includes(mode))
    throw new Error('workspace.json должен быть обычным файлом')
  const size = Number(await gitLine(repo, ['cat-file', '-s', object]))
  if (!(size <= MOST_CONFIG)) throw new Error('workspace.json превышает 64 КБ')
  return parseWorkspaceConfig(JSON.parse(await runGit(repo, ['cat-file', 'blob', object])))
}

async function privateCopies(repo: string, paths: readonly string[], project?: string): Promise<PrivateFileCopy[]> {
  const copies: PrivateFileCopy[] = []
  let total = 0
  for (const path of paths) {
    const content = await privateFile(repo, path, project)
    total += content.length
    if (total > MOST_COPIES) throw new Error('copyFiles превышает 128 МБ')
    copies.push({ path, size: content.length, sha256: sha256(content) })
  }
  return copies
}

/** The repository of the folder and its last commit. Git itself would say in English that there is none. */
async function headIn(root: string) {
  try {
    const repo = await topLevelOf(root)
    if (!(await projectTopOrNone(root))) throw new Error(NO_PROJECT)
    return { repo, checkpoint: await lastCommitOf(repo) }
  } catch (error) {
    throw /не является git-репозиторием|Needed a single revision/.test(messageOf(error)) ? new Error(NO_PROJECT) : error
  }
}

/**
 * What the repository of the folder asks for at its last commit. An analysis gets nothing of it. `project`: the folder of
 * which `root` is a task's copy.
 */
export async function inspectWorkspace(root: string, readOnly = false, project?: string): Promise<WorkspaceProfile> {
  const { repo, checkpoint } = await headIn(root)
  const committed = await committedConfig(repo, checkpoint)
  const config = (!readOnly && committed) || emptyWorkspaceConfig()
  const copies = await privateCopies(repo, config.copyFiles, project)
  const digest = sha256(JSON.stringify({ checkpoint, config, copies }))
  return { checkpoint, present: committed !== undefined, config, copies, digest }
}

/** Throws unless the user has agreed to exactly this. */
export function approveWorkspace(profile: WorkspaceProfile, consent?: WorkspaceConsent): void {
  if (!profile.present && !consent) return
  if (consent?.digest !== profile.digest) {
    throw new Error('Сначала просмотрите настройки рабочей копии. Профиль или файлы могли измениться.')
  }
  if ((profile.copies.length > 0 || profile.config.env.length > 0) && consent.privateData !== true) {
    throw new Error('Отдельно подтвердите передачу выбранных приватных файлов и переменных')
  }
}
