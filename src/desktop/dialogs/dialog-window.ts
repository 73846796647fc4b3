import {
  type BoxView,
  type ChooserCalls,
  type ChooserView,
  DIALOG_CALL_PATH,
  type DialogCalls,
  type DialogResult,
  REST_MS,
  type Served,
} from '#shared/window/dialogs'
import type { Engine } from '../browser/engine.ts'
import { answerFile, answerRequests, ORIGIN } from '../browser/origin.ts'
import type { Session } from '../protocol/devtools.ts'
import type { DesktopWindow, Displays, Rect } from '../types.ts'
import { LOAD_MS, whenDrawn } from '../windows/drawn.ts'
import { GUARDS } from '../windows/page-script.ts'
import { type NativeWindow, nativeWindowOf } from '../windows/x11-windows.ts'
import { nextTab } from './next-tab.in-page.ts'

const ADDRESS = `${ORIGIN}/dialog`
const PAGE_FILE = 'dialog.html'
/** The default theme's background; seen only where a window shows before its page is there. */
const FIRST_BACKGROUND = '#0a0a0a'

type Size = Pick<Rect, 'width' | 'height'>

export interface DialogDeps {
  engine(): Promise<Engine>
  displays: Displays
  /** The folder with the built pages. */
  pages: string
  nativeOf(owner: DesktopWindow): NativeWindow | undefined
  /** Reaches the page of the window. */
  sessionOf(owner: DesktopWindow): Session | undefined
}

export interface Dialog {
  view: BoxView | ChooserView
  size: Size
  /** Without a minimum the dialog cannot be made smaller than it opens. */
  minimum?: Size
  calls?: Served<ChooserCalls>
  owner?: DesktopWindow
  /** Closes the dialog, as if the user had. */
  signal?: AbortSignal
}

/** In the middle of the owner, a little above it, and within the owner's screen. */
export function boundsOf(
  { width, height }: Size,
  owner: DesktopWindow | undefined,
  displays: Displays,
  titleBar: number,
) {
  const around = owner && !owner.isDestroyed() ? owner.bounds() : displays.primary().workArea
  const area = displays.matching(around).workArea
  const within = (wanted: number, least: number, most: number) => Math.round(Math.max(least, Math.min(wanted, most)))
  return {
    x: within(around.x + (around.width - width) / 2, area.x, area.x + area.width - width),
    y: within(around.y + (around.height - height) / 3, area.y + titleBar, area.y + area.height - height),
    width,
    height,
  }
}

let lastId = 0
let lastAnswerAt = Number.NEGATIVE_INFINITY

