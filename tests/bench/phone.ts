import { setTimeout as sleep } from 'node:timers/promises'
import type { Worker } from 'playwright-core'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED, savedState, shellPane, workspace } from '../journeys/support/terminal.ts'
import { installScrcpy, makeFilm, startAdb, TestPhone } from '../phones/android/index.ts'
import { watchEchoes } from './support/echoes.ts'
import { atLeast, atMost, atMostMore, benchmark, median, percentile } from './support/measure.ts'

// A phone's film beside a terminal, by way of the real adb.

const WATCH_MS = 10_000
const ROUNDS = 3
const KEYS = 60
const SETTLE_MS = 500

type Drawn = [pts: number, at: number]
type ThreadScope = typeof globalThis & { drawn: Drawn[] }

/** Notes when each picture was on the screen, in the thread that draws them. */
const watchPictures = (thread: Worker) =>
  thread.evaluate(() => {
    const scope = globalThis as ThreadScope
    scope.drawn = []
    const { copyTo } = VideoFrame.prototype
    let copied = 0
    VideoFrame.prototype.copyTo = function copyNoted(this: VideoFrame, ...args) {
      copied = this.timestamp
      return copyTo.apply(this, args)
    }
    const context = OffscreenCanvasRenderingContext2D.prototype
    const put = context.putImageData as (...args: unknown[]) => void
    context.putImageData = function putNoted(this: OffscreenCanvasRenderingContext2D, ...args: unknown[]) {
      put.apply(this, args)
      const timestamp = copied
      // The next display frame begins when this one has been handed over.
      requestAnimationFrame(() => scope.drawn.push([timestamp, performance.timeOrigin + performance.now()]))
    }
  })

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const adb = await startAdb()
  atEnd(adb.stop)
  const phone = await new TestPhone().start()
  atEnd(() => phone.stop())
  phone.film = makeFilm({ w: 720, h: 1280, seconds: 3 })
  const sent = new Map<number, number>()
  phone.onPicture = (pts) => sent.set(pts, Date.now())

  const place = createPlace()
  atEnd(place.remove)
  const panes = [shellPane('t1'), { id: 'p1', agent: 'phone', title: 'Телефон' }]
  place.write('app/state.json', savedState(workspace('w1', place.home, panes)))
  // Drawn with elements, so that the page can tell what is on the screen.
  place.write('app/settings.json', { ...SETTLED, renderer: 'dom' })
  installScrcpy(place.data)
  await adb.plug(phone)
  const { page, quit } = await startApplication({ place, display: display.name, env: adb.env })
  atEnd(quit)
  const plays = () => page.locator('.phone-picture:not([data-empty])').waitFor()

  await plays()
  const thread = page.workers()[0]!
  await watchPictures(thread)
  await sleep(SETTLE_MS)
  const drawn = () => thread.evaluate(() => (globalThis as ThreadScope).drawn.splice(0))
  await drawn()
  await sleep(WATCH_MS)
  const pictures = await drawn()
  const delays = pictures.map(([pts, at]) => at - sent.get(pts)!)

  const echoes = await watchEchoes(page, 't1')
  await echoes.focus()
  const typed = async () => {
    await echoes.typeKeys(KEYS)
    return echoes.take()
  }
  const beside: number[] = []
  const alone: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await plays()
    beside.push(...(await typed()))
    await page.evaluate((id) => yelto.phoneDisconnect(id), phone.serial)
    await sleep(SETTLE_MS)
    alone.push(...(await typed()))
    await page.evaluate((id) => yelto.phoneConnect(id), phone.serial)
  }
  const peer = 'without the film'
  return [
    {
      what: 'Film of 720 × 1280 in the phone pane',
      unit: 'pictures/s',
      ours: (pictures.length / WATCH_MS) * 1000,
      aim: atLeast(29.5, 'pictures/s'),
    },
    {
      what: 'From the phone to the screen, 95 of 100',
      unit: 'ms',
      ours: percentile(delays, 0.95),
      aim: atMost(50, 'ms'),
    },
    {
      what: 'Key echo in a terminal beside it, median',
      unit: 'ms',
      ours: median(beside),
      peer,
      theirs: median(alone),
      aim: atMostMore(5, 'ms'),
    },
  ]
})
