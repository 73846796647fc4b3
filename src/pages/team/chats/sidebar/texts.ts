import type { ChatMeta } from '#shared/programs/chats'

/** A thread that was made without a folder works within its own, whose files go with it. */
export function removeQuestion({ id, cwd }: ChatMeta): string {
  const files = cwd.split(/[\\/]/).includes(id)
    ? 'файлы из рабочей папки уйдут в ~/.yeltocode/trash'
    : 'файлы проекта останутся'
  return `Точно удалить? Журнал исчезнет, ${files}`
}
