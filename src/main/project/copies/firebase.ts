// Firebase's tools note which project is chosen by the full path of the folder. A copy has a path of its own, and there they
// would silently take the default one, which is often in use by customers.
import { homedir } from 'node:os'
import { join, relative } from 'node:path'
import { readForeignObject } from '#main/base/platform'
import { objectOrEmpty } from '#shared/base'
import { isInside } from '#shared/platform'

const notes = () =>
  join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'configstore', 'firebase-tools.json')

/** Setting up Firebase chooses the default project too. */
async function isDefault(folder: string, project: string): Promise<boolean> {
  const { projects } = objectOrEmpty(await readForeignObject(join(folder, '.firebaserc')))
  return ['default', objectOrEmpty(projects).default].includes(project)
}

/** For an agent in `copy`, a copy or worktree of the main folder `repo`; none where it would work on the same project anyway. */
export async function firebaseHints(repo: string, copy: string): Promise<string[]> {
  const active = objectOrEmpty(objectOrEmpty(await readForeignObject(notes())).activeProjects)
  const chosen: string[] = []
  for (const [folder, project] of Object.entries(active)) {
    if (!project || typeof project !== 'string' || !isInside(repo, folder)) continue
    const sub = relative(repo, folder)
    // What was chosen in the copy itself holds there.
    if (active[join(copy, sub)] || (await isDefault(folder, project))) continue
    chosen.push(`firebase use ${project}${sub && ` (в папке ${sub})`}`)
  }
  if (chosen.length === 0) return []
  return [
    `- Проект Firebase, выбранный в основной папке, у тебя ещё не выбран: команды и скрипты ушли бы в проект по умолчанию, а это часто прод. Поэтому до первой из них выполни у себя: ${chosen.join(', ')}.`,
  ]
}
