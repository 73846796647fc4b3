import { createEvents, type Events } from '#shared/base'
import type { Desktop } from './desktop.ts'
import { createDisplays, type KnownDisplays } from './system/displays.ts'
import { createKeychain } from './system/keychain.ts'
import type {
  AppPage,
  DesktopWindow,
  Dialogs,
  GlobalKeys,
  Keychain,
  MessageBox,
  Notifications,
  PageAddress,
  PageEvents,
  Power,
  Rect,
  ScreenAccess,
  ScreenPicture,
  WindowEvents,
  WindowHost,
  WindowHostEvents,
  WindowOptions,
} from './types.ts'

export interface MemoryPage extends AppPage {
  emit: Events<PageEvents>['emit']
  /** The addresses that the page was told to load, the latest last. */
  readonly loads: PageAddress[]
  /** Events that were sent to it. */
  readonly sent: [channel: string, ...args: unknown[]][]
  /** What the page answers to `unsavedFiles`. */
  unsaved: string[]
}

export interface MemoryWindow extends DesktopWindow {
  readonly page: MemoryPage
  readonly options: WindowOptions
  emit: Events<WindowEvents>['emit']
}

/** A desktop that lives in memory alone, for tests of what stands on it: the test plays the user. */
export interface MemoryDesktop extends Desktop {
  readonly windows: WindowHost & { list(): MemoryWindow[]; emit: Events<WindowHostEvents>['emit'] }
  readonly displays: KnownDisplays
  readonly power: Power & { emit(event: 'suspend' | 'resume' | 'lock' | 'unlock'): void }
  /** Tests set the pictures and the place of the pointer. */
  readonly screen: ScreenAccess & { pictures: ScreenPicture[]; at: { x: number; y: number } }
  readonly globalKeys: GlobalKeys & {
    /** Keys of other programs. */
    readonly taken: Set<string>
    readonly grabbed: Map<string, () => void>
  }
  readonly notifications: Notifications & {
    readonly shown: { title: string; body: string; silent: boolean; click(): void }[]
  }
  readonly dialogs: Dialogs & {
    readonly boxes: MessageBox[]
    /** Chooses for the user: a button of each box, a path in each chooser. Else everything is cancelled. */
    answer: { button?(box: MessageBox): number; path?(title: string, careful?: true): string | undefined }
  }
}

const SCREEN: Rect = { x: 0, y: 0, width: 1920, height: 1080 }

function createMemoryPage(id: number, window: MemoryWindow): MemoryPage {
  const { on, emit } = createEvents<PageEvents>('desktop')
  const loads: PageAddress[] = []
  const sent: MemoryPage['sent'] = []
  let zoom = 1
  let crashed = false
  const page: MemoryPage = {
    id,
    window,
    loads,
    sent,
    unsaved: [],
    unsavedFiles: async () => page.unsaved,
    async load(address) {
      loads.push(address)
      crashed = false
      emit('navigated', { sameDocument: false })
      emit('loaded')
    },
    reload: () => void page.load(loads.at(-1)!),
    address() {
      const last = loads.at(-1)
      const query = new URLSearchParams(last?.query).toString()
      return last ? `memory:/${last.file}${query && `?${query}`}${last.fragment ? `#${last.fragment}` : ''}` : ''
    },
    isDestroyed: () => window.isDestroyed(),
    isCrashed: () => crashed,
    end() {
      crashed = true
      emit('gone', { reason: 'killed' })
    },
    send: (channel, ...args) => void sent.push([channel, ...args]),
    zoom: () => zoom,
    setZoom(factor) {
      zoom = factor
    },
    toggleDeveloperTools() {},
    on,
    emit,
  }
  return page
}

