import { once } from 'node:events'
import { chmodSync, existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { connectTo, pagesOf, until, windowGone } from './support/application.ts'
import { answerBox } from './support/dialogs.ts'
import { createJourney } from './support/journey.ts'
import { activeWindow, onScreen, showTrueFocus, untilTypable } from './support/screen.ts'
import { SETTLED, savedState, screenOf, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

const EXECUTABLE_SHOWN = 'исполняемый файл не открываем — показали его в папке'

const journey = createJourney()

beforeEach(() => {
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState(workspace('ws 1', journey.place.home, [shellPane('t1')])))
})

const { start } = journey
/** Empty while there is no such file. */
const inData = (file: string) => {
  const path = join(journey.place.data, file)
  return existsSync(path) ? readFileSync(path, 'utf8') : ''
}

/** The window as the browser knows it. */
async function windowOf(page: Page) {
  const session = await page.context().newCDPSession(page)
  const { targetInfo } = await session.send('Target.getTargetInfo')
  const find = () => session.send('Browser.getWindowForTarget', { targetId: targetInfo.targetId })
  type Bounds = Awaited<ReturnType<typeof find>>['bounds']
  return {
    bounds: async () => (await find()).bounds,
    change: async (bounds: Bounds) => {
      await session.send('Browser.setWindowBounds', { windowId: (await find()).windowId, bounds })
    },
  }
}

/** The page and this process may read the time a little apart. */
const CLOCKS_APART_MS = 20
/** Crashes count together for a minute. Here that lasts four, so that a busy machine has the time for all of them. */
const SLOW_CLOCK = `
const { now } = Date
const start = now()
Date.now = () => start + Math.floor((now() - start) / 4)`

test('a page that crashes comes back, and from the fourth time on when the user says so', async () => {
  const clock = join(journey.place.home, 'clock.mjs')
  writeFileSync(clock, SLOW_CLOCK)
  const { page, port, log } = await start({ env: { NODE_OPTIONS: `--import=${clock}` } })
  const screen = await screenShows(page, 't1', /[$#]$/)
  await typeLine(page, 't1', 'echo shell:$$')
  const shell = (await screenShows(page, 't1', /shell:\d+/)).slice(screen.length)

  /** A driver takes a page that crashed for lost; a new connection sees it again. */
  const attach = async <T>(use: (pages: Page[]) => Promise<T>) => {
    const browser = await connectTo(port)
    if (!browser) return
    try {
      return await use(pagesOf(browser))
    } finally {
      await browser.close()
    }
  }
  const mainPage = <T>(use: (main: Page) => Promise<T>) =>
    until('the page', () =>
      attach(async (pages) => {
        const main = pages.find((one) => one.url().includes('index.html'))
        const ready = main?.evaluate(() => 'yelto' in globalThis && performance.timeOrigin).catch(() => false)
        // A crashed page never answers.
        const at = await Promise.race([ready, new Promise((done) => setTimeout(done, 300))])
        return main && at ? { at: Number(at), value: await use(main) } : undefined
      }),
    )
  for (const [times, delay] of [500, 1000, 1500, Number.POSITIVE_INFINITY].entries()) {
    const { value: crashedAt } = await mainPage(async (main) => {
      const session = await main.context().newCDPSession(main)
      const asked = Date.now()
      session.send('Page.crash').catch(() => {})
      await until('the crash', () => log().split('[crash] render-process-gone').length === times + 2)
      return asked
    })
    if (Number.isFinite(delay)) {
      const waited = (await mainPage(async () => {})).at - crashedAt
      expect(waited).toBeGreaterThan(delay - CLOCKS_APART_MS)
    }
  }
  await until('the dialog', () =>
    attach(async (pages) => {
      const box = pages.find((one) => one.url().endsWith('/dialog'))
      if (!box) return false
      await box.getByText('Окно приложения несколько раз подряд упало.').waitFor()
      await box.getByRole('button', { name: 'Перезагрузить' }).click().catch(windowGone)
      return true
    }),
  )
  expect((await mainPage((main) => screenShows(main, 't1', /shell:\d+/))).value).toContain(shell.trim())
  expect(inData('app/crash.log').trim().split('\n')).toHaveLength(1)
})

test('a workspace in a window of its own comes back at its place, and not without its workspace', async () => {
  const { page, pageWith } = await start()
  // One that is closed while it opens does not stay.
  await page.evaluate(() => yelto.popoutWorkspace('ws 1').then(() => yelto.dockWorkspace('ws 1')))
  await page.evaluate(() => yelto.popoutWorkspace('ws 1'))
  const popout = await pageWith('popout')
  expect(popout.url()).toContain('index.html?w=popout%3Dws_201#popout=ws%201')
  await popout.locator('.xterm').waitFor()
  const placed = { left: 120, top: 90, width: 1100, height: 760 }
  await (await windowOf(popout)).change(placed)
  await until('the saved place', () => /"x": 120/.test(inData('app/popout-windows.json')))
  await journey.application.quit()

  const again = await start()
  const { bounds } = await windowOf(await again.pageWith('popout'))
  await expect.poll(bounds).toMatchObject(placed)
  // The user types into the main window by now, and sees what he types.
  await untilTypable(again.page)
  const ofRoot = ['_NET_ACTIVE_WINDOW', '_NET_CLIENT_LIST_STACKING']
  await until('the main window before the other', async () => {
    const windows = (await onScreen(journey.display, 'xprop', '-root', ...ofRoot)).match(/0x\w+/g)
    return windows?.length === 3 && windows[2] === windows[0]
  })
  await again.quit()

  journey.place.write('app/state.json', savedState(workspace('ws 2', journey.place.home, [shellPane('t1')])))
  const without = await start()
  await until('the forgotten place', () => inData('app/popout-windows.json').trim() === '{}')
  expect(without.pages().filter((one) => one.url().includes('popout'))).toEqual([])
})

test('who types on while he brings a workspace back from its own window does so in no other pane', async () => {
  const { home } = journey.place
  const places = [workspace('ws 1', home, [shellPane('t1')]), workspace('ws 2', home, [shellPane('t2')])]
  journey.place.write('app/state.json', savedState(...places))
  const { page, pageWith } = await start()
  const before = await screenShows(page, 't1', /[$#]$/)
  await page.locator('[data-pane-id="t1"] .xterm-screen').click()
  await page.evaluate(() => yelto.popoutWorkspace('ws 2'))
  const popout = await pageWith('popout')
  await screenShows(popout, 't2', /[$#]$/)
  await showTrueFocus(page)
  await untilTypable(popout, '.xterm *')

  // Without a gap, so that some of it falls between the two windows.
  let keys = ['key', 'ctrl+alt+o']
  await until('the end of its window', async () => {
    await onScreen(journey.display, 'xdotool', ...keys, 'type', '--delay', '10', 'on'.repeat(150))
    keys = []
    return popout.isClosed()
  })
  await onScreen(journey.display, 'xdotool', 'type', 'there')
  await screenShows(page, 't2', 'there')
  expect(await screenOf(page, 't1')).toBe(before)
})

test('the main window does not take the unsaved files of other windows with it unasked', async () => {
  const { home } = journey.place
  writeFileSync(join(home, 'notes.md'), 'Заметки\n')
  const files = workspace('ws 2', home, [{ id: 'f1', agent: 'files', title: 'Файлы' }])
  journey.place.write('app/state.json', savedState(workspace('ws 1', home, [shellPane('t1')]), files))
  const { page, pageWith, process } = await start()
  const main = String(await activeWindow(journey.display))
  const closeMain = () => onScreen(journey.display, 'xdotool', 'windowactivate', '--sync', main, 'key', 'alt+F4')

  const popOut = async () => {
    await page.evaluate(() => yelto.popoutWorkspace('ws 2'))
    const popout = await pageWith('popout')
    return { popout, editor: popout.getByRole('textbox', { name: 'Содержимое файла' }) }
  }
  const first = await popOut()
  await first.popout.getByRole('button', { name: 'notes.md', exact: true }).click()
  await first.editor.getByText('Заметки').waitFor()
  await first.editor.focus()
  await first.popout.keyboard.insertText('черновик')
  // A workspace that changes its window takes them along.
  await page.evaluate(() => yelto.dockWorkspace('ws 2'))
  await until('the end of its window', () => first.popout.isClosed())
  const { popout, editor } = await popOut()
  await editor.getByText('черновик').waitFor()
  // So he can type on at once, and where he was.
  await until('the keyboard', () =>
    editor.evaluate((element) => {
      const { focusOffset = 0 } = document.getSelection() ?? {}
      return element === document.activeElement && focusOffset > 0
    }),
  )
  await popout.keyboard.insertText('!')
  await editor.getByText('черновик!Заметки').waitFor()
  await popout.locator('.files-document .files-name', { hasText: '•' }).waitFor()
  // The driver would answer in the place of the application.
  page.on('dialog', () => {})

  await closeMain()
  expect(await answerBox(journey.application, 'Отмена')).toContain('notes.md')
  await editor.getByText('черновик').waitFor()
  expect(page.isClosed()).toBe(false)

  await typeLine(page, 't1', 'echo begun; sleep 600')
  await screenShows(page, 't1', /^begun$/m)
  const ended = once(process, 'exit')
  await closeMain()
  await answerBox(journey.application, 'Закрыть окно')
  // The next question has the keyboard too: his Enter is not for the terminal below it.
  const next = await pageWith('/dialog')
  await next.getByText('Программа ещё выполняется.').waitFor()
  await untilTypable(next)
  await answerBox(journey.application, 'Выйти')
  expect(await ended).toEqual([0, null])
  // The workspace's window comes back at the next start.
  expect(inData('app/popout-windows.json')).toContain('ws 2')
})

test('only harmless things are handed to other programs, and a second start brings the minimised window back', async () => {
  const opened = join(journey.place.data, 'opened')
  writeFileSync(join(journey.place.home, '.bash_profile'), 'export PATH=$HOME:$PATH\n')
  writeFileSync(join(journey.place.home, 'xdg-open'), `#!/bin/sh\necho "$#:$*" >> '${opened}'\n`, { mode: 0o755 })
  const script = join(journey.place.home, 'x.sh')
  const link = join(journey.place.home, 'notes.md')
  writeFileSync(script, 'echo')
  chmodSync(script, 0o755)
  symlinkSync(script, link)

  // The application's own path counts where the login shell takes too long to tell the user's.
  const { page } = await start({ env: { PATH: `${journey.place.home}:${process.env.PATH}` } })
  await screenShows(page, 't1', /[$#]$/)
  const answers = await page.evaluate(
    async ([program, named]) => {
      for (const address of ['file:///etc/passwd', 'javascript:1', 'https://example.com/a?b=1&c'])
        await yelto.openExternal(address)
      return [await yelto.openPath(program!), await yelto.openPath(named!)]
    },
    [script, link],
  )
  expect(answers).toEqual([EXECUTABLE_SHOWN, EXECUTABLE_SHOWN])
  const lines = await until('both folders', () => {
    const found = inData('opened').trim().split('\n')
    return found.length === 3 && found
  })
  expect(lines.sort()).toEqual(
    [`1:${journey.place.home}`, `1:${journey.place.home}`, '1:https://example.com/a?b=1&c'].sort(),
  )

  const window = await windowOf(page)
  await window.change({ windowState: 'minimized' })
  await until('the minimised window', async () => (await window.bounds()).windowState === 'minimized')
  const second = journey.launch()
  expect(await once(second.child, 'exit')).toEqual([0, null])
  await until('the window', async () => (await window.bounds()).windowState === 'normal')
})
