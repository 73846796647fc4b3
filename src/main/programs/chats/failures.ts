import { objectOrEmpty, parsedOrNothing, textOnly } from '#shared/base'
import type { ChatEngineId } from '#shared/programs/chats'
import { failureText, harnessLabel, type ProgramFailure, programFailure } from '#shared/programs/harness'
import { maskSecrets } from '#shared/secrets'

export const TURN_UNDER_WAY = 'агент ещё отвечает — дождитесь конца хода или нажмите «Стоп»'

/** The network guard forbids the program's start. */
export class StartForbidden extends Error {
  constructor(
    reason: string,
    readonly failure?: ProgramFailure,
  ) {
    super(reason)
  }
}

/** The hooks are the user's, or his project's. What they say goes along as the turn's text. */
export const HOOK_REFUSED = 'Хук не пропустил сообщение'
export const HOOK_STOPPED = 'Хук остановил ход'

export const hooksLeftOut = (files: string) =>
  `Codex работает здесь без хуков, которых вы ещё не подтвердили: ${files}. Подтвердите их в панели Codex командой /hooks.`

/** `said`: by Codex, with the file. */
export const hooksWithMistake = (said: string) =>
  `Codex работает здесь без части ваших хуков: ${said}. Исправьте эту ошибку.`

export const rulesLeftOut = (file: string) =>
  `Codex работает здесь без ваших правил для команд, и запрещённые ими разрешены: в ${file} ошибка. Исправьте её и ` +
  'начните новый тред.'

export const BROKEN_OFF = 'Запуск агента прерван — отправьте сообщение ещё раз'

/** For a program that doesn't tell what it has running. */
export const UNNAMED_WORK = 'работа в фоне'

/** Of a message that would end what the agent has left at work, such as a training. */
export const stillWorks = (job: string) =>
  `Сообщение не отправлено: ещё работает ${job}. Отправьте его, когда работа закончится.`

export const colleagueWaits = (job: string) =>
  `Другой агент прислал сюда сообщение, и оно ждёт, пока работает ${job}: настройки изменились, программу агента нужно ` +
  'запустить заново, и эта работа прервалась бы. Если её можно прервать, напишите агенту.'

export const WORK_ENDED =
  'Программа агента завершена, а с ней и всё, что он оставил работать: серверы, помощники, таймеры. Если это ещё нужно, попросите его продолжить.'

/** Some services answer with a record, which a program then shows as it is. */
const wordsOf = (said: string): string =>
  textOnly(objectOrEmpty(objectOrEmpty(parsedOrNothing(said)).error).message) ?? said

/** Why a program did not answer: in the user's words where he can do something about it, else in its own. */
export function explain(engine: ChatEngineId, said: string): { error: string; failure?: ProgramFailure } {
  const failure = programFailure(said, Date.now())
  if (!failure) return { error: wordsOf(said) }
  // A service may repeat the key that it refused.
  console.warn(`[chat/${engine}] ${maskSecrets(said)}`)
  return { error: failureText(engine, failure), failure }
}

/** For a program that does not give up yet, while everybody would believe that its agent works. */
export const retryText = (engine: ChatEngineId, said: string): string =>
  `${explain(engine, said).error.replace(/\.$/, '')} — ${harnessLabel(engine)} повторяет запрос`
