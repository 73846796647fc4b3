import { dirname, sep } from 'node:path'
import type { Dialogs, SystemOpener } from '#desktop'
import { type DamagedFile, onDamagedFile } from '#shared/platform'

/** Files that are read together are damaged together, so the user is told once. */
const GATHER_MS = 2000

/** What the user keeps in a file, in his words. With any other file he loses nothing that he would miss. */
const CONTENTS: readonly (readonly [end: RegExp, words: string])[] = [
  [/profiles\.json$/, 'Список профилей'],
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
  [/skill-reach\.json$/, 'Где работают скиллы'],
  [/trusted-folders\.json$/, 'Папки, которым вы доверяете'],
  [/sessions\/links\.json$/, 'Связи между разговорами'],
  [/sessions\/labels\.json$/, 'Названия и метки разговоров'],
  [/hosting\/servers\.json$/, 'Ваши серверы'],
  [/limit-wait\.json$/, 'Агенты, которые ждут сброса лимита'],
]

const LEFT: Record<DamagedFile['left'], string> = {
  nothing: 'файл повреждён',
  backup: 'взята резервная копия, последнего изменения может не хватать',
  part: 'часть записей повреждена',
}
const LOCKED = 'нет доступа к файлу; проверьте права и перезапустите YeltoCode'

const lineOf = ({ path, left, isLocked }: DamagedFile): string[] => {
  const [, words] = CONTENTS.find(([end]) => end.test(path.replaceAll(sep, '/'))) ?? []
  return words ? [`• ${words}: ${isLocked ? LOCKED : LEFT[left]}.\n   ${path}`] : []
}

/** Tells the user of stored files that were damaged, those of the start and those that are read later. */
export function warnOfDamagedFiles(dialogs: Dialogs, system: SystemOpener): void {
  let lines: string[] = []

  async function warn(folder: string) {
    const detail = [...lines, 'Копии повреждённых файлов лежат рядом с ними, с «.broken-» в имени.'].join('\n')
    lines = []
    const answer = await dialogs.message({
      type: 'warning',
      title: 'YeltoCode',
      message: 'Часть сохранённых данных не прочитана',
      detail,
      buttons: ['Открыть папку', 'Закрыть'],
      defaultButton: 1,
      cancelButton: 1,
    })
    if (answer === 0) void system.openPath(folder)
  }

  onDamagedFile((file) => {
    const found = lineOf(file)
    if (found.length === 0) return
    if (lines.length === 0) setTimeout(() => void warn(dirname(file.path)), GATHER_MS).unref()
    lines.push(...found)
  })
}
