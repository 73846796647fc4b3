import type { Page } from 'playwright-core'
import { until, windowGone } from './application.ts'

/** What an application offers that was started by a journey. */
interface WithDialogs {
  pageWith(part: string): Promise<Page>
}

async function closed(dialog: Page, close: Promise<void>) {
  await close.catch(windowGone)
  await until('the dialog is closed', () => dialog.isClosed())
}

/** Answers the box that is open, or opens next, and gives its text. */
export async function answerBox(application: WithDialogs, button: string): Promise<string> {
  const dialog = await application.pageWith('/dialog')
  const text = await dialog.getByRole('alertdialog').innerText()
  await closed(dialog, dialog.getByRole('button', { name: button, exact: true }).click())
  return text
}

/** Types a path into the chooser that is open, or opens next: the file, or the folder that is to be chosen. */
export async function choosePath(application: WithDialogs, path: string, kind: 'file' | 'folder'): Promise<void> {
  const dialog = await application.pageWith('/dialog')
  const field = dialog.getByRole('textbox', { name: 'Путь' })
  await field.fill(path)
  if (kind === 'file') return closed(dialog, field.press('Enter'))
  await closed(dialog, dialog.getByRole('button', { name: 'Выбрать папку' }).click())
}
