import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import { createEvents, withDeadline } from '#shared/base'
import type { Session } from '../../protocol/devtools.ts'
import type { Clipboard, Rect } from '../../types.ts'
import type { WebSurface, WebSurfaceEvents, WebView } from '../../web-types.ts'
import type { EnginePage } from '../../windows/page.ts'
import { whenAttached } from '../attached.ts'
import type { Frame } from '../frames.ts'
import type { EngineView } from '../view.ts'
import { bridgeClipboard } from './clipboard.ts'
import { openDisplay, type PageDisplay } from './display.ts'
import { createFind } from './find.ts'
import { callOf, SURFACE_WORLD } from './frame-script.ts'
import { createInput, isPaste } from './input.ts'
import { inspectClicked } from './inspect.ts'
import type { FrameReport, HumanInput, KeyInput, MouseInput, Picker, Point } from './messages.ts'
import { createPictures } from './pictures.ts'

/** The size of a page that no window has shown yet. */
const UNSEEN: Rect = { x: 0, y: 0, width: 1280, height: 800 }
const CAPTURE_MS = 2000
/** Somebody waits for this one. */
const SHARP_CAPTURE_MS = 10_000
const USUAL_PICTURE_MS = 150
const MOST_NUDGES = 10
/** A frame of another site may hang. */
const FRAMES_MS = 1000
/** A part of the page would be cheaper, but taking it moves the page before the user's eyes. */
const CHEAP_PICTURE = { format: 'jpeg', quality: 1, optimizeForSpeed: true } as const
const IMAGE_BYTES = 50 * 1024 * 1024
/** A pinch comes as many small turns of the wheel. */
const ZOOM_STEP_DELTA = 50

type Screen = Pick<Rect, 'width' | 'height'> & { mobile?: boolean }

const scaled = ({ x, y, width, height }: Rect, by: number): Rect => ({
  x: x * by,
  y: y * by,
  width: width * by,
  height: height * by,
})

