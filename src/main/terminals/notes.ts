// What the back-ends write into panes themselves. Such texts carry no batch number.

const note = (color: 31 | 33, text: string): string => `\r\n\x1b[${color}m${text}\x1b[0m\r\n`

export const spawnFailureNote = (error: unknown): string =>
  note(31, `Не удалось запустить терминал: ${(error instanceof Error && error.message) || String(error)}`)

export const DAEMON_GIVE_UP_NOTE = note(
  31,
  'Не удалось восстановить службу терминалов. Нажмите «Перезапустить», чтобы повторить.',
)

export const DAEMON_RESTARTED_NOTE = note(33, 'Служба терминалов перезапущена — сессия прервана, а не завершена.')
