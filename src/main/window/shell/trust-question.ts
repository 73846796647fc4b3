import { basename } from 'node:path'
import { gitToTrust, type OwnStep } from '#main/base/git'
import {
  hasNoSettings,
  isTrusted,
  type TrustingProgram,
  trustFolder,
  type Untrusted,
  untrustedSettings,
} from '#main/base/trust'
import { type Asking, askUser, type ConsentRequest } from './consent.ts'

const STARTS_PROGRAMS = 'Проект может запускать свои программы на вашем компьютере, не спрашивая вас.'
const GIVES_TEXTS = 'Агент будет следовать указаниям из проекта, а если в нём появятся свои программы, запускать и их.'
const TEXTS = /\.md$|[\\/]skills$|\.yeltomemory$/
const ADVICE = 'Если вы не знаете, кто его сделал, лучше работать без них.'
const HAS_NEW =
  'Раньше спрашивать было не о чем: новые настройки мог написать и сам агент. Посмотрите, что в них, прежде чем доверять.'

/** `hasNew`: all of them have come since an agent was let in. */
export function trustRequest(
  { project, settings }: Untrusted,
  program?: TrustingProgram,
  hasNew = false,
): ConsentRequest {
  // The answer counts for all agent programs, whichever takes them.
  const consequence = settings.every((name) => TEXTS.test(name)) ? GIVES_TEXTS : STARTS_PROGRAMS
  const isRefused = program === 'opencode' && settings.some((name) => basename(name).includes('opencode'))
  const refused = isRefused ? ' OpenCode первой версии тогда не запустится.' : ''
  return {
    title: 'Доверие папке',
    message: `Доверяете папке «${basename(project)}»?`,
    detail: [
      `${consequence} ${ADVICE}${refused}`,
      `Папка: ${project}\nНастройки: ${settings.join(', ')}`,
      ...(hasNew ? [HAS_NEW] : []),
    ].join('\n\n'),
    action: 'Доверяю',
    refusal: 'Работать без них',
  }
}

/** What the application does for the agents of a project. */
const OF_ALL: readonly OwnStep[] = ['copy', 'commit']

export interface TrustWait {
  signal?: AbortSignal
  /** The user himself starts the program once more: he may have changed his mind since he refused. */
  again?: boolean
  /** What the application is going to do there by itself. */
  steps?: readonly OwnStep[]
  /** What else would run there, in words for the user. */
  more?(): Promise<readonly string[]>
  /** Called when the user has something to answer. */
  asked?(question: string): void
}

interface Question {
  answer: Promise<boolean | undefined>
  isOpen: boolean
  waiting: number
  close: AbortController
}

/**
 * Whether a program that is about to start in a folder may use the project's settings. The user is asked once for each
 * project. A refusal counts until he starts the application or the program `again`. Nothing when he was asked and did not
 * answer, or when `signal` has ended the wait: then the next call asks again.
 */
export function createTrustQuestion(ui: () => Asking | undefined) {
  const questions = new Map<string, Question>()
  /** By folder: whether it had nothing to ask about, for whatever program, when the first one was let in. */
  const wasClean = new Map<string, boolean>()

  function open(project: string, request: ConsentRequest, shown: Asking): Question {
    const close = new AbortController()
    const ask = async () => {
      const agreed = await askUser(shown, request, close.signal)
      if (agreed) await trustFolder(project)
      return agreed
    }
    const answer = ask().catch((error) => {
      console.error('[trust]', error)
      return false
    })
    const question = { answer, isOpen: true, waiting: 0, close }
    void answer.then(() => (question.isOpen = false))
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

  return async (folder: string, program?: TrustingProgram, wait: TrustWait = {}): Promise<boolean | undefined> => {
    if (await isTrusted(folder)) return true
    const { signal, again, asked, steps = [] } = wait
    const more = (await wait.more?.()) ?? []
    const found = async (of: readonly OwnStep[]) =>
      untrustedSettings(folder, program, [...(await gitToTrust(folder, of)), ...more])
    // The user's answer will count for the other agents of the project as well, whichever starts first.
    const untrusted = (await found(steps)) && (await found([...new Set([...steps, ...OF_ALL])]))
    // An agent may write such settings too. They need the same answer: what it has read of a stranger may have led it.
    const isClean = async () => (await hasNoSettings(folder)) && (await gitToTrust(folder, OF_ALL)).length === 0
    if (!untrusted && program && !wasClean.has(folder)) wasClean.set(folder, await isClean())
    const shown = ui()
    if (untrusted && shown?.windows.main()) {
      const { project } = untrusted
      const request = trustRequest(untrusted, program, more.length === 0 && wasClean.get(folder))
      const last = questions.get(project)
      const known = again && !last?.isOpen ? undefined : last
      if (known?.isOpen !== false) asked?.(request.message)
      const question = known ?? open(project, request, shown)
      if ((await answerTo(project, question, signal)) === undefined) return undefined
    }
    return isTrusted(folder)
  }
}
