// A worktree that the user has made for an agent is the project all the same: what he installs there is meant for it too.
import { realpath } from 'node:fs/promises'
import { commonDirOf, originOf } from '#main/base/git'
import { isTrusted } from '#main/base/trust'
import { serversBeyond } from '#main/programs/skills'
import type { Launch } from '#main/programs/terminals'
import { serialQueues } from '#shared/base'
import { harnessOf } from '#shared/programs/harness'
import { bringInstalled } from './installed.ts'
import type { KnownPanes } from './known-panes.ts'
import { projectOf } from './pane-copy.ts'

const turns = serialQueues()

async function isWorktreeOf(project: string, folder: string): Promise<boolean> {
  const origin = projectOf(folder)
  // The copies of panes are filled in their own way.
  if (origin === folder || originOf(folder) !== folder) return false
  const isSame = async (read: (path: string) => Promise<string>, ...paths: [string, string]) => {
    const [first, second] = await Promise.all(paths.map((path) => read(path)))
    return first === second
  }
  try {
    // By its name alone it might be anybody's.
    return (await isSame(realpath, origin, project)) && (await isSame(commonDirOf, folder, project))
  } catch {
    return false
  }
}

/** Never rejects: the agent can do much without them. */
const bring = (project: string, worktree: string) =>
  turns.run(worktree, () =>
    bringInstalled(project, worktree, { instructions: true }).catch((error) =>
      console.warn(`[parallel] servers and skills for ${worktree}:`, error),
    ),
  )

export async function joinProject({ options, extras }: Launch, panes: KnownPanes): Promise<undefined> {
  const { cwd, workspaceId } = options
  const project = panes.workspace(workspaceId)?.root
  if (extras.mainFolder || !project || !harnessOf(options) || !(await isWorktreeOf(project, cwd))) return
  extras.mainFolder = project
  await bring(project, cwd)
  if (await isTrusted(project)) extras.mcpServers = await serversBeyond(cwd, project)
}

/** For the agents that are at work there. */
export async function bringToWorktrees(project: string, panes: KnownPanes): Promise<void> {
  for (const folder of panes.folders()) if (await isWorktreeOf(project, folder)) await bring(project, folder)
}
