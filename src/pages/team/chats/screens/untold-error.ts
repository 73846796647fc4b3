import type { ChatViewRecord } from '#shared/programs/chats'

/** The chat's last error, unless its last turn shows it already. */
export function untoldError({ turns, lastError }: ChatViewRecord): string | undefined {
  const turn = turns.at(-1)
  const isTold = turn?.items.some((item) => item.kind === 'error' && item.message === lastError)
  return isTold || turn?.error === lastError ? undefined : lastError
}
