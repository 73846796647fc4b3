// A browser pane beside the bare probe: a windowless browser whose pictures only reach this process and are not drawn.

import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { pidAlive } from '#shared/platform'
import { findBrowser } from '../../src/desktop/browser/browser-program.ts'
import { quietFlags } from '../../src/desktop/browser/engine.ts'
import { connectDevTools } from '../../src/desktop/protocol/devtools.ts'
import { createPlace, startApplication, until } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED, savedState, shellPane, workspace } from '../journeys/support/terminal.ts'
import { createBrowserFolder, removeBrowserFolder } from './support/bare-browser.ts'
import { watchEchoes } from './support/echoes.ts'
import { atLeastTimes, atMost, atMostMore, benchmark, median, sideBySide } from './support/measure.ts'

const CLICKS = 40
const CLICK_PAUSE_MS = 60
const ROUNDS = 3
const COUNT_MS = 2000
const KEYS = 40
const KEY_PAUSE_MS = 30
const SETTLE_MS = 1000

const FILM = execFileSync(
  'ffmpeg',
  '-v error -f lavfi -i testsrc2=s=1280x720:r=30:d=10 -pix_fmt yuv420p -preset veryfast -movflags frag_keyframe -f mp4 -'.split(
    ' ',
  ),
  { maxBuffer: 2 ** 26 },
)
const TEXT = `<p>${'Съешь же ещё этих мягких французских булок, да выпей чаю. '.repeat(4)}`.repeat(400)
const PAGES: Record<string, string> = {
  '/still': TEXT,
  '/click': `${TEXT}<script>let hue = 0; onmousedown = () => { document.body.style.background = 'hsl(' + (hue += 47) + ' 80% 80%)' }</script>`,
  '/scroll': `${TEXT}<script>let y = 0; (function step() { scrollTo(0, (y += 4) % 8000); requestAnimationFrame(step) })()</script>`,
  '/film':
    '<video src=/film.mp4 autoplay muted loop style="position:fixed;inset:0;width:100%;height:100%;object-fit:fill">',
}

const server = createServer(({ url = '' }, response) => {
  response.setHeader('content-type', url === '/film.mp4' ? 'video/mp4' : 'text/html; charset=utf-8')
  response.end(url === '/film.mp4' ? FILM : `<!doctype html><h1>${url}</h1>${PAGES[url] ?? ''}`)
})
await once(server.listen(0, '127.0.0.1'), 'listening')
const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

interface Viewer {
  open(path: string): Promise<unknown>
  /** Milliseconds from the press to its picture. */
  click(): Promise<number>
  /** How many there have been. */
  pictures(): Promise<number>
}

async function startProbe(size: { width: number; height: number }) {
  const folder = createBrowserFolder()
  const flags = ['--headless=new', '--no-sandbox', '--remote-debugging-pipe=cbor', `--user-data-dir=${folder}`]
  const child = spawn(findBrowser(), [...quietFlags({}), ...flags], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  })
  const devtools = connectDevTools(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const { targetId } = await devtools.send('Target.createTarget', { url: 'about:blank' })
  const tab = devtools.session((await devtools.send('Target.attachToTarget', { targetId, flatten: true })).sessionId)
  let pictures = 0
  let onPicture = () => {}
  tab.on('Page.screencastFrame', ({ sessionId }) => {
    pictures++
    onPicture()
    tab.send('Page.screencastFrameAck', { sessionId }).catch(() => {}) // the browser is closing
  })
  await tab.send('Page.enable')
  await tab.send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 1, mobile: false })
  await tab.send('Page.startScreencast', { format: 'jpeg', quality: 80 })
  return {
    open: (path: string) => tab.send('Page.navigate', { url: site + path }),
    pictures: async () => pictures,
    async click() {
      const at = performance.now()
      const shown = new Promise<number>((resolve) => {
        onPicture = () => resolve(performance.now() - at)
      })
      for (const type of ['mousePressed', 'mouseReleased'] as const)
        void tab.send('Input.dispatchMouseEvent', { type, x: 2, y: 2, button: 'left', clickCount: 1 })
      return shown
    },
    async close() {
      devtools.send('Browser.close').catch(() => {}) // it may end before it answers
      await once(child, 'exit')
      removeBrowserFolder(folder)
    },
  }
}

/** Runs where the pane's pictures are drawn; a decoded picture is on the canvas in the same task. */
function watchDrawing() {
  const decode = createImageBitmap
  const watch = { pictures: 0, pressedAt: 0, onPicture(_delay: number) {} }
  const { contentWindow: surface } = document.querySelector('iframe')!
  surface!.addEventListener('mousedown', ({ timeStamp }) => {
    watch.pressedAt = surface!.performance.timeOrigin + timeStamp
  })
  async function counting(bytes: Blob) {
    const picture = await decode(bytes)
    watch.pictures++
    if (watch.pressedAt) watch.onPicture(performance.timeOrigin + performance.now() - watch.pressedAt)
    watch.pressedAt = 0
    return picture
  }
  Object.assign(globalThis, { watch, createImageBitmap: counting })
}

