// What the application writes into panes itself. Such texts carry no batch number.

import type { AppSettings } from '#shared/programs/settings'

const CHECK_SHELL = 'Проверьте поле «Shell» в настройках терминала: в нём нужен только путь к программе, без параметров'

export const ownLine = (text: string): string => `\r\n${text}\r\n`
export const yellow = (text: string): string => `\x1b[33m${text}\x1b[0m`
export const green = (text: string): string => `\x1b[32m${text}\x1b[0m`
export const dim = (text: string): string => `\x1b[2m${text}\x1b[0m`

const note = (color: 31 | 33, text: string): string => ownLine(`\x1b[${color}m${text}\x1b[0m`)

/** `shell`: the one that the user has set, by which every pane may fail. */
export function spawnFailureNote(error: unknown, { shell }: Pick<AppSettings, 'shell'>): string {
  const reason = (error instanceof Error && error.message) || String(error)
  const ownShell = shell?.trim()
  const advice = ownShell && reason.includes(ownShell) ? `. ${CHECK_SHELL}` : ''
  return note(31, `Не удалось запустить терминал: ${reason}${advice}`)
}

export const DAEMON_GIVE_UP_NOTE = note(
  31,
  'Не удалось восстановить службу терминалов. Нажмите «Перезапустить», чтобы повторить.',
)

export const DAEMON_RESTARTED_NOTE = note(33, 'Служба терминалов перезапущена — сессия прервана, а не завершена.')