/** Places are in pixels of the window here; the window's page and the web page each have a zoom of their own. */
export function createSurface(view: EngineView, system: Clipboard): WebSurface {
  const events = createEvents<WebSurfaceEvents>('desktop')
  const pictures = createPictures(view, () => screenshot({ format: 'png', optimizeForSpeed: true }))
  const clipboard = bridgeClipboard(view, system)
  const input = createInput(view, clipboard)
  let mounted: { page: EnginePage; display: PageDisplay } | undefined
  let bounds: Rect | undefined
  /** The last bounds that had an area. */
  let sized: Screen | undefined
  let visible = true
  let hasKeyboard = false
  let pointer: Point = { x: 0, y: 0 }
  let zoomDelta = 0
  const fileTakers: Parameters<WebSurface['takeFileChoices']>[0][] = []
  let lastMenu: { frame: Frame; srcURL: string } | undefined

  const pageZoom = () => mounted?.page.zoom() ?? 1
  const inWebPage = ({ x, y }: Point) => ({ x: x / view.zoom(), y: y / view.zoom() })
  const inWindow = ({ x, y }: Point) => ({ x: x * pageZoom(), y: y * pageZoom() })

  function resize(to: Screen) {
    sized = to
    const { width, height, mobile = false } = to
    view.withPage(({ session }) =>
      session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile }),
    )
  }

  async function screenshot(options: Protocol.Page.CaptureScreenshotRequest) {
    const { session } = await view.page()
    // At its end the engine puts back the size that the page had at its start, whatever was set in between.
    const take = (how: typeof options) =>
      whenAttached(() => session.send('Page.captureScreenshot', how)).finally(() => sized && resize(sized))
    const taken = take(options)
    const done = taken.then(
      () => true,
      () => true,
    )
    // Behind other tabs, about every second picture waits for a frame that nothing paints, until another is asked for.
    let waits = !(await withDeadline(done, USUAL_PICTURE_MS, () => false))
    for (let tries = 0; waits && tries < MOST_NUDGES; tries++) {
      const nudge = take(CHEAP_PICTURE).then(() => false, gone)
      waits = !(await Promise.race([done, nudge]))
    }
    return taken
  }

  function apply() {
    const place = mounted && visible && bounds?.width && bounds.height ? bounds : undefined
    view.setShown(place !== undefined)
    pictures.setStreaming(place !== undefined)
    void mounted?.display.call('place', place && !view.isBlank() ? scaled(place, 1 / pageZoom()) : undefined)
  }

  function takeMouse(mouse: MouseInput) {
    pointer = inWindow(mouse)
    if (mouse.type === 'mouseWheel' && mouse.modifiers & 2) {
      zoomDelta += mouse.deltaY ?? 0
      if (Math.abs(zoomDelta) < ZOOM_STEP_DELTA) return
      events.emit('zoomRequest', zoomDelta < 0 ? 'in' : 'out')
      zoomDelta = 0
      return
    }
    if (mouse.type === 'mousePressed' || mouse.type === 'mouseReleased') {
      view.notePress(false)
      events.emit('gesture', false)
    }
    input.mouse({ ...mouse, ...inWebPage(pointer) })
  }

  function takeKey(key: KeyInput) {
    let withheld = false
    events.emit('key', key, () => {
      withheld = true
    })
    if (withheld) return
    if (key.type === 'down') {
      const writes = key.text.trim() !== '' || key.text === ' ' || isPaste(key)
      view.notePress(writes)
      events.emit('gesture', writes)
    }
    input.key(key)
  }

  /** Of text that comes without a key: from an input method, a menu or another place. */
  function noteWriting() {
    view.notePress(true)
    events.emit('gesture', true)
  }

  async function takeInput(human: HumanInput) {
    if ('insert' in human || 'compose' in human || 'drop' in human) noteWriting()
    if ('mouse' in human) takeMouse(human.mouse)
    else if ('key' in human) takeKey(human.key)
    else if ('insert' in human) input.insert(human.insert)
    else if ('compose' in human) input.compose(human.compose)
    else if ('focused' in human) {
      hasKeyboard = human.focused
      // Whoever has gone on elsewhere no longer waits for an answer to his press.
      if (!human.focused) view.notePress(true)
      events.emit(human.focused ? 'focus' : 'blur')
    } else
      input.drop(
        inWebPage(inWindow(human.drop)),
        human.drop.text,
        (await mounted?.display.pathsOf(human.drop.files)) ?? [],
      )
  }

  async function pick(picker: Picker, frame: Frame) {
    const { x, y, ...size } = scaled(picker.place, view.zoom())
    const from = frame.isMain ? UNSEEN : pointer
    const place = scaled({ x: from.x + x, y: from.y + y, ...size }, 1 / pageZoom())
    const value = await mounted?.display.call('pick', { ...picker, place })
    if (value !== undefined) await frame.evaluate(callOf('tools.picked', value), { gesture: true })
  }

  /** The user's last press asked for something, or was a key on a button: letters and blanks press those too. */
  async function mayTakeKeyboard() {
    if (view.isAsked(Number.POSITIVE_INFINITY)) return true
    if (!hasKeyboard) return false
    const answers = view.frames.inWorld(SURFACE_WORLD).map((frame) => frame.evaluate('tools.isWriting()').catch(gone))
    const isWriting = Promise.all(answers).then((all) => all.includes(true))
    return !(await withDeadline(isWriting, FRAMES_MS, () => false))
  }

  async function chooseFiles(session: Session, { mode, backendNodeId }: Protocol.Page.FileChooserOpenedEvent) {
    const give = async (paths: readonly string[]) => {
      await session.send('DOM.setFileInputFiles', { files: [...paths], backendNodeId })
    }
    const taker = fileTakers.at(-1)
    if (taker && backendNodeId) {
      taker(give)
      return
    }
    const display = visible ? mounted?.display : undefined
    // The engine lets a page ask for files some seconds after any key. It would take the next ones from who writes.
    if (!display || !backendNodeId || !(await mayTakeKeyboard())) return
    const { attributes = [] } = (await session.send('DOM.describeNode', { backendNodeId })).node
    if (attributes.some((name, place) => place % 2 === 0 && name === 'webkitdirectory')) {
      const levels = (await display.call('chooseFolder')) ?? 0
      const [first] = await display.pathsOf(Math.min(levels, 1))
      // Such a field takes the folder itself.
      if (first) await give([join(first, ...Array<string>(levels).fill('..'))])
      return
    }
    const accept = attributes.find((_value, place) => place % 2 === 1 && attributes[place - 1] === 'accept') ?? ''
    const files = await display.pathsOf((await display.call('chooseFiles', mode === 'selectMultiple', accept)) ?? 0)
    if (files.length > 0) await give(files)
  }

  /** The frame has gone while the user chose. */
  const gone = () => {}

  // Several views may be shown; the one in use has to be in front, or it would be refused the full screen.
  events.on('gesture', () => view.withPage(({ process, targetId }) => process.setFront(targetId, true)))

  view.frames.on('target', (session) => {
    session.send('Page.setInterceptFileChooserDialog', { enabled: true }).catch(gone)
    session.on('Page.fileChooserOpened', (opened) => chooseFiles(session, opened).catch(gone))
  })
  view.frames.on('message', (text, frame) => {
    if (frame.world !== SURFACE_WORLD) return
    const report = JSON.parse(text) as FrameReport
    if ('read' in report) input.noteRead(report.read)
    else if (!mounted || !visible) return
    else if ('hover' in report) void mounted.display.call('hover', report.hover.cursor, report.hover.title)
    else if ('picker' in report) pick(report.picker, frame).catch(gone)
    else if ('go' in report) view[report.go]()
    else {
      lastMenu = { frame, srcURL: report.menu.srcURL }
      events.emit('contextMenu', { ...report.menu, ...pointer })
    }
  })

  async function copyImage() {
    if (!lastMenu) return
    const drawn = await lastMenu.frame.evaluate('tools.imagePng()')
    if (drawn) return system.writeImage(Buffer.from(String(drawn), 'base64'))
    const [{ body }, { default: sharp }] = await Promise.all([
      view.fetch(lastMenu.srcURL, { maxBytes: IMAGE_BYTES }),
      import('sharp'),
    ])
    await system.writeImage(await sharp(body).png().toBuffer())
  }

  const surface: WebSurface = {
    ...createFind(view, (result) => events.emit('found', result)),
    on: events.on,

    mount(window) {
      mounted?.display.close()
      // Every window of this desktop is the engine's.
      const page = window.page as EnginePage
      const display = view.isClosed() ? undefined : openDisplay(page, pictures, takeInput)
      mounted = display && { page, display }
      pictures.repeat()
      apply()
    },
    unmount() {
      mounted?.display.close()
      mounted = undefined
      apply()
    },
    setBounds(next) {
      const resized = next.width !== bounds?.width || next.height !== bounds.height
      if (resized && next.width > 0 && next.height > 0) resize(next)
      bounds = next
      apply()
    },
    setVisible(next) {
      visible = next
      apply()
    },
    emulate(screen) {
      if (screen) resize(screen)
      else if (bounds?.width && bounds.height) resize(bounds)
    },
    focus: () => void mounted?.display.call('focus', true),
    blur: () => void mounted?.display.call('focus', false),

    async capture() {
      if (view.isBlank()) return undefined
      if (visible && mounted && pictures.lastJpeg()) return pictures.lastJpeg()
      // A page that is not shown paints only while its picture is taken.
      const taken = screenshot({ format: 'jpeg', quality: 80 })
      const answer = await withDeadline(taken, CAPTURE_MS, () => undefined).catch(gone)
      return answer ? Buffer.from(answer.data, 'base64') : pictures.lastJpeg()
    },

    async captureSharp() {
      const late = () => {
        throw new Error('страница не отдала картинку')
      }
      const { data } = await withDeadline(screenshot({ format: 'png', optimizeForSpeed: true }), SHARP_CAPTURE_MS, late)
      return Buffer.from(data, 'base64')
    },

    edit(command) {
      if (command === 'paste') noteWriting()
      input.edit(command)
    },
    keepCopies: clipboard.beforeOther,
    takeFileChoices(take) {
      fileTakers.push(take)
      return () => fileTakers.splice(fileTakers.indexOf(take), 1)
    },
    copyImage,
    inspect(tools) {
      if (!lastMenu) return
      // Every view of this desktop is the engine's.
      inspectClicked(lastMenu.frame, tools as WebView & EngineView).catch(
        (error) => tools.isClosed() || console.error('[desktop] элемент не показан:', error.message),
      )
    },
    showMenu: async (items, { x, y }) => mounted?.display.call('menu', items, { x: x / pageZoom(), y: y / pageZoom() }),
  }

  // When the engine lays out its unseen window, it gives the page in front that window's size again.
  view.withPage(({ session }) => {
    let last = { width: 0, height: 0 }
    session.on('Page.screencastFrame', ({ metadata: { deviceWidth: width, deviceHeight: height } }) => {
      const differs = (other: typeof last) => other.width !== width || other.height !== height
      if (bounds?.width && bounds.height && differs(last) && differs(bounds)) resize(bounds)
      last = { width, height }
    })
  })

  view.on('navigationStart', apply)
  view.on('loadStop', apply)
  view.withPage(({ session }) => session.on('Page.frameNavigated', ({ frame }) => frame.parentId || apply()))

  resize(UNSEEN)
  view.on('closed', surface.unmount)
  return surface
}
