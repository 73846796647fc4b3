import { writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Terminal } from '@xterm/xterm'
import type { Page } from 'playwright-core'
import { createPlace, startApplication, until } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED } from '../journeys/support/terminal.ts'
import { startBareBrowser } from './support/bare-browser.ts'
import { atLeastTimes, atMostMore, benchmark, median, percentile } from './support/measure.ts'
import { sampleBlock } from './support/sample-text.ts'
import { stateOfShells } from './support/saved-state.ts'
import type { Figure } from './support/table.ts'

const MEGABYTES = 50
const ROUNDS = 3
const KEYS = 200
const KEY_PAUSE_MS = 30
const HISTORY = 10_000
const SETTLE_MS = 1000
const PRINT_LIMIT_MS = 180_000

/** A page with one terminal that has the keyboard. */
interface Shown {
  page: Page
  /** Prints the text so many times and then the last line; answers when that began, on the page's clock. */
  print(text: string, times: number, last: string): Promise<number>
  /** From now on each key comes back as it is. */
  echoKeys(): Promise<void>
}

/** What the terminal drew, as its page saw it. */
interface Pictures {
  drawn: number
  /** From each key press to the picture that followed. */
  delays: number[]
  awaited: string
  /** When the awaited line was on the screen; 0 until then. */
  lastLineAt: number
}
type PageScope = typeof globalThis & { pictures: Pictures; term: Terminal }

/** The widget changes its rows once a picture. */
const watchPictures = (page: Page) =>
  page.evaluate(() => {
    const scope = globalThis as PageScope
    scope.pictures = { drawn: 0, delays: [], awaited: '', lastLineAt: 0 }
    const rows = document.querySelector('.xterm-rows')!
    let pressedAt = 0
    addEventListener(
      'keydown',
      ({ timeStamp }) => {
        pressedAt = timeStamp
      },
      true,
    )
    new MutationObserver(() => {
      const now = performance.now()
      const { pictures } = scope
      pictures.drawn++
      if (pressedAt > 0) pictures.delays.push(now - pressedAt)
      pressedAt = 0
      if (pictures.awaited && !pictures.lastLineAt && rows.textContent?.includes(pictures.awaited))
        pictures.lastLineAt = now
    }).observe(rows, { childList: true, subtree: true, characterData: true })
  })

async function timePrinting({ page, print }: Shown, text: string, times: number) {
  const last = `end-${Math.random().toString(36).slice(2)}`
  await page.evaluate((awaited) => {
    Object.assign((globalThis as PageScope).pictures, { drawn: 0, awaited, lastLineAt: 0 })
  }, last)
  const startedAt = await print(text, times, last)
  const readPictures = () => page.evaluate(() => (globalThis as PageScope).pictures)
  const done = async () => {
    const pictures = await readPictures()
    return pictures.lastLineAt > 0 && pictures
  }
  const { drawn, lastLineAt } = await until('the last line', done, PRINT_LIMIT_MS)
  const seconds = (lastLineAt - startedAt) / 1000
  return { seconds, pictures: drawn / seconds }
}

async function pageMegabytes(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page)
  await session.send('HeapProfiler.collectGarbage')
  // Lines lie outside the script heap, in plain memory that it holds on to.
  const { usedSize, backingStorageSize } = (await session.send('Runtime.getHeapUsage')) as {
    usedSize: number
    backingStorageSize: number
  }
  await session.detach()
  return (usedSize + backingStorageSize) / 1e6
}

async function memoryOfHistory(shown: Shown): Promise<number> {
  const text = Array.from({ length: HISTORY }, (_, line) => `${line}: a line of the history that a pane keeps\r\n`)
  const before = await pageMegabytes(shown.page)
  await timePrinting(shown, text.join(''), 1)
  return (await pageMegabytes(shown.page)) - before
}

