// What the release script prints for the agent, with the code that it exits with.
import { join } from 'node:path'
import { projectText } from '#main/base/path-guards'
import { fileFailure } from '#shared/platform'
import { releaseCommand } from './instructions.ts'
import type { Blocked, Released } from './release.ts'

const RULES_LENGTH = 4000

export interface ReleaseReply {
  /** 0 done, 1 failed, 2 wrong call, 3 queued, 4 conflict, 5 blocked */
  code: number
  text: string
}

export const reply = (code: number, ...lines: (string | false | undefined)[]): ReleaseReply => ({
  code,
  text: lines.filter(Boolean).join('\n'),
})

const listed = (files: readonly string[]) => files.map((file) => `  ${file}`)

export function ago(since: number): string {
  const minutes = Math.round((Date.now() - since) / 60_000)
  return minutes > 0 ? `${minutes} мин` : 'меньше минуты'
}

/** The project's own words on how it is deployed, as a block of lines; empty when it has none. */
export async function releaseRules(repo: string): Promise<string> {
  for (const name of ['release.md', 'release.txt']) {
    const unread = (error: unknown) => `(не прочитаны: ${fileFailure(error)})`
    const rules = (await projectText(repo, join('.yelto', name)).catch(unread))?.trim()
    if (rules) return `\nПравила выкатки проекта (.yelto/release.md):\n${rules.slice(0, RULES_LENGTH)}\n`
  }
  return ''
}

export const queuedReply = (holderTitle: string, since: number, position: number) =>
  reply(
    3,
    `ОЧЕРЕДЬ: сейчас выпускает окно «${holderTitle}» (уже ${ago(since)}). Ты ${position}-й в очереди. Повтори эту же команду — место сохранится.`,
  )

export const directReply = (repo: string, rules: string) =>
  reply(
    0,
    `ГОТОВО: очередь выпуска за тобой. Это окно работает прямо в основной папке ${repo}, сливать нечего — выкатывай по правилам проекта.${rules}`,
    `Сразу после выкатки: ${releaseCommand()} done (не получилось: ${releaseCommand()} done --failed "причина").`,
  )

export const failedReply = (reason: string) =>
  reply(
    1,
    `ОШИБКА выпуска: ${reason.slice(0, 600)}`,
    'Очередь освобождена. Исправь причину в своей копии и повтори start.',
  )

export function conflictReply(copy: string, files: readonly string[], note: string) {
  // The agent repeats this line in a shell, where these characters would run commands.
  const quotable = note.replace(/["$`\\]/g, '')
  return reply(
    4,
    'КОНФЛИКТ: твоя работа и уже выпущенная работа других окон задели одни и те же места.',
    `Файлы (в твоей копии ${copy}):`,
    ...listed(files),
    `Объедини обе версии в этих файлах (сохрани и чужие правки, и свои), затем git add + git commit в копии и снова: ${releaseCommand()} start "${quotable}". Очередь пока держится за тобой.`,
  )
}

export const blockedReply = ({ reason, files }: Blocked) =>
  reply(
    5,
    `ОСТАНОВЛЕНО: ${reason}`,
    files.length > 0 && 'Файлы:',
    ...listed(files),
    'Твоя работа цела и сохранена в копии. Коротко скажи пользователю, что выпуск ждёт, пока в основной папке закончат с этими файлами, и повтори start позже.',
  )

const WITHOUT_HOOKS =
  'Хуки Git этого проекта (например, pre-commit) при выпуске не запускались: пользователь не подтвердил доверие к папке. ' +
  'Скажи ему об этом: YeltoCode спросит о доверии, когда он перезапустит это окно.'

export function releasedReply(
  repo: string,
  { commit, target, incoming, fresh, withoutHooks }: Released,
  rules: string,
) {
  const cmd = releaseCommand()
  const mixed = incoming.length > 0
  return reply(
    0,
    fresh
      ? `ГОТОВО: твоя работа в основной папке ${repo} (ветка ${target}, ${commit.slice(0, 8)}).`
      : `ГОТОВО: новых изменений нет — твоя работа уже в основной папке ${repo} (ветка ${target}).`,
    fresh && withoutHooks && WITHOUT_HOOKS,
    mixed &&
      `Вместе с твоей работой в копию пришли выпуски других окон (${incoming.length}): ${incoming.slice(0, 5).join('; ')}. Сборка/тесты при выкатке проверят и их.`,
    'Очередь выпуска за тобой — никто другой сейчас не выкатывает.',
    `1) Выкати на прод ИЗ ОСНОВНОЙ ПАПКИ ${repo} по правилам проекта (сборка, деплой, push). Ничего там не правь: если сборка упала — чини в своей копии и снова start.${rules}`,
    mixed
      ? '   В основной папке теперь и чужие выпуски: проверки проекта (типы, тесты) прогони перед выкаткой.'
      : '   В основной папке ровно то, что ты проверил в копии: проверки, уже пройденные в копии (типы, тесты), не повторяй — сразу сборка и выкатка.',
    '   Если у проекта нет отдельной выкатки — пропусти этот шаг.',
    `2) Сразу после выкатки: ${cmd} done   (не получилось: ${cmd} done --failed "причина")`,
  )
}

export function doneReply(held: boolean, failed: boolean) {
  if (!held) return reply(0, 'Очередь выпуска уже свободна (не была за этим окном). Отметка сделана.')
  if (failed)
    return reply(0, 'Очередь выпуска освобождена. Выкатка отмечена как неудачная — скажи пользователю причину.')
  return reply(0, 'ВЫПУЩЕНО. Очередь выпуска освобождена.')
}
