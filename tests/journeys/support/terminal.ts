import type { Page } from 'playwright-core'
import { until } from './application.ts'

/** Settings of a user who has been here before. */
export const SETTLED = { onboarded: true, startOnDashboard: false }

export const shellPane = (id: string) => ({ id, agent: 'shell', title: 'Терминал' })

export const workspace = (id: string, root: string, panes: object[]) => ({ id, name: id, root, panes })

export const savedState = (...workspaces: object[]) => ({ version: 2, workspaces })

/** The pane's screen and history as the main process keeps it, without colours and trailing blanks. */
export async function screenOf(page: Page, paneId: string): Promise<string> {
  const data = await page.evaluate(async (id) => (await yelto.ptySnapshot(id))?.data ?? '', paneId)
  return data
    .replace(/\x1b\][^\x07\x1b]*(\x07|\x1b\\)/g, '')
    .replace(/\x1b\[[0-9;?]*[ -/]*[@-~]/g, '')
    .replace(/\r/g, '')
    .replace(/ +$/gm, '')
    .trimEnd()
}

export const screenShows = (page: Page, paneId: string, text: string | RegExp, limit?: number) =>
  until(
    `"${text}" in pane ${paneId}`,
    async () => {
      const screen = await screenOf(page, paneId)
      return (typeof text === 'string' ? screen.includes(text) : text.test(screen)) && screen
    },
    limit,
  )

/** Types into the pane as the user does: with its terminal focused. */
export async function typeLine(page: Page, paneId: string, line: string) {
  await page.locator(`[data-pane-id="${paneId}"] .xterm-helper-textarea`).focus()
  await page.keyboard.insertText(line)
  await page.keyboard.press('Enter')
}