function createMemoryWindow(id: number, options: WindowOptions, onFocus: () => void, onClosed: () => void) {
  const { on, emit } = createEvents<WindowEvents>('desktop')
  let bounds: Rect = { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height }
  let state: 'normal' | 'minimized' | 'maximized' | 'fullscreen' = 'normal'
  let visible = false
  let focused = false
  let destroyed = false

  const become = (next: typeof state, event: 'minimize' | 'maximize' | 'enterFullScreen') => {
    if (state === next) return
    state = next
    emit(event)
  }
  const leave = (from: typeof state, event: 'restore' | 'unmaximize' | 'leaveFullScreen') => {
    if (state !== from) return
    state = 'normal'
    emit(event)
  }
  const setFocused = (now: boolean) => {
    if (focused === now) return
    focused = now
    emit(now ? 'focus' : 'blur')
    onFocus()
  }
  const reveal = () => {
    if (visible) return
    visible = true
    emit('show')
  }
  const end = () => {
    if (destroyed) return
    destroyed = true
    visible = false
    setFocused(false)
    window.page.emit('destroyed')
    onClosed()
    emit('closed')
  }

  const window: MemoryWindow = {
    id,
    options,
    page: undefined as unknown as MemoryPage,
    show() {
      reveal()
      setFocused(true)
    },
    showInactive: reveal,
    hide() {
      if (!visible) return
      visible = false
      setFocused(false)
      emit('hide')
    },
    focus: () => setFocused(true),
    blur: () => setFocused(false),
    minimize() {
      setFocused(false)
      become('minimized', 'minimize')
    },
    restore: () => leave('minimized', 'restore'),
    maximize: () => become('maximized', 'maximize'),
    unmaximize: () => leave('maximized', 'unmaximize'),
    setFullScreen(full) {
      if (full) become('fullscreen', 'enterFullScreen')
      else leave('fullscreen', 'leaveFullScreen')
    },
    close: end,
    destroy: end,
    setBounds(next) {
      const before = bounds
      bounds = next
      if (next.width !== before.width || next.height !== before.height) emit('resize')
      if (next.x !== before.x || next.y !== before.y) emit('move')
    },
    limitSize() {},
    setTitle() {},
    setBackgroundColor() {},
    backgroundColor: () => options.backgroundColor,
    flash: () => false,
    bounds: () => (state === 'maximized' || state === 'fullscreen' ? SCREEN : bounds),
    normalBounds: () => bounds,
    contentSize: () => ({ width: bounds.width, height: bounds.height }),
    decorationSize: () => ({ width: 0, height: 0 }),
    isVisible: () => visible,
    isMinimized: () => state === 'minimized',
    isMaximized: () => state === 'maximized',
    isFullScreen: () => state === 'fullscreen',
    isFocused: () => focused,
    isDestroyed: () => destroyed,
    on,
    emit,
  }
  return Object.assign(window, { page: createMemoryPage(id, window) })
}

export function createMemoryDesktop(): MemoryDesktop {
  const events = createEvents<WindowHostEvents>('desktop')
  const power = createEvents<Record<'suspend' | 'resume' | 'lock' | 'unlock', []>>('desktop')
  const windows: MemoryWindow[] = []
  let lastId = 0
  let text = ''
  let image: Uint8Array | undefined

  const host: MemoryDesktop['windows'] = {
    create(options) {
      const window = createMemoryWindow(
        ++lastId,
        options,
        () => events.emit('focusChanged', host.focused()),
        () => void windows.splice(windows.indexOf(window), 1),
      )
      window.on('closed', () => {
        if (windows.length === 0) events.emit('allClosed')
      })
      window.page.on('loaded', () => window.emit('readyToShow'))
      windows.push(window)
      return window
    },
    list: () => [...windows],
    focused: () => windows.find((window) => window.isFocused()),
    isTiling: () => false,
    on: events.on,
    emit: events.emit,
  }

  const dialogs: MemoryDesktop['dialogs'] = {
    boxes: [],
    answer: {},
    async message(box) {
      dialogs.boxes.push(box)
      return dialogs.answer.button?.(box) ?? box.cancelButton ?? box.buttons.length - 1
    },
    prompt: async () => undefined,
    saveFile: async ({ title, careful }) => dialogs.answer.path?.(title, careful),
    openFile: async ({ title }) => dialogs.answer.path?.(title),
    openFolder: async ({ title }) => dialogs.answer.path?.(title),
  }

  const screen: MemoryDesktop['screen'] = {
    pictures: [],
    at: { x: 0, y: 0 },
    capture: async () => screen.pictures,
    pointer: async () => screen.at,
  }
  const globalKeys: MemoryDesktop['globalKeys'] = {
    taken: new Set(),
    grabbed: new Map(),
    async grab(accelerator, onPress) {
      if (globalKeys.taken.has(accelerator)) return 'taken'
      globalKeys.grabbed.set(accelerator, onPress)
      return { release: () => void globalKeys.grabbed.delete(accelerator) }
    },
  }

  const shown: MemoryDesktop['notifications']['shown'] = []
  return {
    visible: false,
    windows: host,
    web: () => Promise.reject(new Error('This desktop has no web views')),
    displays: createDisplays([{ id: 0, bounds: SCREEN, workArea: SCREEN, scaleFactor: 1, primary: true }]),
    dialogs,
    clipboard: {
      readText: async () => text,
      async writeText(value) {
        text = value
        image = undefined
      },
      readHtml: async () => '',
      readImage: async () => image,
      async writeImage(png, withIt = '') {
        text = withIt
        image = png
      },
    },
    notifications: {
      shown,
      supported: () => true,
      show: (notice, onClick = () => {}) => void shown.push({ ...notice, click: onClick }),
    },
    power: { on: power.on, emit: power.emit },
    screen,
    globalKeys,
    graphicsRenderer: async () => undefined,
    async close() {
      for (const window of [...windows]) window.destroy()
    },
  }
}

/** A real keychain with a key of its own that is forgotten with it. */
export const createMemoryKeychain = (): Keychain => createKeychain(Buffer.alloc(32, 'memory'))
