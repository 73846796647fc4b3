import { workspaceWithin } from '#pages/model/workspaces'
import type { ChatMeta } from '#shared/programs/chats'

/** Where the files of a deleted folder go: each profile has a trash of its own. */
const trashOf = (folder: string): string =>
  `~/.yeltocode/${folder.replaceAll('\\', '/').match(/profiles\/[^/]+\/yelto\//)?.[0] ?? ''}trash`

/**
 * What becomes of the files of a deleted thread or teammate. A terminal may go on with the conversation in that folder, which
 * has the id in its path, or in a copy beside it.
 */
export function filesLeave(id: string, folder: string): string {
  const [above, ...within] = folder.split(id)
  const user = workspaceWithin(within.length > 0 ? above + id : folder)
  const loss = user ? `. С ними своей папки лишится воркспейс «${user.name}»: он работает в ней` : ''
  return `уйдут в ${trashOf(folder)}${loss}`
}

/** A thread that was made without a folder works within its own, whose files go with it. */
export function removeQuestion({ id, cwd }: ChatMeta): string {
  const files = cwd.split(/[\\/]/).includes(id)
    ? `файлы из рабочей папки ${filesLeave(id, cwd)}`
    : 'файлы проекта останутся'
  return `Точно удалить? Журнал исчезнет, ${files}`
}
