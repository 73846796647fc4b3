import type { Desktop, DesktopWindow } from '#desktop'
import { inWrittenOrder, withDeadline } from '#shared/base'

const TITLE = 'YeltoCode · Расширения'
/** How long the user is called before what he was to allow is left undone. */
const ATTENTION_MS = 120_000
const DETAIL_LENGTH = 8000

/** The user would rather leave all as it is. */
export class Declined extends Error {}

export interface Question {
  title: string
  detail: string
  /** Aborted when the answer isn't waited for any more: the box closes, and the answer is no. */
  signal?: AbortSignal
}

/** The beginning of a text, and how much of it is missing. */
export function beginning(text: string, length: number): string {
  const hidden = text.length - length
  return hidden > 0 ? `${text.slice(0, length)}\n… не показано знаков: ${hidden}` : text
}

export interface QuestionDeps {
  desktop: Pick<Desktop, 'windows' | 'dialogs' | 'notifications'>
  /** The window of an extension that has the focus: the user is here as well. */
  focusedPage(): DesktopWindow | undefined
}

/**
 * The one box in which the user allows what could touch files, money or accounts. Answers true only for that, and nothing
 * when he did not come to see it.
 */
export function createQuestions({ desktop, focusedPage }: QuestionDeps) {
  const { windows, dialogs, notifications } = desktop
  const focused = () => windows.focused() ?? focusedPage()

  /** False when he didn't come, or closed the window that called him. */
  async function userComes(window: DesktopWindow, { title, signal }: Question): Promise<boolean> {
    const endings: (() => void)[] = []
    const came = new Promise<boolean>((resolve) => {
      const gone = () => resolve(false)
      signal?.addEventListener('abort', gone)
      endings.push(
        windows.on('focusChanged', (now) => now && resolve(true)),
        window.on('closed', gone),
        () => signal?.removeEventListener('abort', gone),
      )
    })
    if (!window.flash(true) && notifications.supported()) {
      notifications.show({ title: TITLE, body: title, silent: false }, () => window.focus())
    }
    try {
      return await withDeadline(came, ATTENTION_MS, () => false)
    } finally {
      for (const end of endings) end()
      if (!window.isDestroyed()) window.flash(false)
    }
  }

  return async function ask(question: Question): Promise<boolean | undefined> {
    const { title, detail, signal } = question
    const visible = () => windows.list().find((window) => window.isVisible())
    const caller = focused() ? undefined : visible()
    const isSeen = !caller || (await userComes(caller, question))
    if (signal?.aborted) return false
    if (!isSeen) return undefined
    const button = await dialogs.message(
      {
        type: 'question',
        title: TITLE,
        message: inWrittenOrder(title.replace(/\s+/g, ' ')),
        detail: inWrittenOrder(beginning(detail, DETAIL_LENGTH)),
        buttons: ['Отмена', 'Разрешить'],
        defaultButton: 0,
        cancelButton: 0,
        careful: true,
        signal,
      },
      focused() ?? visible(),
    )
    return button === 1 && !signal?.aborted
  }
}

export type Ask = ReturnType<typeof createQuestions>
