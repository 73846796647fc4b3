import { execFile } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { connectX } from '../../../src/desktop/protocol/x11.ts'
import { until } from './application.ts'

const GET_IMAGE = 73
const WHOLE_PIXELS = 2
const ALL_PLANES = -1
const PIXELS_AT = 32
const FRAME_MS = 5

/** Runs a tool on the screen: xdotool for real keys and clicks, xprop for what the desktop knows of a window. */
export async function onScreen(display: string | undefined, program: string, ...args: string[]): Promise<string> {
  const env = { ...process.env, DISPLAY: display, LC_ALL: 'C.UTF-8' }
  return (await promisify(execFile)(program, args, { env, maxBuffer: 2 ** 24 })).stdout.trim()
}

/** The window that has the keyboard; a new one gets it a moment after it has appeared. */
export const activeWindow = (display: string | undefined): Promise<number> =>
  until('a window with the keyboard', async () =>
    Number(await onScreen(display, 'xdotool', 'getactivewindow').catch(() => 0)),
  )

/** Until what the page shows now is on the screen: the second frame begins when the first has been handed over. */
export const drawn = (page: Page): Promise<unknown> =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))))

/** Tests drive pages as if all had the focus; sometimes it matters which one has it. */
export async function showTrueFocus(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page)
  for (const enabled of [true, false]) await session.send('Emulation.setFocusEmulationEnabled', { enabled })
}

/**
 * Until real keys reach what fits the selector. A window is active before its page has given anything the keyboard, and
 * a key that comes in between is lost. From then on the page tells whether it truly has the focus.
 */
export async function untilTypable(page: Page, selector = '*'): Promise<void> {
  await showTrueFocus(page)
  await until(`the keyboard in "${selector}"`, () =>
    page.evaluate((wanted) => document.hasFocus() && document.activeElement?.matches(wanted), selector),
  )
}

export interface Frame {
  /** The first and the last pixel of the row that differ from what was there when the film began. */
  left: number
  right: number
  /** The commonest colour between them. */
  color: string
}

/** Watches one row of the screen's pixels; `stop` gives every different frame that was seen, in order. */
export async function filmRow(display: string | undefined, y: number) {
  const x = await connectX(display)
  const readRow = async () => {
    const image = await x.ask(GET_IMAGE, [x.root, y << 16, x.size.width | (1 << 16), ALL_PLANES], WHOLE_PIXELS)
    return Array.from({ length: x.size.width }, (_, at) => image.readUInt32LE(PIXELS_AT + at * 4) & 0xffffff)
  }
  const before = await readRow()
  const frames: Frame[] = []
  const takeFrame = async () => {
    const row = await readRow()
    const left = row.findIndex((pixel, at) => pixel !== before[at])
    if (left < 0) return
    const right = row.findLastIndex((pixel, at) => pixel !== before[at])
    const counts = new Map<number, number>()
    for (const pixel of row.slice(left, right + 1)) counts.set(pixel, (counts.get(pixel) ?? 0) + 1)
    const [commonest] = [...counts].reduce((most, next) => (next[1] > most[1] ? next : most))
    const frame = { left, right, color: `#${commonest.toString(16).padStart(6, '0')}` }
    if (JSON.stringify(frame) !== JSON.stringify(frames.at(-1))) frames.push(frame)
  }
  let running = true
  const film = (async () => {
    while (running) await takeFrame().then(() => sleep(FRAME_MS))
  })()
  return {
    frames,
    async stop(): Promise<Frame[]> {
      running = false
      await film
      await takeFrame()
      x.close()
      return frames
    },
  }
}
