// What a page asks the human: its own dialogs, whether it may be left, and an HTTP login.

import type { DesktopWindow, Dialogs, ViewHandlers, WebQuestion } from '#desktop'
import { isWebUrl } from '#shared/browser'
import { noteForAgent } from './agents/notes.ts'
import { hostOf, unlessAsked } from './external.ts'
import { type BrowserPaneRecord, humanFacing, isSeen, keepsHumanWaiting, type TabPlace } from './records.ts'

const REALM_LENGTH = 200
const MESSAGE_LENGTH = 2000
/** A dialog that follows the last one so soon may be one of thousands. */
const REPEAT_MS = 3000
const SILENCE = 'Больше не показывать'

type Answer = ReturnType<ViewHandlers['dialog']>

/** True: he leaves the page. `title`: of one that he does not see. */
export async function askToLeave(
  dialogs: Pick<Dialogs, 'message'>,
  window: DesktopWindow | undefined,
  { title, asked, signal }: { title?: string; asked?: boolean; signal: AbortSignal },
): Promise<boolean> {
  const loss = 'Изменения, которые вы внесли, могут не сохраниться.'
  const texts = { message: 'Покинуть сайт?', detail: title ? `${title}\n\n${loss}` : loss }
  const buttons = ['Покинуть', 'Остаться']
  const box = { type: 'question' as const, title: 'YeltoCode', ...texts, buttons, signal, ...unlessAsked(asked, 1) }
  return (await dialogs.message(box, window)) === 0
}

/** True: the page is loaded again, and with it sent what the human has sent there. */
export async function askToSendAgain(
  dialogs: Pick<Dialogs, 'message'>,
  window: DesktopWindow | undefined,
): Promise<boolean> {
  const message = 'Отправить форму ещё раз?'
  const detail =
    'Эта страница пришла в ответ на отправленную форму. Если загрузить её снова, заказ или платёж может повториться.'
  const buttons = ['Отправить', 'Отмена']
  const box = { type: 'question' as const, title: 'YeltoCode', message, detail, buttons, defaultButton: 1 }
  return (await dialogs.message(box, window)) === 0
}

/** The dialogs of one view. `reset` when it has loaded another document. */
export function createPageDialogs(dialogs: Dialogs) {
  let silenced = false
  let lastAt = 0

  async function show(
    { type, url, message, defaultPrompt = '', asked }: WebQuestion,
    window: DesktopWindow,
    signal: AbortSignal,
  ): Answer {
    const repeated = Date.now() - lastAt < REPEAT_MS
    // The heading is ours: a page must not pass its words off as the application's.
    const heading = `${`Сайт ${hostOf(url)}`.trim()} ${type === 'alert' ? 'сообщает' : 'спрашивает'}`
    const detail = message.slice(0, MESSAGE_LENGTH)
    if (type !== 'prompt' || repeated || !asked) {
      const answers = { alert: ['ОК'], prompt: ['Ответить', 'Отмена'] }[type as string] ?? ['ОК', 'Отмена']
      const buttons = repeated ? [...answers, SILENCE] : answers
      const cancelButton = answers.length - 1
      const box = {
        title: 'YeltoCode',
        message: heading,
        detail,
        buttons,
        cancelButton,
        signal,
        ...unlessAsked(asked, cancelButton),
      }
      const chosen = await dialogs.message({ type: type === 'alert' ? 'info' : 'question', ...box }, window)
      silenced = buttons[chosen] === SILENCE
      if (type !== 'prompt' || chosen !== 0) return { accept: chosen === 0 }
    }
    const promptText = await dialogs.prompt(`${heading}: ${detail}`, defaultPrompt, window, signal)
    return { accept: promptText !== undefined, promptText }
  }

  return {
    isSilenced: () => silenced,
    reset() {
      // Not at once: a page that loads itself again after each dialog would hold the window for ever.
      if (Date.now() - lastAt >= REPEAT_MS) silenced = false
    },
    async ask(question: WebQuestion, window: DesktopWindow, signal: AbortSignal): Answer {
      if (question.type === 'beforeunload') {
        const { asked } = question
        return { accept: (asked || window.isFocused()) && (await askToLeave(dialogs, window, { asked, signal })) }
      }
      try {
        return silenced || signal.aborted ? { accept: false } : await show(question, window, signal)
      } finally {
        lastAt = Date.now()
      }
    },
  }
}

/**
 * A tab that nobody sees is left without a question. Its other questions wait until it is seen, unless a page that the
 * human uses stands still meanwhile.
 */
export async function askInTab(
  place: TabPlace,
  dialogs: ReturnType<typeof createPageDialogs>,
  question: WebQuestion,
  signal: AbortSignal,
): Answer {
  const isLeftByHuman = question.asked === true && isSeen(place)
  if (question.type === 'beforeunload' && !isLeftByHuman && !humanFacing(place)) {
    noteForAgent(place.tab, 'страница просила подтвердить уход (несохранённые данные) — ушли без подтверждения')
    return { accept: true }
  }
  if (!keepsHumanWaiting(place)) {
    if (dialogs.isSilenced()) return { accept: false }
    await new Promise<void>((resolve) => {
      place.tab.onSeen = resolve
      signal.addEventListener('abort', () => resolve())
    })
  }
  const { owner } = place.pane
  return owner ? dialogs.ask(question, owner, signal) : { accept: false }
}

export interface LoginQuestionDeps {
  broadcast(pane: BrowserPaneRecord): void
  /** The name of a saved login that suits the question. */
  savedUser(place: TabPlace, origin: string): string | undefined
}

let loginsAsked = 0

export const askForLogin =
  ({ broadcast, savedUser }: LoginQuestionDeps, place: TabPlace): ViewHandlers['login'] =>
  ({ url, host, realm: fullRealm, isProxy: proxy }, signal) =>
    new Promise((resolve) => {
      const { pane, tab } = place
      if (!humanFacing(place)) {
        const request = 'это делает человек: browser_request_human, пусть обновит страницу (F5) и введёт логин'
        noteForAgent(tab, `сайт ${host} требует HTTP-авторизацию (окно логина браузера) — ${request}`)
        return resolve(undefined)
      }
      const realm = fullRealm.slice(0, REALM_LENGTH)
      const origin = !proxy && isWebUrl(url) ? new URL(url).origin : ''
      const asked = tab.auth
      // Each request of a page asks for itself. The human is asked once for all, and keeps what he has typed.
      if (asked?.host === host && asked.realm === realm && asked.proxy === proxy && asked.origin === origin) {
        asked.waiting.push(resolve)
        signal.addEventListener('abort', () => asked.answer())
        return
      }
      asked?.answer()
      const auth: NonNullable<typeof tab.auth> = {
        id: ++loginsAsked,
        host,
        realm,
        proxy,
        origin,
        waiting: [resolve],
        savedUser: savedUser(place, origin),
        answer(login) {
          for (const answerRequest of auth.waiting) answerRequest(login)
          if (tab.auth !== auth) return
          tab.auth = undefined
          broadcast(pane)
        },
      }
      tab.auth = auth
      signal.addEventListener('abort', () => auth.answer())
      broadcast(pane)
    })