async function watchPane(page: Page, corner: { x: number; y: number }): Promise<Viewer> {
  const session = await page.context().newCDPSession(page)
  const { frameTree } = await session.send('Page.getFrameTree')
  let contextId = 0
  session.on('Runtime.executionContextCreated', ({ context: { name, id, auxData } }) => {
    if (name === 'yelto-display' && auxData?.frameId === frameTree.frame.id) contextId = id
  })
  await session.send('Runtime.enable')
  const run = async (expression: string): Promise<number> => {
    const asked = { expression, contextId, awaitPromise: true }
    return (await session.send('Runtime.evaluate', asked)).result.value
  }
  await run(`(${watchDrawing})()`)
  return {
    open: (path) => page.evaluate((url) => yelto.browserNavigate('b', url), site + path),
    pictures: () => run('watch.pictures'),
    async click() {
      await run('void (watch.delay = new Promise((resolve) => { watch.onPicture = resolve }))')
      await page.mouse.click(corner.x + 2, corner.y + 2)
      return run('watch.delay')
    },
  }
}

async function show({ open, pictures }: Viewer, path: string) {
  const before = await pictures()
  await open(path)
  await until(`a picture of ${path}`, async () => (await pictures()) > before)
  await sleep(SETTLE_MS)
}

async function picturesASecond({ pictures }: Viewer): Promise<number> {
  const [before, since] = [await pictures(), performance.now()]
  await sleep(COUNT_MS)
  return (((await pictures()) - before) * 1000) / (performance.now() - since)
}

const scrolling = (viewer: Viewer) => async () => {
  await show(viewer, '/scroll')
  return picturesASecond(viewer).finally(() => viewer.open('/still'))
}

const clicking = (viewer: Viewer) => () => sleep(CLICK_PAUSE_MS).then(viewer.click)

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const place = createPlace()
  atEnd(place.remove)
  const browserPane = { id: 'b', agent: 'browser', title: 'Браузер', browser: { tabs: [{ url: `${site}/still` }] } }
  place.write('app/state.json', savedState(workspace('w', place.home, [shellPane('t'), browserPane])))
  place.write('app/settings.json', { ...SETTLED, renderer: 'dom' })
  const { page, quit } = await startApplication({ place, display: display.name })
  atEnd(quit)
  const surface = page.locator('iframe[title="Веб-страница"]')
  await surface.contentFrame().locator('canvas:visible').waitFor()
  const { width, height, ...corner } = (await surface.boundingBox())!
  const pane = await watchPane(page, corner)
  const probe = await startProbe({ width: Math.round(width), height: Math.round(height) })
  atEnd(probe.close)

  for (const viewer of [pane, probe]) await show(viewer, '/click')
  const click = await sideBySide(CLICKS, clicking(pane), clicking(probe))
  const scroll = await sideBySide(ROUNDS, scrolling(pane), scrolling(probe))

  const echoes = await watchEchoes(page, 't')
  const typingBeside = (path: string) => async () => {
    await show(pane, path)
    await echoes.focus()
    for (let key = 0; key < KEYS; key++) await echoes.press().then(() => sleep(KEY_PAUSE_MS))
    return median(await echoes.take())
  }
  const key = await sideBySide(ROUNDS, typingBeside('/film'), typingBeside('/still'))
  const film = await picturesASecond(pane)

  await page.evaluate(() => yelto.browserSetVisible('b', false))
  await sleep(SETTLE_MS)
  const hidden = await picturesASecond(pane)

  const { pid } = JSON.parse(readFileSync(join(place.data, 'app/partitions/agent-main/process.json'), 'utf8'))
  const closedAt = performance.now()
  await page.evaluate(() => yelto.browserClosePane('b'))
  await until('the end of the idle browser', () => !pidAlive(pid), 60_000)
  const idle = (performance.now() - closedAt) / 1000

  const peer = 'bare probe'
  return [
    { what: 'Click to picture, median', unit: 'ms', peer, ...click, aim: atMostMore(15, 'ms') },
    { what: 'Pictures while scrolling', unit: '/s', peer, ...scroll, aim: atLeastTimes(0.9) },
    { what: 'Key in a terminal beside a film', unit: 'ms', peer: 'still page', ...key, aim: atMostMore(5, 'ms') },
    { what: 'Pictures of the film', unit: '/s', ours: film },
    { what: 'Pictures of the film in a hidden pane', unit: '/s', ours: hidden, aim: atMost(0, '/s') },
    { what: 'Until the browser of an idle profile has ended', unit: 's', ours: idle, aim: atMost(30, 's') },
  ]
})
