import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { type Browser, chromium, type Page } from 'playwright-core'
import { OUT_OF_SIGHT } from '../../../src/desktop/browser/x11-hold.ts'
import { connectX } from '../../../src/desktop/protocol/x11.ts'
import { ACHIEVEMENTS } from '../../../src/main/online/statistics/achievements/table.ts'
import { freePort } from '../../free-port.ts'
import { removeFolder } from '../../remove-folder.ts'

const PROGRAM = fileURLToPath(new URL('../../../dist/main.js', import.meta.url))
const START_MS = 120_000
/** For whatever a machine does at once that has nothing else to do. */
const PATIENCE_MS = 60_000
const ATTACH_MS = 15_000
/**
 * The first looks come soon. A look at a page keeps four processes busy, some 20 ms in all: ten a second would take a
 * fifth of a core from what a long wait is for.
 */
const FIRST_POLL_MS = 25
const LAST_POLL_MS = 500
const POLL_GROWTH = 1.3
const MAIN_PAGE = 'index.html?w=main'

/** The folders of one user; several runs of the application may follow each other in them. */
export interface Place {
  home: string
  /** What `YELTO_DATA_DIR` names. */
  data: string
  /** Writes a file below the data folder before a start. */
  write(file: string, content: unknown): void
  remove(): void
}

export function createPlace(): Place {
  const home = mkdtempSync(join(tmpdir(), 'yelto-home-'))
  const data = mkdtempSync(join(tmpdir(), 'yelto-data-'))
  return {
    home,
    data,
    write(file, content) {
      const path = join(data, file)
      mkdirSync(dirname(path), { recursive: true })
      writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
    },
    remove() {
      for (const folder of [home, data]) removeFolder(folder)
    },
  }
}

type Falsy = false | null | undefined | '' | 0

/** Waits until the question has an answer. */
export async function until<T>(
  what: string,
  ask: () => T | Promise<T>,
  limit = PATIENCE_MS,
): Promise<Exclude<T, Falsy>> {
  const end = Date.now() + limit
  for (let pause = FIRST_POLL_MS; ; pause = Math.min(pause * POLL_GROWTH, LAST_POLL_MS)) {
    const answer = await ask()
    if (answer) return answer as Exclude<T, Falsy>
    if (Date.now() > end) throw new Error(`Not seen within ${limit} ms: ${what}`)
    await sleep(pause)
  }
}

/** The application gives a server up that does not answer within seconds. */
export const connectScreen = (display: string) => until('the X server', () => connectX(display).catch(() => undefined))

/** Loads the page anew as the user does: by the driver's way, what is at work would ask as at the window's end. */
export async function reloadAtWork(page: Page): Promise<void> {
  const loaded = page.waitForEvent('load')
  await page.keyboard.press('Shift+F5')
  await loaded
}

export const pagesOf = (browser: Browser): Page[] => browser.contexts().flatMap((context) => context.pages())

/** A driver on the test port; nothing while the browser does not answer. */
export const connectTo = (port: number): Promise<Browser | undefined> =>
  chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: ATTACH_MS }).catch(() => undefined)

/**
 * Waits for the page that fits. Each try has a driver of its own: one that came while a window was on the way to its
 * page may never hear of that page.
 */
export const attachTo = (port: number, what: string, fits: (page: Page) => boolean | Promise<boolean>) =>
  until(
    what,
    async () => {
      const browser = await connectTo(port)
      if (!browser) return
      for (const page of pagesOf(browser)) if (await fits(page)) return { browser, page }
      await browser.close()
    },
    START_MS,
  )

/** Whether the browser has a page whose address contains the text; asked in a way that costs next to nothing. */
const hasPage = (port: number, part: string): Promise<boolean> =>
  fetch(`http://127.0.0.1:${port}/json/list`, { signal: AbortSignal.timeout(ATTACH_MS) })
    .then((answer) => answer.json() as Promise<{ url: string }[]>)
    .then((pages) => pages.some(({ url }) => url.includes(part)))
    .catch(() => false)

/** For a click that closes its window: the page may be gone before the driver hears that the click is done. */
export function windowGone(error: Error): void {
  if (!/has been closed|Target closed|Frame was detached/.test(error.message)) throw error
}

/**
 * A window waits off screen until its page has drawn. Before that it cannot be moved, has no focus, and loses what is
 * done to it when it appears.
 */
