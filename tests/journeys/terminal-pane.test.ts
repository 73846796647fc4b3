import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

// What a user does in a pane, with real programs, the real clipboard and real files. Each test has panes of its own.

const journey = createJourney({ shared: true })
let page: Page

beforeAll(async () => {
  const shells = ['paste', 'select', 'exit', 'links', 'flood', 'clock'].map(shellPane)
  const sleeper = { id: 'sleeper', agent: 'claude', title: 'Claude', agentSessionId: crypto.randomUUID() }
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState(workspace('w1', journey.agents.project, [...shells, sleeper])))
  journey.place.write('asleep-panes.json', ['sleeper'])
  journey.place.write('scrollback/sleeper.ans', 'an answer of yesterday\r\n')
  await journey.start({ env: journey.agents.env })
  page = journey.application.page
  for (const { id } of shells) await screenShows(page, id, /[$#]$/)
})

const file = (name: string) => join(journey.agents.project, name)
const textOf = (name: string) => (existsSync(file(name)) ? readFileSync(file(name), 'utf8') : '')
const frame = (paneId: string) => page.locator(`.pane-frame[data-pane-id="${paneId}"]`)
const focus = (paneId: string) => frame(paneId).locator('.xterm-helper-textarea').focus()
const shownIn = (paneId: string) => frame(paneId).locator('.xterm-rows').textContent()

test('what is pasted and dropped arrives as text, and runs nothing', async () => {
  await page.evaluate(() => yelto.clipboardWrite('a\n\x1b[201~ b'))
  await typeLine(
    page,
    'paste',
    `printf '\\e[?2004h'; stty raw -echo; echo REA""DY; dd bs=1 count=22 of=pasted; stty sane`,
  )
  // Not only the main process: the widget must know that the program takes pastes.
  await until('the program on the screen', async () => (await shownIn('paste'))?.includes('READY'))
  await page.keyboard.down('Control')
  await page.keyboard.down('KeyV')
  await page.keyboard.down('KeyV')
  await page.keyboard.up('KeyV')
  await page.keyboard.up('Control')
  await until('the paste', () => textOf('pasted').length >= 21)
  // Comes behind whatever the second press would paste.
  await page.keyboard.type('.')
  await until('the key after it', () => textOf('pasted').length === 22)
  expect(textOf('pasted')).toBe('\x1b[200~a\r[201~ b\x1b[201~.')

  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(20, 10)
    canvas.getContext('2d')?.fillRect(0, 0, 20, 10)
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob() })])
  })
  await page.keyboard.type('echo pic-')
  await page.keyboard.press('Control+KeyV')
  const [, picture = ''] = (await screenShows(page, 'paste', /pic-\S+\.png/)).match(/pic-(\S+\.png)/) ?? []
  expect(readFileSync(picture).toString('latin1', 1, 4)).toBe('PNG')
  await page.keyboard.press('Control+KeyC')
  // Until its new prompt bash drops keys.
  await screenShows(page, 'paste', /\^C\n+[$#]$/)

  const name = 'x $(touch pwned) y.txt'
  writeFileSync(file(name), '')
  await page.keyboard.type('ls -l ')
  const { x, y } = (await frame('paste').locator('.xterm-screen').boundingBox()) ?? { x: 0, y: 0 }
  const session = await page.context().newCDPSession(page)
  const data = { items: [], files: [file(name)], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: x + 50, y: y + 50, data })
  }
  await screenShows(page, 'paste', 'y.txt')
  await page.keyboard.press('Enter')
  await screenShows(page, 'paste', /^-rw.*\/x \$\(touch pwned\) y\.txt'?$/m)
  expect(existsSync(file('pwned'))).toBe(false)
})

