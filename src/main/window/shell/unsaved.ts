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

/** Whether windows may close together: the user is asked, over the first of them, when they have unsaved files. */
export function createUnsavedGuard(dialogs: Dialogs) {
  let asking: DesktopWindow | undefined
  return async (windows: readonly DesktopWindow[]): Promise<boolean> => {
    if (asking) {
      // The open question comes to the front with its window.
      asking.focus()
      return false
    }
    asking = windows[0]
    try {
      const files = await Promise.all(windows.map(({ page }) => page.unsavedFiles()))
      const unsaved = [...new Set(files.flat())]
      return unsaved.length === 0 || (await dialogs.message(questionAbout(unsaved), asking)) === 0
    } finally {
      asking = undefined
    }
  }
}
