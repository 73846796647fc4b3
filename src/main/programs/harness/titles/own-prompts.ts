import { isHandshake } from '#shared/programs/canon'
import { RESUME_TEXT } from '#shared/programs/harness'

/** What an agent program is told that takes over a conversation at a usage limit. */
export const LIMIT_CONTINUATION_PROMPT =
  'Продолжи выполнение последнего запроса пользователя из перенесённой истории. Предыдущий агент остановился из-за ' +
  'лимита провайдера. Сохрани исходные требования, ограничения и язык запроса. Учти уже выполненную работу и текущее ' +
  'состояние файлов; продолжай с места остановки. Не повторяй выполненные внешние действия и не расширяй выданные ' +
  'пользователем разрешения.'

const CONTINUATIONS = [RESUME_TEXT, LIMIT_CONTINUATION_PROMPT]

const bare = (prompt: string): string =>
  prompt
    .trim()
    .replace(/[.!…]+$/, '')
    .toLowerCase()

/** An agent goes on by this prompt with the turn that had broken off. The user may type it in his own way. */
export const isContinuation = (prompt: string): boolean => CONTINUATIONS.some((known) => bare(known) === bare(prompt))

/** Programs call a conversation after its first prompt, of which they may show only the beginning. */
export function isOwnPrompt(title: string): boolean {
  const shown = title
    .trim()
    .replace(/(?:…|\.{3})$/, '')
    .trimEnd()
  return isHandshake(title) || (shown !== '' && CONTINUATIONS.some((prompt) => prompt.startsWith(shown)))
}
