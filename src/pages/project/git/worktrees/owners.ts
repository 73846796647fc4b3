import { folderKey } from '#shared/base'
import type { ParallelPaneView, UnreleasedWork, WorktreeItem } from '#shared/project/git'
import { unreleasedText } from '../copies/may-close.ts'

/** The pane or task that a worktree was made for. */
export interface Owner {
  name: string
  /** what of its work is here alone */
  state?: string
  /** Its pane is closed: another one can go on with the work, in this folder. */
  leftIn?: { cwd: string; title: string }
}

const isInside = (folder: string, path: string) => `${folderKey(path)}/`.startsWith(`${folderKey(folder)}/`)

/** Git may not have answered in time: then there need not be any. */
function stateOf(work: UnreleasedWork): string {
  const amount = unreleasedText(work)
  return amount ? `не выпущено: ${amount}` : 'не удалось узнать у Git, всё ли выпущено'
}

function ownerOf(
  { path }: WorktreeItem,
  views: readonly ParallelPaneView[],
  unreleased: readonly UnreleasedWork[],
  titleOf: (paneId: string) => string | undefined,
): Owner | undefined {
  const view = views.find(({ copyPath }) => copyPath && isInside(path, copyPath))
  if (!view?.copyPath) return undefined
  const { paneId, copyPath: cwd, closed } = view
  const work = unreleased.find((each) => each.paneId === paneId)
  const state = work ? stateOf(work) : 'всё выпущено или на сервере'
  if (closed === undefined) return { name: `Окно «${titleOf(paneId) || 'Без имени'}»`, state }
  return { name: `Закрытое окно «${closed}»`, state, leftIn: { cwd, title: closed } }
}

/** Whose work lies in which of the worktrees, by their paths. */
export async function ownersOf(
  items: readonly WorktreeItem[],
  titleOf: (paneId: string) => string | undefined,
): Promise<Map<string, Owner>> {
  const owners = new Map<string, Owner>()
  const [views, tasks] = await Promise.all([yelto.parallelList(), yelto.tasksList().catch(() => [])])
  const here = views.filter(({ copyPath }) => copyPath && items.some(({ path }) => isInside(path, copyPath)))
  const unreleased = await yelto.parallelUnreleased(here.map(({ paneId }) => paneId))
  const ofTasks = new Map<string, Owner>()
  for (const { title, workspace, previousWorkspaces = [], candidate } of tasks) {
    const add = (copy: { worktree: string } | undefined, name: string) =>
      copy && ofTasks.set(folderKey(copy.worktree), { name })
    for (const copy of previousWorkspaces) add(copy, `Прежний режим задачи «${title}»`)
    add(candidate, `Проверка задачи «${title}»`)
    add(workspace, `Задача «${title}»`)
  }
  for (const item of items) {
    const owner = ofTasks.get(folderKey(item.path)) ?? ownerOf(item, views, unreleased, titleOf)
    if (owner) owners.set(item.path, owner)
  }
  return owners
}
