import type { ChatMeta } from '#shared/programs/chats'

/** Where the files of a deleted folder go: each profile has a trash of its own. */
export const trashOf = (folder: string): string =>
  `~/.yeltocode/${folder.replaceAll('\\', '/').match(/profiles\/[^/]+\/yelto\//)?.[0] ?? ''}trash`

/** A thread that was made without a folder works within its own, whose files go with it. */
export function removeQuestion({ id, cwd }: ChatMeta): string {
  const files = cwd.split(/[\\/]/).includes(id)
    ? `файлы из рабочей папки уйдут в ${trashOf(cwd)}`
    : 'файлы проекта останутся'
  return `Точно удалить? Журнал исчезнет, ${files}`
}
