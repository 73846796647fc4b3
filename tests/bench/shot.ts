import { setTimeout as sleep } from 'node:timers/promises'
import { connectX, XRequest } from '../../src/desktop/protocol/x11.ts'
import { captureScreens } from '../../src/desktop/system/x11-capture.ts'
import { createPlace, startApplication, until } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { onScreen } from '../journeys/support/screen.ts'
import { SETTLED } from '../journeys/support/terminal.ts'
import { atLeast, atMost, benchmark, median } from './support/measure.ts'

const SCREEN = { width: 1920, height: 1080 }
const SHOTS = 10
const PAUSE_MS = 700
const ASK_AGAIN_MS = 15_000
const DESKTOP_COLOR = 0x336699
const BACKGROUND_PIXEL = 1 << 1
const CLEAR_AREA = 61
const WHOLE_PIXELS = 2
const ALL_PLANES = -1
const PIXEL_AT = 32

/** The pointer's way while a region is marked: as often as a good mouse tells its place. */
const MOVES = 250
const MOVE_SECONDS = 0.008

await benchmark(async (atEnd) => {
  const display = await startDisplay(`${SCREEN.width}x${SCREEN.height}x24`)
  atEnd(display.close)
  const x = await connectX(display.name)
  atEnd(async () => x.close())
  // Something that the overlay darkens, in a corner that no window covers.
  x.tell(XRequest.changeWindowAttributes, [x.root, BACKGROUND_PIXEL, DESKTOP_COLOR])
  x.tell(CLEAR_AREA, [x.root, 0, 0])
  const corner = async () =>
    (await x.ask(XRequest.getImage, [x.root, 0, 1 | (1 << 16), ALL_PLANES], WHOLE_PIXELS)).readUInt32LE(PIXEL_AT) &
    0xffffff
  const press = (key: string) => onScreen(display.name, 'xdotool', 'key', key)

  const place = createPlace()
  atEnd(place.remove)
  place.write('app/settings.json', SETTLED)
  const application = await startApplication({ place, display: display.name })
  atEnd(application.quit)
  await until('the painted desktop', async () => (await corner()) === DESKTOP_COLOR)

  const shoot = async () => {
    let start = Number.NEGATIVE_INFINITY
    while ((await corner()) === DESKTOP_COLOR) {
      // A busy machine may fail to capture its screen in time; the user is told, and asks again.
      if (performance.now() - start < ASK_AGAIN_MS) continue
      start = performance.now()
      void press('ctrl+shift+4')
    }
    return performance.now() - start
  }
  const leave = async () => {
    await until('the desktop again', async () => {
      if ((await corner()) === DESKTOP_COLOR) return true
      // The first one only drops what is marked.
      await press('Escape')
      await sleep(PAUSE_MS)
    })
  }
  const first = await shoot()
  await leave()
  const shots: number[] = []
  const captures: number[] = []
  process.env.DISPLAY = display.name
  const screen = { x: 0, y: 0, ...SCREEN }
  for (let shot = 0; shot < SHOTS; shot++) {
    shots.push(await shoot())
    await leave()
    const start = performance.now()
    await captureScreens([{ id: 0, bounds: screen, workArea: screen, scaleFactor: 1, primary: true }])
    captures.push(performance.now() - start)
  }

  await shoot()
  const overlay = await application.pageWith('#shot=')
  const frames = await overlay.evaluateHandle(() => {
    const seen: { at: number; width: string }[] = []
    const look = (at: number) => {
      const width = document.querySelector<HTMLElement>('.shot-outline')?.style.width
      if (width && width !== seen.at(-1)?.width) seen.push({ at, width })
      requestAnimationFrame(look)
    }
    requestAnimationFrame(look)
    return seen
  })
  const moves = Array.from({ length: MOVES }, (_, move) => [
    'mousemove',
    String(210 + move * 6),
    String(110 + move * 3),
    'sleep',
    String(MOVE_SECONDS),
  ])
  await onScreen(display.name, 'xdotool', 'mousemove', '200', '100', 'mousedown', '1', ...moves.flat(), 'mouseup', '1')
  const at = await frames.evaluate((seen) => seen.map((frame) => frame.at))
  const rate = ((at.length - 1) * 1000) / (at.at(-1)! - at[0]!)
  await leave()

  return [
    {
      what: 'From the key to the frozen screen, 1920 × 1080',
      unit: 'ms',
      ours: median(shots),
      peer: 'the bare capture',
      theirs: median(captures),
      aim: atMost(400, 'ms'),
    },
    { what: 'The first one, which opens its window', unit: 'ms', ours: first },
    { what: 'Pictures a second while a region is marked', unit: '/s', ours: rate, aim: atLeast(58, '/s') },
  ]
})