/** Opens a window with the dialog page; resolves when that is answered or closed. */
export async function showDialog(dialog: Dialog, deps: DialogDeps): Promise<DialogResult> {
  const { view, size, minimum, owner, signal } = dialog
  const { devtools, open } = await deps.engine()
  const backgroundColor = owner?.backgroundColor() ?? FIRST_BACKGROUND
  const name = `dialog${++lastId}`
  const target = await open({ name, title: view.title, backgroundColor })
  const { session } = target

  let close = (_: DialogResult) => {}
  let fail = (_: unknown) => {}
  const answered = new Promise<DialogResult>((resolve, reject) => {
    close = resolve
    fail = reject
  })
  const cancel = () => close({})
  target.onGone(cancel)
  // A crashed dialog can't be answered, and may still be off screen.
  session.on('Inspector.targetCrashed', cancel)
  if (signal?.aborted) cancel()
  signal?.addEventListener('abort', cancel)
  // A dialog that is closing needs no focus.
  const raise = () => void session.send('Page.bringToFront').catch(() => {})
  /** The page that keeps the keyboard. */
  let below: Session | undefined
  const inOwner = async (expression: string) =>
    (await below?.send('Runtime.evaluate', { expression, awaitPromise: true, silent: true }))?.result.value
  const leavesKeyboard = view.careful && !(view.kind === 'box' && view.follows)
  let isOver = false
  /** Each Tab leads to the dialog: the user may go back to the window and look there again before he answers. */
  const followTabs = async () => {
    while (!isOver && (await inOwner(`(${nextTab})('${name}', ${REST_MS})`))) raise()
  }
  /** Keeps the dialog above its owner. */
  const standAbove = (native: NativeWindow | undefined) => {
    // A window manager would hide the dialog together with an owner that is not on the screen.
    const window = owner?.isVisible() && !owner.isMinimized() ? owner : undefined
    below = leavesKeyboard && window ? deps.sessionOf(window) : undefined
    // Rejects when the owner reloads or goes.
    followTabs().catch(() => {})
    // A window manager hands the keyboard of the owner on to its modal dialogs.
    return native?.makeDialog(window && deps.nativeOf(window), !below)
  }

  const moveTo = async (wanted: Size) => {
    const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId: target.id })
    const { x: left, y: top, width, height } = boundsOf(wanted, owner, deps.displays, 0)
    await devtools.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
  }
  const prepared = nativeWindowOf(target, deps.displays).then(async (native) => {
    native?.resizeUnseen(size)
    await standAbove(native)
    if (!native) await moveTo(size)
    return native
  })
  // The owner stays below its question, also without WM_TRANSIENT_FOR and whatever the window manager makes of it.
  const stopRaising = owner?.on('focus', async () => {
    const native = await prepared
    if (below && native) return
    raise()
    // The owner has come back to the screen, and the user may want to work there before he answers.
    if (leavesKeyboard && native) await standAbove(native)
  })
  const appear = async (background: string, height = size.height) => {
    const native = await prepared
    const fitted = { width: size.width, height: Math.ceil(height) }
    if (!native) {
      const frame = await session.send('Runtime.evaluate', { expression: 'outerHeight - innerHeight' })
      return moveTo({ ...fitted, height: fitted.height + frame.result.value })
    }
    native.resizeUnseen(fitted)
    await Promise.all([native.limitSize(minimum ?? fitted), whenDrawn(session)])
    const bounds = boundsOf(fitted, owner, deps.displays, native.borders().top)
    await native.appear({ bounds, placed: true, state: 'normal', background, inactive: below !== undefined })
    if (!below) raise()
  }
  /** Set when the page took too long, and the window was shown without it. */
  let shownEarly: Promise<void> | undefined
  const loadTimer = setTimeout(() => {
    shownEarly = appear(backgroundColor).catch(fail)
  }, LOAD_MS)
  const onReady = async (background: string, height = size.height) => {
    clearTimeout(loadTimer)
    // Or the mouse's back button would lead to the window's blank first document. Refused while a page is loading.
    await Promise.all([session.send('Page.resetNavigationHistory'), shownEarly])
    await (shownEarly && (await prepared) ? moveTo({ ...size, height: Math.ceil(height) }) : appear(background, height))
  }

  const calls: Partial<Served<DialogCalls>> = {
    ...dialog.calls,
    view: () => view,
    ready: ({ background, height }) => onReady(background, height).catch(fail),
    close(result) {
      const now = performance.now()
      // The second half of a double click that was meant for a box on top of this one.
      if (view.kind === 'box' && view.careful && result.button !== undefined && now - lastAnswerAt < REST_MS) return
      lastAnswerAt = now
      close(result)
    },
  }
  const serve = async (body: string) => {
    const [name, ...args] = JSON.parse(body) as [keyof DialogCalls, ...unknown[]]
    const call = calls[name] as (...args: unknown[]) => unknown
    return { type: 'application/json', body: JSON.stringify((await call(...args)) ?? null) }
  }
  const load = async () => {
    await Promise.all([
      answerRequests(session, target.id, async ({ url, navigation, body }) => {
        if (navigation) return url === ADDRESS ? answerFile(deps.pages, PAGE_FILE) : 'refuse'
        const { pathname } = new URL(url)
        return pathname === DIALOG_CALL_PATH ? serve(body) : answerFile(deps.pages, pathname)
      }),
      session.send('Page.enable'),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: GUARDS }),
    ])
    await Promise.all([session.send('Page.navigate', { url: ADDRESS }), target.resume()])
  }
  Promise.all([prepared, load()]).catch(fail)

  return answered.finally(() => {
    isOver = true
    clearTimeout(loadTimer)
    stopRaising?.()
    // It may be answered, or given up, before it stands.
    prepared.finally(() => inOwner(`void dispatchEvent(new Event('${name}'))`)).catch(() => {})
    signal?.removeEventListener('abort', cancel)
    // The user may have closed it already.
    devtools.send('Target.closeTarget', { targetId: target.id }).catch(() => {})
  })
}