export async function untilOnScreen(page: Page, display: string | undefined): Promise<void> {
  // Notices and screenshot overlays never go to the window manager, and are off screen while they have nothing to show.
  const isManaged = (each: Page) => each.url().startsWith('https:') && !/#(?:notify|shot=)/.test(each.url())
  if (!display || !isManaged(page)) return
  const x = await connectScreen(display)
  await until('the window on the screen', async () => {
    const managed = (await x.property(x.root, '_NET_CLIENT_LIST')).length / Uint32Array.BYTES_PER_ELEMENT
    if (managed < page.context().pages().filter(isManaged).length) return false
    return (await page.evaluate(() => screenX)) > OUT_OF_SIGHT
  }).finally(x.close)
}

export interface RunningApplication {
  process: ChildProcess
  /** Where drivers attach. */
  port: number
  page: Page
  pages(): Page[]
  /** The page whose address contains the text, as soon as its window is on the screen. */
  pageWith(part: string): Promise<Page>
  log(): string
  /** Asks it to quit; resolves with its exit code. */
  quit(): Promise<number | null>
  /** Ends the main process as a crash would. */
  crash(): Promise<void>
}

export interface StartOptions {
  place: Place
  /** The display's name; without one it runs unseen. */
  display?: string
  env?: Record<string, string>
  args?: string[]
  /** The folder in which the user starts it. */
  cwd?: string
  /** The main program of another build. */
  program?: string
}

/** A user who has settings has been here before: no toast of an achievement covers what he looks at. */
function unlockEverything(place: Place, env: Record<string, string> = {}): void {
  const data = env.YELTO_DATA_DIR ?? place.data
  const folder = data ? join(data, 'app') : join(env.HOME ?? place.home, '.config/YeltoCode')
  const file = join(folder, 'stats.json')
  if (!existsSync(join(folder, 'settings.json')) || existsSync(file)) return
  const byUser = { __anon__: { unlocked: ACHIEVEMENTS.map(({ id }) => id) } }
  writeFileSync(file, JSON.stringify({ byUser }), { mode: 0o600 })
}

/** A process of the application that nobody is attached to. */
export function launch({ place, display, env, args = [], cwd, program = PROGRAM }: StartOptions) {
  unlockEverything(place, env)
  const child = spawn(process.execPath, [program, ...args], {
    cwd,
    env: {
      PATH: process.env.PATH,
      LANG: 'C.UTF-8',
      SHELL: '/bin/bash',
      HOME: place.home,
      GIT_CONFIG_NOSYSTEM: '1',
      // No journey outlasts a power cut.
      GIT_TEST_FSYNC: '0',
      YELTO_DATA_DIR: place.data,
      YELTO_SMOKE: '1',
      YELTO_NO_SANDBOX: '1',
      ...(display ? { DISPLAY: display } : { YELTO_HEADLESS: '1' }),
      ...env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let log = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (part) => (log += part))
  return { child, log: () => log }
}

export async function startApplication(options: StartOptions): Promise<RunningApplication> {
  const port = await freePort()
  const { child, log } = launch({ ...options, env: { YELTO_TEST_PORT: String(port), ...options.env } })
  const ended = once(child, 'exit') as Promise<[number | null]>

  const attach = async () => {
    // Drivers that come too early would take the processor from the start that they wait for.
    await until('the page of the main window', () => hasPage(port, MAIN_PAGE), START_MS)
    const found = await attachTo(port, 'the main window', (page) => page.url().includes(MAIN_PAGE))
    await found.page.waitForFunction(() => 'yelto' in globalThis)
    await untilOnScreen(found.page, options.display)
    return found
  }
  const endedEarly = ended.then(([code]) => Promise.reject(new Error(`The application ended with ${code}`)))
  const { browser, page } = await Promise.race([attach(), endedEarly]).catch((error) => {
    child.kill('SIGKILL')
    throw new Error(`${error.message}\n${log()}`)
  })
  const pages = () => pagesOf(browser)
  page.context().setDefaultTimeout(PATIENCE_MS)

  return {
    process: child,
    port,
    page,
    pages,
    async pageWith(part) {
      const found = await until(`a page "${part}"`, () => pages().find((each) => each.url().includes(part)))
      await untilOnScreen(found, options.display)
      return found
    },
    log,
    async quit() {
      child.kill('SIGTERM')
      const [code] = await ended
      return code
    },
    async crash() {
      child.kill('SIGKILL')
      await ended
    },
  }
}
