import { randomUUID } from 'node:crypto'
import { copyFile } from 'node:fs/promises'
import { messageOf, parsedOrNothing } from '#shared/base'
import { readTextRetry, writeJsonAtomic } from '#shared/platform'
import type { RecoveryIssue } from '#shared/team/tasks'

function parsed<T>(text: string, validate: (value: unknown) => value is T): T | undefined {
  const value = parsedOrNothing(text)
  return validate(value) ? value : undefined
}

/**
 * A journal, or its backup when it is damaged: then the damaged file is kept beside it. When both are damaged nothing is
 * touched, and there is no value.
 */
export async function readRecoverableJournal<T>(
  file: string,
  validate: (value: unknown) => value is T,
): Promise<{ value?: T; issue?: RecoveryIssue }> {
  let text: string
  try {
    text = await readTextRetry(file)
  } catch (error) {
    // The journal may be whole, so an older backup must not take its place.
    const message = `Журнал не читается (${messageOf(error)}). Он сохранён без изменений; эта запись не запускается.`
    return { issue: { file, message, recovered: false } }
  }
  const value = parsed(text, validate)
  if (value) return { value }
  const older = await readTextRetry(`${file}.bak`).then(
    (text) => parsed(text, validate),
    () => undefined,
  )
  if (!older) {
    const message = 'Журнал и резервная копия повреждены. Они сохранены без изменений; эта запись не запускается.'
    return { issue: { file, message, recovered: false } }
  }
  const preserved = `${file}.corrupt-${randomUUID()}`
  await copyFile(file, preserved)
  await writeJsonAtomic(file, older, { backup: false })
  const message =
    'Журнал восстановлен из .bak. Повреждённый оригинал сохранён отдельно. Проверьте состояние перед продолжением.'
  return { value: older, issue: { file, message, recovered: true, preserved } }
}
