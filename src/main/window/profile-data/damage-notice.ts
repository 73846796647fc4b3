import { statSync } from 'node:fs'
import { dirname, sep } from 'node:path'
import type { Dialogs, MessageBox, SystemOpener } from '#desktop'
import { type DamagedFile, onDamagedFile } from '#shared/platform'

/** Files that are read together are damaged together, so the user is told once. */
const GATHER_MS = 2000

/** What the user keeps in a file, in his words. With any other file he loses nothing that he would miss. */
const CONTENTS: readonly (readonly [end: RegExp, words: string])[] = [
  [/\/profiles\.json$/, 'Список профилей'],
  [/prompts\.json$/, 'Библиотека промптов'],
  [/stats\.json$/, 'Достижения и статистика'],
  [/secrets\.bin$/, 'Ключи MCP-серверов'],
  [/network\.json$/, 'Прокси и аккаунты'],
  [/router\.json$/, 'Настройки Yelto Router'],
  [/backgrounds\/index\.json$/, 'Ваши фоны'],
  [/sounds\/index\.json$/, 'Ваши звуки'],
  [/browser-profiles\.json$/, 'Профили браузера'],
  [/browser-credentials\.json$/, 'Пароли браузера'],
  [/browser-checks\/scenarios\/.*\.json$/, 'Проверка в браузере'],
  [/browser-checks\/runs\.json$/, 'Итоги проверок в браузере'],
  [/browser-run\/settings\.json$/, 'Настройки поручений браузеру'],
  [/browser-run\/runs\.json$/, 'Поручения браузеру'],
  [/agents\/[^/]+\/agent\.json$/, 'Карточка агента'],
  [/(threads|chats)\/[^/]+\/meta\.json$/, 'Чат'],
  [/routines\.json$/, 'Рутины агентов'],
  [/global-agent\/chats(\/[^/]+)?\.json$/, 'Чаты с YeltoAgent'],
  [/yelt-agent\/workspaces\.json$/, 'Переписка с агентами воркспейсов'],
  [/extensions\/registry\.json$/, 'Список расширений'],
  [/skill-reach\.json$/, 'Где работают скиллы'],
  [/trusted-folders\.json$/, 'Папки, которым вы доверяете'],
  [/sessions\/links\.json$/, 'Связи между разговорами'],
  [/sessions\/labels\.json$/, 'Названия и метки разговоров'],
  [/hosting\/servers\.json$/, 'Ваши серверы'],
  [/integrations\/connections\.json$/, 'Подключения к GitHub и трекерам задач'],
  [/limit-wait\.json$/, 'Агенты, которые ждут сброса лимита'],
]

export const timeOfCopy = (time: number): string =>
  new Date(time).toLocaleString('ru-RU', { dateStyle: 'long', timeStyle: 'short' })

/** The user can judge by the time what he has to do once more. */
function backupOf(path: string): string {
  const copy = statSync(`${path}.bak`, { throwIfNoEntry: false })
  const from = copy ? ` от ${timeOfCopy(copy.mtimeMs)}` : ''
  return `взята резервная копия${from}, последнего изменения может не хватать`
}

const LEFT: Record<DamagedFile['left'], (path: string) => string> = {
  nothing: () => 'файл повреждён',
  backup: backupOf,
  part: () => 'часть записей повреждена',
}
const LOCKED = 'нет доступа к файлу; проверьте права и перезапустите YeltoCode'

const notOpened = (names: readonly string[]) =>
  `ключница ОС сменилась и не открывает их. Подключите в Библиотеке заново: ${names.join(', ')}`

const lineOf = ({ path, left, sealed, isLocked }: DamagedFile): string[] => {
  const [, words] = CONTENTS.find(([end]) => end.test(path.replaceAll(sep, '/'))) ?? []
  const reason = isLocked ? LOCKED : sealed ? notOpened(sealed) : LEFT[left](path)
  return words ? [`• ${words}: ${reason}.\n   ${path}`] : []
}

/** Tells the user of stored files that were damaged, those of the start and those that are read later. */
export function warnOfDamagedFiles(dialogs: Dialogs, system: SystemOpener): void {
  let lines: string[] = []
  /** A file that is merely locked has none. */
  let hasCopies = false

  async function warn(folder: string) {
    const copies = hasCopies ? ['Копии повреждённых файлов лежат рядом с ними, с «.broken-» в имени.'] : []
    const detail = [...lines, ...copies].join('\n')
    lines = []
    hasCopies = false
    const box: MessageBox = {
      type: 'warning',
      title: 'YeltoCode',
      message: 'Часть сохранённых данных не прочитана',
      detail,
      buttons: ['Открыть папку', 'Закрыть'],
      defaultButton: 1,
      cancelButton: 1,
      careful: true,
    }
    const answer = await dialogs.message(box).catch(() => undefined) // the application is quitting
    if (answer === 0) void system.openPath(folder)
  }

  onDamagedFile((file) => {
    const found = lineOf(file)
    if (found.length === 0) return
    if (lines.length === 0) setTimeout(() => void warn(dirname(file.path)), GATHER_MS).unref()
    lines.push(...found)
    hasCopies ||= !file.isLocked
  })
}
