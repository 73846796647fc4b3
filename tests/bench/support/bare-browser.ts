import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { type Browser, chromium, type Page } from 'playwright-core'
import { findBrowser } from '../../../src/desktop/browser/browser-program.ts'
import { connectDevTools, type DevTools } from '../../../src/desktop/protocol/devtools.ts'
import { until } from '../../journeys/support/application.ts'

/** What every application window needs too; nothing that would make the peer slower. */
const FLAGS = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--password-store=basic',
  '--disable-renderer-backgrounding',
  '--no-sandbox',
  '--test-type',
]

const EMPTY_PAGE = 'data:text/html,<title>bare</title><p>Hello'

/** The same browser as the application's, with one application window and nothing else: the peer of its pages. */
export interface BareBrowser {
  page: Page
  /** The way in which the application drives its own browser. */
  devtools: DevTools
  close(): Promise<void>
}

export const createBrowserFolder = () => mkdtempSync(join(tmpdir(), 'bare-browser-'))
export const removeBrowserFolder = (folder: string) => rmSync(folder, { recursive: true, force: true, maxRetries: 5 })

export async function startBareBrowser(display: string, keptFolder?: string): Promise<BareBrowser> {
  const folder = keptFolder ?? createBrowserFolder()
  // The browser chooses a port and writes it there.
  const portFile = join(folder, 'DevToolsActivePort')
  rmSync(portFile, { force: true })
  const child = spawn(
    findBrowser(),
    [
      ...FLAGS,
      `--user-data-dir=${folder}`,
      '--remote-debugging-pipe=cbor',
      '--remote-debugging-port=0',
      `--app=${EMPTY_PAGE}`,
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'], env: { ...process.env, DISPLAY: display } },
  )
  const devtools = connectDevTools(child.stdio[3] as Writable, child.stdio[4] as Readable)
  let browser: Browser | undefined
  const page = await until('the bare window', async () => {
    const [port] = existsSync(portFile) ? readFileSync(portFile, 'utf8').split('\n') : []
    if (!port) return
    browser ??= await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined)
    return browser?.contexts()[0]?.pages()[0]
  })
  return {
    page,
    devtools,
    async close() {
      const ended = once(child, 'exit')
      devtools.send('Browser.close').catch(() => {})
      await ended
      if (!keptFolder) removeBrowserFolder(folder)
    },
  }
}
