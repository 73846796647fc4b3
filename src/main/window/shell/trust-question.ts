import { basename, dirname } from 'node:path'
import { riskyForAgents } from '#main/base/git'
import { isTrusted, type TrustingProgram, trustFolder, type Untrusted, untrustedSettings } from '#main/base/trust'
import { askUser, type ConsentRequest } from './consent.ts'
import type { Ui } from './ui.ts'

const STARTS_PROGRAMS = 'Проект может запускать свои программы на вашем компьютере, не спрашивая вас.'
const GIVES_TEXTS = 'Агент будет следовать указаниям из проекта, а если в нём появятся свои программы, запускать и их.'
const ADVICE = 'Если вы не знаете, кто его сделал, лучше работать без них.'

/** A bare repository lies in a hidden folder of the project. */
const nameOf = (project: string) => basename(basename(project).startsWith('.') ? dirname(project) : project)

export function trustRequest({ project, settings }: Untrusted, program: TrustingProgram): ConsentRequest {
  // The answer counts for all agent programs, whichever takes them.
  const consequence = settings.every((name) => name.endsWith('.md')) ? GIVES_TEXTS : STARTS_PROGRAMS
  const isRefused = program === 'opencode' && settings.some((name) => basename(name).includes('opencode'))
  const refused = isRefused ? ' OpenCode первой версии тогда не запустится.' : ''
  return {
    title: 'Доверие папке',
    message: `Доверяете папке «${nameOf(project)}»?`,
    detail: `${consequence} ${ADVICE}${refused}\n\nПапка: ${project}\nНастройки: ${settings.join(', ')}`,
    action: 'Доверяю',
    refusal: 'Работать без них',
  }
}

interface Question {
  answer: Promise<boolean | undefined>
  waiting: number
  close: AbortController
}

/**
 * Whether a program that is about to start in a folder may use the project's settings. The user is asked once for each
 * project. A refusal counts until the application is started again, so that he can change his mind. Nothing when he was
 * asked and did not answer, or when `signal` has ended the wait: then the next call asks again.
 */
export function createTrustQuestion(ui: () => Pick<Ui, 'desktop' | 'windows'> | undefined) {
  const questions = new Map<string, Question>()

  function open(untrusted: Untrusted, program: TrustingProgram, shown: Pick<Ui, 'desktop' | 'windows'>): Question {
    const { project } = untrusted
    const close = new AbortController()
    const ask = async () => {
      const agreed = await askUser(shown, trustRequest(untrusted, program), close.signal)
      if (agreed) await trustFolder(project)
      return agreed
    }
    const answer = ask().catch((error) => {
      console.error('[trust]', error)
      return false
    })
    const question = { answer, waiting: 0, close }
    questions.set(project, question)
    return question
  }

  /** Several programs may wait for one answer. The question goes with the last of them. */
  async function answerTo(project: string, question: Question, signal?: AbortSignal): Promise<boolean | undefined> {
    question.waiting++
    const left = new Promise<undefined>((resolve) => {
      if (signal?.aborted) resolve(undefined)
      signal?.addEventListener('abort', () => resolve(undefined), { once: true })
    })
    const answer = await Promise.race([question.answer, left])
    if (--question.waiting === 0 && answer === undefined) {
      question.close.abort()
      questions.delete(project)
    }
    return answer
  }

  return async (folder: string, program: TrustingProgram, signal?: AbortSignal): Promise<boolean | undefined> => {
    const untrusted = await untrustedSettings(folder, program, await riskyForAgents(folder))
    const shown = ui()
    if (untrusted && shown?.windows.main()) {
      const question = questions.get(untrusted.project) ?? open(untrusted, program, shown)
      if ((await answerTo(untrusted.project, question, signal)) === undefined) return undefined
    }
    return isTrusted(folder)
  }
}
