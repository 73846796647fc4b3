// Firebase's tools note which project is chosen by the full path of the folder. A copy has a path of its own, and there they
// would silently take the default one, which is often in use by customers.
import { homedir } from 'node:os'
import { join, relative } from 'node:path'
import { readForeignObject } from '#main/base/platform'
import { objectOrEmpty } from '#shared/base'
import { isInside } from '#shared/platform'

const notes = () =>
  join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'configstore', 'firebase-tools.json')

/** For an agent in a copy or worktree of the main folder `repo`; none where the user has chosen nothing there. */
export async function firebaseHints(repo: string): Promise<string[]> {
  const { activeProjects } = objectOrEmpty(await readForeignObject(notes()))
  const chosen = Object.entries(objectOrEmpty(activeProjects)).flatMap(([folder, project]) => {
    if (!project || typeof project !== 'string' || !isInside(repo, folder)) return []
    const sub = relative(repo, folder)
    return `firebase use ${project}${sub && ` (в папке ${sub})`}`
  })
  if (chosen.length === 0) return []
  return [
    `- Проект Firebase, выбранный в основной папке, у тебя ещё не выбран: команды и скрипты ушли бы в проект по умолчанию, а это часто прод. Поэтому до первой из них выполни у себя: ${chosen.join(', ')}.`,
  ]
}
