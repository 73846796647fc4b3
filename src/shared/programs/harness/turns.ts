import type { ProgramWith } from './caps.ts'

/** What an agent is told whose turn was cut off. */
export const RESUME_TEXT = 'Продолжай'

/** The same for an agent that had asked its user something: the question has ended with its program. */
export const RESUME_ASKING =
  'Продолжай. Если ты о чём-то меня спросил и не получил ответа, задай вопрос ещё раз, не решай сам.'

/** The same for a goal of Codex that a usage limit or the network has stopped: after any other prompt it would rest again. */
export const RESUME_GOAL = '/goal resume'

/** What an agent program is told that takes over a conversation at a usage limit. */
export const LIMIT_CONTINUATION_PROMPT =
  'Продолжи выполнение последнего запроса пользователя из перенесённой истории. Предыдущий агент остановился из-за ' +
  'лимита провайдера. Сохрани исходные требования, ограничения и язык запроса. Учти уже выполненную работу и текущее ' +
  'состояние файлов; продолжай с места остановки. Не повторяй выполненные внешние действия и не расширяй выданные ' +
  'пользователем разрешения.'

export const CONTINUATIONS: readonly string[] = [RESUME_TEXT, RESUME_ASKING, RESUME_GOAL, LIMIT_CONTINUATION_PROMPT]

const bare = (prompt: string): string =>
  prompt
    .trim()
    .replace(/[.!…]+$/, '')
    .toLowerCase()

/** An agent goes on by this prompt with the turn that had broken off. The user may type it in his own way. */
export const isContinuation = (prompt: string): boolean => CONTINUATIONS.some((known) => bare(known) === bare(prompt))

export type TurnAgent = ProgramWith<'turnResume'>

/** An interrupted turn about which the user is asked. */
export interface TurnOffer {
  paneId: string
  agent: TurnAgent
  /** when the agent was last seen at work */
  at: number
}
