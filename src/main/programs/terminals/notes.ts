// What the application writes into panes itself. Such texts carry no batch number.

export const ownLine = (text: string): string => `\r\n${text}\r\n`
export const yellow = (text: string): string => `\x1b[33m${text}\x1b[0m`
export const green = (text: string): string => `\x1b[32m${text}\x1b[0m`
export const dim = (text: string): string => `\x1b[2m${text}\x1b[0m`

const note = (color: 31 | 33, text: string): string => ownLine(`\x1b[${color}m${text}\x1b[0m`)

export const spawnFailureNote = (error: unknown): string =>
  note(31, `Не удалось запустить терминал: ${(error instanceof Error && error.message) || String(error)}`)

export const DAEMON_GIVE_UP_NOTE = note(
  31,
  'Не удалось восстановить службу терминалов. Нажмите «Перезапустить», чтобы повторить.',
)

export const DAEMON_RESTARTED_NOTE = note(33, 'Служба терминалов перезапущена — сессия прервана, а не завершена.')
