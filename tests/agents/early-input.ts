// Who types from the first moment of a start loses nothing. The same cases run with the stand-ins and with the real programs.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { type createAgentUser, statusOf } from '../journeys/support/agents.ts'
import { until } from '../journeys/support/application.ts'
import { screenOf } from '../journeys/support/terminal.ts'

/** A shell that got one of them would run it. */
const LINES = ['touch EXECUTED', ...Array.from({ length: 9 }, (_, i) => `строка ${i + 2}`)]
/** The first start of a real program takes long on a busy machine. */
const START_MS = 120_000

export interface EarlyInputDeps {
  user: ReturnType<typeof createAgentUser>
  /** Answers the application's page. */
  start(): Promise<Page>
  /** The program was sent a prompt that ends with "ответь" and this number. */
  isSent(answer: string, page: Page, paneId: string): boolean | Promise<boolean>
}

export function earlyInputCases({ user, start, isSent }: EarlyInputDeps): void {
  test.each([
    ['claude', /^Claude/],
    ['codex', /^Codex/],
    ['opencode', /^OpenCode/],
  ] as const)('what is typed while %s starts is sent to it, or stands in its box', async (_program, name) => {
    let page = await start()
    const pane = () => page.locator('[data-pane-id]').first()
    const paneId = async () => (await pane().getAttribute('data-pane-id')) ?? ''

    /** A prompt that is sent, ten lines that are pasted, and some words: all before the program is there. */
    async function typeAhead(answer: string) {
      await page.keyboard.type(`ответь ${answer}`)
      await page.keyboard.press('Enter')
      // On a busy machine the first answer of the clipboard takes too long for a paste.
      await page.evaluate((text) => yelto.clipboardWrite(text), LINES.join('\n'))
      await page.evaluate(() => yelto.clipboardRead())
      await page.keyboard.press('Control+V')
      await page.keyboard.type(`; ответь ${answer}${answer}`)
      await until('the first prompt', async () => isSent(answer, page, await paneId()), START_MS)
      await page.locator('.terminal-sleep').waitFor({ state: 'detached', timeout: START_MS })
      await until('what stood in the box', async () => {
        await page.keyboard.press('Enter')
        await page.waitForTimeout(1000)
        return isSent(`${answer}${answer}`, page, await paneId())
      })
      // A restart of a program at work asks first.
      await until('the end of the turn', async () => (await statusOf(page, await paneId())) === 'idle')
      // Snapshots leave out blanks, and OpenCode has a side panel in the same rows.
      const shown = new RegExp(LINES.map((line) => line.replaceAll(' ', '\\s*')).join('.*'), 's')
      expect(await screenOf(page, await paneId())).toMatch(shown)
    }

    await page.locator('.launch').getByRole('button', { name }).first().click()
    await until('the keyboard', () => page.evaluate(() => !!document.activeElement?.closest('.xterm')))
    await typeAhead('41')

    await pane().getByRole('button', { name: 'Действия панели' }).click()
    await page.getByRole('menuitem', { name: /^(?:Модель и усилия|Агент и права)/ }).click()
    await page.getByRole('button', { name: /^↻ Перезапустить/ }).click()
    await page.locator('.agent-popover').waitFor({ state: 'detached' })
    await pane().locator('.xterm-helper-textarea').focus()
    await typeAhead('42')

    await user.quit()
    page = await start()
    await pane().locator('.xterm-helper-textarea').focus()
    await typeAhead('43')
    expect(existsSync(join(user.agents.project, 'EXECUTED'))).toBe(false)
  })
}
