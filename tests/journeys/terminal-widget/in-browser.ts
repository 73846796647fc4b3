import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { chromium, type Page } from 'playwright-core'
import { build } from 'vite'
import { expect } from 'vitest'
import { removeFolder } from '../../remove-folder.ts'
import type { main as FakeMain } from './fake-main.ts'

declare const main: typeof FakeMain

const ORIGIN = 'http://terminal.test'
const TYPES: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' }
/** For `expect.poll`: a busy machine may take seconds for what is done at once on a quiet one. */
export const LIMIT = { timeout: 60_000 }

/** The terminal's test page, built once, in a real browser. */
export async function startBrowser() {
  const dist = mkdtempSync(join(tmpdir(), 'yelto-terminal-'))
  await build({
    root: fileURLToPath(new URL('.', import.meta.url)),
    configFile: false,
    logLevel: 'error',
    plugins: [react()],
    build: { target: 'chrome120', outDir: dist, emptyOutDir: true, chunkSizeWarningLimit: 4000 },
  })
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] })
  return {
    async open(): Promise<Page> {
      const page = await browser.newPage({ viewport: { width: 1000, height: 1100 } })
      await page.route(`${ORIGIN}/**`, (route) => {
        const path = new URL(route.request().url()).pathname
        return route.fulfill({ body: readFileSync(join(dist, path)), contentType: TYPES[extname(path)] ?? '' })
      })
      await page.goto(`${ORIGIN}/index.html`)
      // A font that comes late changes the grid, and Claude Code's pane then clears its screen for a repaint.
      await page.evaluate(async () => void (await Promise.all([...document.fonts].map((face) => face.load()))))
      return page
    },
    async close() {
      await browser.close()
      removeFolder(dist)
    },
  }
}

export const programStarts = (page: Page) => expect.poll(() => page.evaluate(() => main.spawned.length), LIMIT).toBe(1)

/** Output of the program, once the widget has taken it in. */
export async function print(page: Page, data: string): Promise<void> {
  const acked = await page.evaluate((text) => {
    const before = main.acked
    main.print('p1', text)
    return before + text.length
  }, data)
  await expect.poll(() => page.evaluate(() => main.acked), LIMIT).toBe(acked)
}
