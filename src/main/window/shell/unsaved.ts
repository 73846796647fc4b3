import { basename } from 'node:path'
import type { DesktopWindow, Dialogs, MessageBox } from '#desktop'

const MOST_FILES_NAMED = 8

function questionAbout(files: string[]): MessageBox {
  const more = files.length - MOST_FILES_NAMED
  const named = files.slice(0, MOST_FILES_NAMED).map((path) => basename(path))
  return {
    type: 'warning',
    title: 'YeltoCode',
    message: 'Есть несохранённые правки.',
    detail: [...named, ...(more > 0 ? [`…и ещё ${more}`] : []), '', 'Если закрыть окно, они пропадут.'].join('\n'),
    buttons: ['Закрыть окно', 'Отмена'],
    defaultButton: 1,
  }
}

const filesOf = async (windows: readonly DesktopWindow[]): Promise<string[]> =>
  (await Promise.all(windows.map(({ page }) => page.unsavedFiles()))).flat()

/**
 * Whether windows may close together: the user is asked, over the first of them, when unsaved files go with them. All
 * windows hold the drafts, so that is only the case with the last one, or when the others are no longer well. `atEnd` and
 * `lastly`: what else to ask when the application ends with the windows. `givenUp` hears that he closes them all the same.
 */
export function createUnsavedGuard(dialogs: Dialogs, all: () => readonly DesktopWindow[], givenUp: () => void) {
  let asking: DesktopWindow | undefined
  return async (
    windows: readonly DesktopWindow[],
    atEnd: () => Promise<readonly MessageBox[]> = async () => [],
    lastly: (over: DesktopWindow) => Promise<boolean> = async () => true,
  ): Promise<boolean> => {
    if (asking) {
      // The open question comes to the front with its window.
      asking.focus()
      return false
    }
    asking = windows[0]
    try {
      const staying = all().filter((window) => !windows.includes(window) && !window.isDestroyed())
      const kept = await filesOf(staying)
      const unsaved = [...new Set(await filesOf(windows))].filter((path) => !kept.includes(path))
      const questions = [...(unsaved.length > 0 ? [questionAbout(unsaved)] : []), ...(await atEnd())]
      for (const [at, question] of questions.entries()) {
        // The next one has the same button in the same place, where a second click or Enter would agree to it unread.
        const box = at === 0 ? question : { ...question, careful: true as const, follows: true as const }
        if ((await dialogs.message(box, asking)) !== 0) return false
      }
      if (asking && !(await lastly(asking))) return false
      if (unsaved.length > 0) givenUp()
      return true
    } finally {
      asking = undefined
    }
  }
}
