import { vi } from 'vitest'
import {
  createMemoryDesktop,
  createMemoryKeychain,
  type Desktop,
  type MemoryWindow,
  type Partition,
  type ViewHandlers,
  type WebHost,
  type WebSurface,
  type WebSurfaceEvents,
  type WebView,
  type WebViewEvents,
} from '#desktop'
import { createEvents } from '#shared/base'
import { harden } from './hardening.ts'
import { AUTOFILL_WORLD } from './logins/autofill.ts'
import { loadCredentials } from './logins/credentials.ts'
import type { AutofillMessage } from './logins/messages.ts'
import { createTabManager, type ManagerDeps } from './manager.ts'
import { loadProfiles } from './profiles.ts'

/** A view without a page: the test raises its events. */
function fakeView(partition: string, handlers: ViewHandlers) {
  const events = createEvents<WebViewEvents>('view')
  const surfaceEvents = createEvents<WebSurfaceEvents>('surface')
  const state = { url: '', closed: false, audible: false, zoom: 1, windowId: 0, visible: true }
  const surface = {
    on: surfaceEvents.on,
    mount: ({ id }) => void Object.assign(state, { windowId: id }),
    unmount: () => void Object.assign(state, { windowId: 0 }),
    setVisible: (visible) => void Object.assign(state, { visible }),
    setBounds: vi.fn(),
    emulate: vi.fn(),
    focus: vi.fn(),
    blur: vi.fn(),
    capture: vi.fn(),
    captureSharp: vi.fn(),
    find: vi.fn(),
    stopFind: vi.fn(),
    edit: vi.fn(),
    keepCopies: vi.fn(),
    takeFileChoices: () => () => {},
    copyImage: vi.fn(async () => {}),
    inspect: vi.fn(),
    showMenu: vi.fn<WebSurface['showMenu']>(async () => undefined),
  } satisfies WebSurface

  function end(by: WebViewEvents['closed'][0]) {
    if (state.closed) return
    state.closed = true
    events.emit('closed', by)
  }
  const view = {
    surface,
    on: events.on,
    load: vi.fn((url: string) => void Object.assign(state, { url })),
    runFirst: vi.fn(),
    post: vi.fn(),
    close: () => end('owner'),
    asksToStay: vi.fn(async () => false),
    url: () => state.url,
    isClosed: () => state.closed,
    isAudible: () => state.audible,
    waitsWith: vi.fn<WebView['waitsWith']>(() => false),
    zoom: () => state.zoom,
    setZoom(zoom) {
      state.zoom = zoom
      events.emit('zoom', zoom)
    },
    canGoBack: () => false,
    canGoForward: () => false,
    isPosted: vi.fn<() => boolean>(() => false),
    isLeaving: () => false,
    reload: vi.fn(),
    stop: vi.fn(),
    goBack: vi.fn(),
    goForward: vi.fn(),
    setMuted: vi.fn(),
    keepAwake: vi.fn(),
    exitFullscreen: vi.fn(),
    mainFrame: vi.fn(),
    innerFrames: vi.fn<WebView['innerFrames']>(() => []),
    fetch: vi.fn(),
    printToPdf: vi.fn(),
    openProtocol: vi.fn(),
    openDevTools: vi.fn(),
  } satisfies WebView
  return { ...view, partition, handlers, state, end, emit: events.emit, human: surfaceEvents.emit }
}

export type FakeView = ReturnType<typeof fakeView>

/** Web views without pages, which `desktop` shows. */
export function createTestWeb(desktop: Pick<Desktop, 'windows'>) {
  const views: FakeView[] = []
  const erased: string[] = []
  const makeView = (partition: string, handlers: ViewHandlers) => views[views.push(fakeView(partition, handlers)) - 1]!
  const web: WebHost = {
    partition: (name): Partition => ({
      createView: (handlers) => makeView(name, handlers),
      applyRules: vi.fn(async () => {}),
      clearCaches: async () => {},
      trimCaches: async () => {},
      erase: async () => void erased.push(name),
    }),
    applyRules: vi.fn(async () => {}),
    sealedView() {
      throw new Error('Browser panes show no pages of extensions')
    },
    openWindow: (_view, options) => desktop.windows.create({ ...options, backgroundColor: '' }),
    stored: async () => [],
    close: async () => {},
  }
  return { web, views, erased, makeView }
}

/** The human signs in on a page, and the site leads him on. */
export function signIn(view: FakeView, site: string) {
  const login = { type: 'captured', kind: 'login', username: 'anna', password: 'Secr3t' } satisfies AutofillMessage
  view.emit('message', AUTOFILL_WORLD, JSON.stringify(login), { isMain: true, origin: site, evaluate: vi.fn() })
  view.emit('loadStart')
  view.state.url = `${site}/home`
  view.emit('navigated', { sameDocument: false })
  view.emit('loadStop')
}

/** The tab manager on a desktop without a screen. `folder` takes its files and downloads. */
export async function createTestBrowser(folder: string, deps?: Partial<ManagerDeps>) {
  const desktop = createMemoryDesktop()
  const { web, ...made } = createTestWeb(desktop)
  const system = { openAddress: vi.fn(), openPath: vi.fn() }
  const manager = createTabManager({
    web,
    system,
    rules: harden(() => [], []),
    profiles: await loadProfiles(`${folder}/browser-profiles.json`),
    credentials: await loadCredentials(`${folder}/browser-credentials.json`, createMemoryKeychain()),
    offersToSave: () => true,
    dialogs: desktop.dialogs,
    clipboard: desktop.clipboard,
    searchTemplate: () => 'https://search.example/?q=%s',
    homepage: () => 'https://home.example/',
    downloadsAllowed: () => true,
    downloadsFolder: async () => folder,
    hotkeysOf: () => undefined,
    worksUnseen: () => true,
    agentPaneAlive: () => true,
    callHuman: () => () => {},
    announcePick: vi.fn(),
    ...deps,
  })

  /** A focused window that shows the pane. */
  function show(paneId: string, ...urls: string[]) {
    const window = desktop.windows.create({ title: '', width: 800, height: 600, backgroundColor: '' }) as MemoryWindow
    window.show()
    window.focus()
    const send = vi.spyOn(window.page, 'send')
    manager.attach(window.page, paneId, { tabs: urls.map((url) => ({ url })), activeIndex: 0 })
    const sent = (channel: string) => send.mock.calls.filter(([name]) => name === channel).map(([, payload]) => payload)
    return { window, sent, pane: manager.paneOf(paneId)! }
  }

  return { desktop, web, ...made, manager, system, show }
}