test('the middle button pastes what is selected, not what was copied', async () => {
  await page.evaluate(() => yelto.clipboardWrite('copied'))
  await typeLine(page, 'select', 'clear; echo selected')
  await screenShows(page, 'select', /^selected$/m)
  await until('the word on the screen', async () => (await shownIn('select'))?.startsWith('selected'))
  const { x, y } = (await frame('select').locator('.xterm-screen').boundingBox()) ?? { x: 0, y: 0 }
  await page.mouse.dblclick(x + 20, y + 8)
  await page.mouse.click(x + 100, y + 60, { button: 'middle' })
  await screenShows(page, 'select', /^[$#] selected$/m)
})

test('an ended shell starts again with what was typed meanwhile', async () => {
  await typeLine(page, 'exit', 'exit 3')
  const bar = frame('exit').locator('.terminal-exit-text')
  await bar.waitFor()
  expect(await bar.textContent()).toBe('Процесс завершён (код 3) · напишите и нажмите Enter — перезапущу')
  await page.keyboard.type('echo back > back')
  await page.keyboard.press('Enter')
  await until('the line in the new shell', () => textOf('back') === 'back\n')
  // The new program has a screen of its own, which the page may draw late.
  await until('both lines above it', async () => {
    await page.keyboard.press('Shift+PageUp')
    return /— процесс завершён \(код 3\) —.*─── перезапуск ───/.test((await shownIn('exit')) ?? '')
  })
})

test('a sleeping agent keeps its screen, wakes by Enter and gets every line and the rest', async () => {
  const badge = frame('sleeper').locator('.terminal-sleep')
  expect(await badge.textContent()).toBe('Спит · напишите и нажмите Enter — проснётся')
  await until('its screen', async () => (await shownIn('sleeper'))?.includes('an answer of yesterday'))
  expect(journey.agents.runs('claude')).toEqual([])
  await focus('sleeper')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  await page.keyboard.type('ответь 42')
  await expect.poll(() => badge.textContent()).toBe('Спит· Enter — разбужу и отправлю: ответь 42')
  await page.keyboard.press('Enter')
  await page.keyboard.type('ответь 43')
  await page.keyboard.press('Enter')
  await page.keyboard.type('черновик')
  await badge.waitFor({ state: 'detached' })
  const run = await until('the program', () =>
    journey.agents.runs('claude').find(({ args }) => !args.includes('--version')),
  )
  const typed = () =>
    run
      .input()
      .map((piece) => piece.data)
      .join('')
  await until('the rest', () => typed().endsWith('черновик'))
  expect(typed()).toMatch(/ответь 42\x1b\[201~\r.*ответь 43\x1b\[201~\rчерновик$/s)
})

test('only a path that exists is a link', async () => {
  mkdirSync(file('src'))
  writeFileSync(file('src/main.ts'), '')
  await typeLine(page, 'links', 'clear; echo src/main.ts:12; echo src/none.ts')
  await until('both paths on the screen', async () =>
    /^src\/main\.ts:12\s*src\/none/.test((await shownIn('links')) ?? ''),
  )
  const { x, y } = (await frame('links').locator('.xterm-screen').boundingBox()) ?? { x: 0, y: 0 }
  const pointer = frame('links').locator('.xterm-cursor-pointer')
  await page.mouse.move(x + 20, y + 25)
  await page.waitForTimeout(300)
  expect(await pointer.count()).toBe(0)
  await page.mouse.move(x + 20, y + 8)
  await pointer.waitFor()
  await page.mouse.click(x + 20, y + 8)
  await page.getByRole('menuitem', { name: 'Копировать путь' }).click()
  await until('the path', async () => (await page.evaluate(() => yelto.clipboardRead())) === file('src/main.ts'))
})

test('the scroll bar of a terminal that was moved while hidden comes back to its text', async () => {
  await typeLine(page, 'clock', 'seq 300')
  const viewport = frame('clock').locator('.xterm-viewport')
  const isAtEnd = () =>
    viewport.evaluate(
      ({ scrollTop, clientHeight, scrollHeight }) => scrollTop > 0 && scrollHeight - scrollTop - clientHeight < 2,
    )
  await screenShows(page, 'clock', /^300\n.*[$#]$/m)
  await until('the end', isAtEnd)
  await frame('clock').evaluate(async (pane) => {
    const host = pane.querySelector('.terminal-pool-host')!
    pane.style.display = 'none'
    for (let frames = 0; frames < 5; frames++) await new Promise(requestAnimationFrame)
    host.parentElement!.append(host)
    pane.style.display = ''
  })
  await until('the end again', isAtEnd)
})

test('a page that stands still stops its program and nothing else, and loses no line', async () => {
  await typeLine(page, 'clock', 'while sleep 0.1; do date +%s%N > clock; done')
  await typeLine(page, 'flood', 'seq 100000000 | tee flood')
  await until('the flood', () => textOf('clock') && existsSync(file('flood')) && statSync(file('flood')).size > 1e6)
  const session = await page.context().newCDPSession(page)
  await session.send('Debugger.enable')
  const paused = new Promise((done) => session.once('Debugger.paused', done))
  await session.send('Debugger.pause')
  await paused
  const standstill = sleep(4000)
  const size = () => statSync(file('flood')).size
  const stoppedAt = await until('a flood that stands while the other pane goes on', async () => {
    const before = { size: size(), clock: textOf('clock') }
    await sleep(1500)
    return size() === before.size && textOf('clock') !== before.clock && before.size
  })
  await standstill
  await session.send('Debugger.disable')
  await until('more of the flood', () => size() > stoppedAt)
  await focus('flood')
  await page.keyboard.press('Control+KeyC')
  const screen = await screenShows(page, 'flood', /\^C[\s\S]*[$#]$/)
  const numbers = screen.match(/^\d+$/gm)?.map(Number) ?? []
  expect(numbers.length).toBeGreaterThan(1900)
  expect(numbers).toEqual(numbers.map((_, i) => numbers[0]! + i))
})
