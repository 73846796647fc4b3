import { serialQueue, timeLimit } from '#shared/base'
import type { Ui } from './ui.ts'

/** What an agent wants to do, for the human to allow or refuse. */
export interface ConsentRequest {
  title: string
  message: string
  detail: string
  /** The button that allows it. */
  action: string
  /** The button that refuses it. */
  refusal?: string
  /** How long he may think about it, from when he sees it; without it the question stands until its signal. */
  patienceMs?: number
}

/** Could turn or hide what the human reads. */
const HIDDEN = /[\x00-\x08\x0b-\x1f\x7f\u00ad\u061c\u200b-\u200f\u2028-\u202e\u2060-\u2069\ufeff]/g

const readable = (text: string) => text.replace(HIDDEN, '')
const oneLine = (text: string) => readable(text.replace(/\s+/g, ' ')).trim()

export type Asking = Pick<Ui, 'desktop' | 'windows'>

async function ask(
  { desktop, windows }: Asking,
  { title, message, detail, action, refusal = 'Отклонить', patienceMs }: ConsentRequest,
  given: AbortSignal,
): Promise<boolean | undefined> {
  const window = windows.inUse()
  if (!window || window.isDestroyed() || given.aborted) return undefined
  const signal = patienceMs ? AbortSignal.any([given, timeLimit(patienceMs)]) : given
  if (!windows.hasFocus() && desktop.notifications.supported()) {
    // Behind other windows the question would be refused by time alone.
    const notice = { title: oneLine(title), body: oneLine(message), silent: false }
    desktop.notifications.show(notice, () => {
      if (window.isMinimized()) window.restore()
      window.show()
      window.focus()
    })
  }
  const box = {
    type: 'question',
    title: oneLine(title),
    message: oneLine(message),
    detail: readable(detail),
    buttons: [action, refusal],
    defaultButton: 1,
    cancelButton: -1,
    careful: true,
    signal,
  } as const
  // An agent's question is refused by time alone, and not every desktop shows notices.
  if (!windows.hasFocus()) window.flash(true)
  const answer = await desktop.dialogs
    .message({ ...box, buttons: [...box.buttons] }, window)
    .finally(() => window.isDestroyed() || window.flash(false))
  return answer < 0 || signal.aborted ? undefined : answer === 0
}

/** One question covers another, and its answer would count for both. */
const questions = serialQueue()

/**
 * Asks in a window of its own, which no page, web page or extension reaches. The texts may come from agents. Nothing when
 * the user has left the question without an answer.
 */
export function askUser(ui: Asking, request: ConsentRequest, signal: AbortSignal): Promise<boolean | undefined> {
  return new Promise((resolve, reject) => {
    // An abort is answered also while other questions are open.
    signal.addEventListener('abort', () => resolve(undefined), { once: true })
    questions.run(() => ask(ui, request, signal)).then(resolve, reject)
  })
}

/** For what an agent wants: whatever is not a press of the action's button is a refusal. */
export const askConsent = async (...asked: Parameters<typeof askUser>): Promise<boolean> =>
  (await askUser(...asked)) === true
