import { createHash } from 'node:crypto'
import { resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { answerBox, choosePath } from './dialogs.ts'

/** The small extension that lies with the tests: notes on a page, which agents can write too. */
export const NOTES = {
  id: 'example.notes',
  folder: resolve('tests/extensions/notes'),
  grants: ['storage', 'agentTools', 'ui.surfaces'],
  tool: `ext_${createHash('sha256').update('example.notes').digest('hex').slice(0, 16)}__add_note`,
}

interface Application {
  page: Page
  pageWith(part: string): Promise<Page>
}

/** Manages an extension as the window does. Resolves after all questions, with the reason of a failure or with nothing. */
export const manage = (page: Page, action: string, input: { id?: string } & Record<string, unknown> = {}) =>
  page.evaluate(async ([name, given]) => yelto.extensionsControl(name as 'list', given).then(() => '', String), [
    action,
    input,
  ] as const)

/** Installs an extension from its folder, switches it on, and opens the project to its tools, providers and surfaces. */
export async function installExtension(
  application: Application,
  { id, folder, grants }: { id: string; folder: string; grants: string[] },
  project: string,
): Promise<void> {
  const { page } = application
  const installed = manage(page, 'develop')
  await choosePath(application, folder, 'folder')
  await answerBox(application, 'Разрешить')
  expect(await installed).toBe('')
  const enabled = manage(page, 'enable', { id, grants })
  await answerBox(application, 'Разрешить')
  expect(await enabled).toBe('')
  for (const agents of [true, false]) {
    const granted = manage(page, 'grantRoot', { id, agents })
    await choosePath(application, project, 'folder')
    expect(await granted).toBe('')
  }
}