async function startOurs(display: string) {
  const place = createPlace()
  place.write('app/state.json', stateOfShells(place.home, 1, 1))
  // Drawn with elements, so that the page can tell what is on the screen; the bare widget draws so by itself.
  place.write('app/settings.json', { ...SETTLED, renderer: 'dom', scrollback: HISTORY })
  const { page, quit } = await startApplication({ place, display })
  await until('a prompt', async () => /[$#]\s*$/.test(await page.locator('.xterm-rows').innerText()))
  await page.locator('.xterm').click()
  const size = await page.evaluate(
    () => globalThis.yelto.ptySnapshot('w1p1') as Promise<{ cols: number; rows: number }>,
  )
  const file = join(place.home, 'text')
  return {
    page,
    size,
    async print(text: string, times: number, last: string) {
      writeFileSync(file, text.repeat(times))
      // Typed in two pieces: the command itself must not look like the line.
      await page.keyboard.type(`cat ${file}; echo ${last.slice(0, 4)}''${last.slice(4)}`)
      const startedAt = await page.evaluate(() => performance.now())
      await page.keyboard.press('Enter')
      return startedAt
    },
    async echoKeys() {
      await page.keyboard.type('clear; stty -icanon; cat > /dev/null\n')
    },
    async close() {
      await quit()
      place.remove()
    },
  }
}

async function startBareWidget(display: string, size: { cols: number; rows: number }) {
  const { page, close } = await startBareBrowser(display)
  const { resolve } = createRequire(import.meta.url)
  await page.addStyleTag({ path: resolve('@xterm/xterm/css/xterm.css') })
  await page.addScriptTag({ path: resolve('@xterm/xterm/lib/xterm.js') })
  await page.evaluate(
    (options) => {
      const scope = globalThis as PageScope & { Terminal: typeof Terminal }
      document.body.replaceChildren()
      scope.term = new scope.Terminal(options)
      scope.term.open(document.body)
      scope.term.focus()
    },
    { ...size, scrollback: HISTORY },
  )
  return {
    page,
    print: (text: string, times: number, last: string) =>
      page.evaluate(
        ([text, times, last]) => {
          const { term } = globalThis as PageScope
          const PIECE = 32_768
          const AT_ONCE = 8
          const all = text.length * times
          let sent = 0
          const next = () => {
            if (sent >= all) return
            const from = sent % text.length
            const piece = text.slice(from, from + PIECE)
            sent += piece.length
            term.write(piece, next)
            if (sent >= all) term.write(last)
          }
          const startedAt = performance.now()
          for (let piece = 0; piece < AT_ONCE; piece++) next()
          return startedAt
        },
        [text, times, last] as const,
      ),
    async echoKeys() {
      await page.evaluate(() => {
        const { term } = globalThis as PageScope
        term.reset()
        term.onData((data) => term.write(data))
      })
    },
    close,
  }
}

/** Types into both by turns; answers the delays of each. */
async function keyDelays(all: readonly Shown[]): Promise<number[][]> {
  for (const shown of all) await shown.echoKeys()
  await sleep(SETTLE_MS)
  for (const { page } of all) await page.evaluate(() => (globalThis as PageScope).pictures.delays.splice(0))
  for (let key = 0; key < KEYS; key++) {
    for (const { page } of all) await page.keyboard.press('x')
    await sleep(KEY_PAUSE_MS)
  }
  return Promise.all(all.map(({ page }) => page.evaluate(() => (globalThis as PageScope).pictures.delays)))
}

type Printing = Awaited<ReturnType<typeof timePrinting>>

await benchmark(async (atEnd) => {
  // A display for each: both windows have the keyboard.
  const [left, right] = [await startDisplay(), await startDisplay()]
  atEnd(left.close)
  atEnd(right.close)
  const ours = await startOurs(left.name)
  atEnd(ours.close)
  const bare = await startBareWidget(right.name, ours.size)
  atEnd(bare.close)
  for (const { page } of [ours, bare]) await watchPictures(page)

  const memory = { ours: await memoryOfHistory(ours), theirs: await memoryOfHistory(bare) }
  const block = sampleBlock()
  const rounds: { ours: Printing; theirs: Printing }[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const theirs = await timePrinting(bare, block, MEGABYTES)
    rounds.push({ ours: await timePrinting(ours, block, MEGABYTES), theirs })
  }
  const [pressed = [], barelyPressed = []] = await keyDelays([ours, bare])

  const printing = (read: (printing: Printing) => number) => ({
    ours: median(rounds.map((round) => read(round.ours))),
    theirs: median(rounds.map((round) => read(round.theirs))),
  })
  const peer = 'bare widget'
  const figures: Figure[] = [
    {
      what: 'Key press to changed picture, median',
      unit: 'ms',
      ours: median(pressed),
      peer,
      theirs: median(barelyPressed),
      aim: atMostMore(10, 'ms'),
    },
    {
      what: 'Key press to changed picture, 99 %',
      unit: 'ms',
      ours: percentile(pressed, 0.99),
      peer,
      theirs: percentile(barelyPressed, 0.99),
    },
    {
      what: `cat of ${MEGABYTES} MB in a pane`,
      unit: 'MB/s',
      peer,
      ...printing(({ seconds }) => MEGABYTES / seconds),
      aim: atLeastTimes(0.8),
    },
    { what: 'Until its last line shows', unit: 's', peer, ...printing(({ seconds }) => seconds) },
    { what: 'Pictures meanwhile', unit: '/s', peer, ...printing(({ pictures }) => pictures) },
    { what: `Page memory of ${HISTORY} lines`, unit: 'MB', peer, ...memory },
  ]
  return figures
})
