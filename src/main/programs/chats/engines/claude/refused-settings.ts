import { objectOrEmpty, onlyObjects, textOrEmpty } from '#shared/base'

/** Not those of an administrator: of these only what is wrong is left out. */
const OWN_SETTINGS = /[\\/]settings(?:\.local)?\.json$/

/**
 * A file of settings with one mistake, such as a comment, is left out whole, also what it forbids. In a terminal Claude Code
 * asks whether to go on without it; here it says so only when it is asked for its settings.
 */
export function refusedSettings(settings: unknown): string {
  const error = onlyObjects(objectOrEmpty(settings).errors).find(({ file }) => OWN_SETTINGS.test(textOrEmpty(file)))
  if (!error) return ''
  const reason = [error.path, error.message].map(textOrEmpty).filter(Boolean).join(': ')
  return (
    `Сообщение не отправлено: Claude Code не принял файл настроек ${textOrEmpty(error.file)} (${reason}). Запреты, хуки и ` +
    'всё остальное из него не действовали бы. Исправьте файл и повторите.'
  )
}
