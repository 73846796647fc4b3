// A worktree that the user has made for an agent is the project all the same: what he installs there is meant for it too.
import { realpath } from 'node:fs/promises'
import { basename } from 'node:path'
import { commonDirOf, originOf, topLevelOrNone } from '#main/base/git'
import { isTrusted } from '#main/base/trust'
import { serversBeyond } from '#main/programs/skills'
import type { Launch, SpawnOptions } from '#main/programs/terminals'
import { serialQueues } from '#shared/base'
import { harnessOf } from '#shared/programs/harness'
import type { TaskPackages } from './contents/task-packages.ts'
import { bringInstalled } from './installed.ts'
import { PARTICIPANTS } from './instructions.ts'
import type { KnownPanes } from './known-panes.ts'
import { copyLocation, projectOf } from './pane-copy.ts'
import { sharedByCopies } from './shared-by-copies.ts'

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

/** Containers that the user starts there have the folder's name: the agent's get that of its pane. */
const instructionsFor = async (project: string, { cwd, paneId }: SpawnOptions) =>
  `РАБОЧАЯ КОПИЯ (YeltoCode). Папка ${cwd} — рабочая копия (git worktree) проекта ${project}.
${await sharedByCopies(basename(copyLocation(project, paneId).copy), project, cwd)}`

/**
 * Also a shell in which the user looks at what a task has done needs the packages that were taken from its copy. Never rejects.
 */
export async function restorePackages(packages: Pick<TaskPackages, 'restore'>, folder: string): Promise<void> {
  // The copies of panes are filled in their own way.
  if (projectOf(folder) === folder || originOf(folder) !== folder) return
  try {
    const copy = await topLevelOrNone(folder)
    if (copy) await packages.restore(copy)
  } catch (error) {
    console.warn(`[parallel] packages for ${folder}:`, error)
  }
}

export async function joinProject(launch: Launch, panes: KnownPanes): Promise<undefined> {
  const { options, extras } = launch
  const { cwd, workspaceId } = options
  const project = panes.workspace(workspaceId)?.root
  const program = harnessOf(options)
  if (extras.mainFolder || !project || !program || !(await isWorktreeOf(project, cwd))) return
  extras.mainFolder = project
  await bring(project, cwd)
  await PARTICIPANTS.get(program)?.instruct(launch, await instructionsFor(project, options))
  if (await isTrusted(project)) extras.mcpServers = await serversBeyond(cwd, project)
}

/** For the agents that are at work there. */
export async function bringToWorktrees(project: string, panes: KnownPanes): Promise<void> {
  for (const folder of panes.folders()) if (await isWorktreeOf(project, folder)) await bring(project, folder)
}
