// The windowless browser of one partition. All its pages are tabs of one unseen window.

import { spawn } from 'node:child_process'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import { withDeadline } from '#shared/base'
import { socketTmpdir } from '#shared/platform'
import { findBrowser } from '../browser/browser-program.ts'
import { ENVIRONMENT, quietFlags, sandboxFlags } from '../browser/engine.ts'
import { type Helper, openHelper } from '../browser/helper.ts'
import { ORIGIN } from '../browser/origin.ts'
import { prepareProfile } from '../browser/preferences.ts'
import { freeDataFolder, killBrowser, noteBrowser } from '../browser/profile.ts'
import { connectDevTools, type DevTools, type Session } from '../protocol/devtools.ts'
import { createClipboard } from '../system/clipboard.ts'
import type { Clipboard } from '../types.ts'
import type { Identity, PageProtocol, PartitionRules } from '../web-types.ts'
import { whenAttached } from './attached.ts'
import { type DownloadingView, watchDownloads } from './downloads.ts'
import { startFilterProxy } from './filter-proxy.ts'
import { createFloodGuard } from './flood-guard.ts'
import { WEB_SCHEMES } from './navigation.ts'
import { createReach, directHosts, NO_REACH, type ReachControl } from './reach.ts'
import type { SiteSettings } from './site-settings.in-page.ts'
import { applySiteSettings, storedSettings } from './site-settings.ts'
import type { NetworkSettings, TabCommand, TabFacts } from './tab-extension.in-page.ts'
import { connectTabExtension, WORKER_FILE, writeTabExtension } from './tab-extension.ts'
import { createWorkers } from './workers.ts'

const START_MS = 60_000
const CLOSE_MS = 3000
/** Only the user's answer waits meanwhile; on a busy machine the page of settings takes long to come. */
const SETTINGS_MS = 30_000
/** A page's wish for a window and the window itself are reported apart, in either order. */
const WINDOW_MATCH_MS = 3000

const UNWANTED_FEATURES = [
  // With a new frame for each document, a dialog that opens while its page is being left could never be answered.
  'RenderDocument',
  // These two ask the browser's maker, whatever the user opens.
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
  // Names are looked up as the user's system does it, and at nobody else's server.
  'AsyncDns',
  'DnsOverHttpsUpgrade',
  // Two pages for the list under an address bar that nobody sees.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  // Payment requests, as `UNSEEN_CHOICES`; they have no switch of that kind.
  'WebPayments',
]

/** Keeps calls between browsers (WebRTC) from opening connections to local addresses. */
const WANTED_FEATURES = ['LocalNetworkAccessChecksWebRTC']

/** For these the browser asks the human in a window that nobody sees. Pages that miss them offer another way. */
const UNSEEN_CHOICES = [
  'FedCm',
  'WebAuth',
  'FileSystemAccessLocal',
  'WebUSB',
  'Serial',
  'WebHID',
  'WebBluetooth',
  'EyeDropperAPI',
  'DocumentPictureInPictureAPI',
]

const FLAGS = [
  ...quietFlags({ wanted: WANTED_FEATURES, unwanted: UNWANTED_FEATURES }),
  '--headless=new',
  '--no-startup-window',
  '--remote-debugging-pipe=cbor',
  '--enable-unsafe-extension-debugging',
  '--autoplay-policy=document-user-activation-required',
  '--disable-back-forward-cache',
  // The first one tells every site that a program uses its page. While one does, `automation` tells it.
  `--disable-blink-features=${['AutomationControlled', ...UNSEEN_CHOICES].join()}`,
  // A page that failed is loaded again only when its owner says so.
  '--disable-auto-reload',
  // The browser would ask its maker for the user's accounts there and for parts of itself. Nobody listens on this port.
  '--gaia-url=https://127.0.0.1:1',
  '--component-updater=url-source=https://127.0.0.1:1',
]

const USUAL_FLAGS = [
  // Without a window it restores no pages, only the logins that last until the browser ends. The user's tabs come back,
  // and he has closed none of them.
  '--restore-last-session',
  // The owner of a view decides what may open.
  '--disable-popup-blocking',
  // A server on this machine has a certificate that its developer has made himself.
  '--allow-insecure-localhost',
]
/** Nothing listens there, and no other program may. */
const NO_NETWORK = { port: 1, failureOf: () => 'ERR_BLOCKED_BY_CLIENT', close() {} }
const SEALED_FLAGS = [
  '--proxy-bypass-list=<-loopback>',
  '--host-resolver-rules=MAP * ~NOTFOUND',
  // Calls between browsers would go past the proxy.
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
]

const PREFERENCES = {
  devtools: { preferences: { currentDockState: '"undocked"' } },
  // Keeps the browser from starting other applications by itself, and from showing pages before any click.
  policy: { url_blocklist: ['*'], url_allowlist: WEB_SCHEMES.map((scheme) => `${scheme}:*`) },
  net: { network_prediction_options: 2 },
  // Refused at once: a page that asks for the screen would wait for ever for a choice that nobody can make.
  hardware: { screen_capture_enabled: false },
}

export type AttachedPage = Protocol.Target.AttachedToTargetEvent

export interface WebProcess {
  readonly devtools: DevTools
  readonly identity: Identity
  readonly scaleFactor: number
  /** The browser's own, which is not the system's. */
  readonly clipboard: Clipboard
  openPage(): Promise<AttachedPage>
  openDevTools(targetId: string): Promise<AttachedPage>
  /** One more connection to a page. Closing it changes nothing for the first one. */
  openProtocol(targetId: string): Promise<PageProtocol>
  closePage(targetId: string): void
  /** The page is about to open a window. `take` answers whether it was made a view; else it is closed. */
  expectWindow(openerId: string, take: (page: AttachedPage) => boolean): void
  /** Only the tab in front may go into full screen; it is never throttled, so a blank one stands there otherwise. */
  setFront(targetId: string, front: boolean): void
  tellTab(command: TabCommand): Promise<void>
  readonly reach: ReachControl
  failureOf(url: string): string | undefined
  isDownloading(): boolean
  /** A browser that takes longer is killed, and loses what its pages have stored last. */
  close(patienceMs?: number): Promise<void>
}

export interface ProcessDeps {
  folder: string
  /** No page gets a way to any network, and each a storage of its own that lives in memory. */
  sealed: boolean
  rules: PartitionRules
  /** Pixels of the picture for one of the page. */
  scaleFactor: number
  viewWith(frameId: string): DownloadingView | undefined
  onFacts(targetId: string, facts: TabFacts): void
  /** A worker that belongs to no page was refused a local address. */
  onLocalRefused(origin: string): void
  onPageGone(targetId: string): void
  /** A window that a page has opened is in front of the others for a moment. */
  onCovered(): void
  /** The browser has ended, whether it was asked to or not. */
  onExit(): void
}

export async function startWebProcess(deps: ProcessDeps): Promise<WebProcess> {
  const { folder, rules, sealed } = deps
  const program = findBrowser()
  const downloadFolder = join(folder, 'Downloading')
  await freeDataFolder(folder)
  const allowed = rules.localAccess?.() ?? []
  // First without any site: the engine has stored those of its last run.
  for (const sites of [[], allowed]) prepareProfile(folder, { ...PREFERENCES, ...storedSettings(sites) })
  const [extension, direct] = await Promise.all([
    writeTabExtension(join(folder, 'Tab Extension')),
    directHosts(rules),
    rm(downloadFolder, { recursive: true, force: true }),
  ])
  const filter = sealed ? NO_NETWORK : await startFilterProxy(rules)

  const own = [
    `--user-data-dir=${folder}`,
    `--proxy-server=socks5://127.0.0.1:${filter.port}`,
    `--force-device-scale-factor=${deps.scaleFactor}`,
    // The extension sets the same. Should it be missing, pages of public sites are still kept from local addresses.
    ...(sealed ? SEALED_FLAGS : [...USUAL_FLAGS, `--proxy-bypass-list=${direct.join(';')}`]),
  ]
  const child = spawn(program, [...FLAGS, ...sandboxFlags(), ...own], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // Without UTF-8 the browser calls every file with a Russian name "download".
    env: { ...process.env, ...ENVIRONMENT, LC_ALL: '', LC_CTYPE: 'C.UTF-8', TMPDIR: socketTmpdir() },
    detached: true,
  })
  if (child.pid) noteBrowser(folder, child.pid)
  /** What is told to a page or a browser that has gone meanwhile needs no answer. */
  const ignore = () => {}
  /** A page that floods us with messages is ended, and its owner hears of a crash. */
  const guardFlood = createFloodGuard((sessionId) => void devtools.session(sessionId).send('Page.crash').catch(ignore))
  const [toBrowser, fromBrowser] = [child.stdio[3] as Writable, child.stdio[4] as Readable]
  const devtools: DevTools = connectDevTools(toBrowser, fromBrowser, sealed ? guardFlood : ignore)
  const downloads = watchDownloads(devtools, downloadFolder, deps.viewWith)
  const ended = new Promise<void>((resolve) => child.once('exit', () => resolve()).once('error', () => resolve())).then(
    () => {
      filter.close()
      downloads.interrupt()
      deps.onExit()
    },
  )

  /** Pages that nobody has taken yet, and the windows that pages have announced. */
  const strays = new Map<string, AttachedPage>()
  const wishes = new Set<{ openerId: string; take(page: AttachedPage): boolean }>()
  const targets = new Map<string, string>()
  /** The browser contexts of sealed pages, by their targets. */
  const storages = new Map<string, string>()
  let creating = 0
  let blankId = ''
  let blank: Session | undefined
  let frontId = ''
  let identity: Identity | undefined
  let reach = NO_REACH
  const workers = createWorkers({
    devtools,
    canAllow: (url) => reach.canAllow(url),
    onLocalRefused: deps.onLocalRefused,
  })
  let workerCame = (_page: AttachedPage) => {}
  const worker = new Promise<AttachedPage>((resolve) => {
    workerCame = resolve
  })

  function closePage(targetId: string) {
    const browserContextId = storages.get(targetId)
    // Disposing of the context also ends a page that is in an endless loop.
    if (browserContextId) devtools.send('Target.disposeBrowserContext', { browserContextId }).catch(ignore)
    else devtools.send('Target.closeTarget', { targetId }).catch(ignore)
    storages.delete(targetId)
  }
  const restoreFront = () => void devtools.send('Target.activateTarget', { targetId: frontId || blankId }).catch(ignore)

  /** A refused window may load nothing, but has to run: an opener in the same process waits for that. */
  function refuse({ sessionId, targetInfo: { targetId } }: AttachedPage) {
    const session = devtools.session(sessionId)
    session.on('Fetch.requestPaused', async ({ requestId }) => {
      await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(ignore)
      closePage(targetId)
    })
    session.send('Fetch.enable', {}).catch(ignore)
    session.send('Runtime.runIfWaitingForDebugger').catch(ignore)
    setTimeout(closePage, WINDOW_MATCH_MS, targetId).unref()
  }

  function matchWindows() {
    for (const [targetId, page] of strays) {
      const { openerId } = page.targetInfo
      // A page without an opener may be one that we are creating.
      if (!openerId && creating > 0) continue
      const wish = [...wishes].find((each) => each.openerId === openerId) ?? [...wishes][0]
      if (!wish) continue
      wishes.delete(wish)
      strays.delete(targetId)
      if (!wish.take(page)) refuse(page)
      restoreFront()
    }
  }

  /** One more turn: on a busy machine the other half may lie there unread when the time is up. */
  const afterMatching = (action: () => void) => void setTimeout(() => setImmediate(action), WINDOW_MATCH_MS).unref()

  function refuseUnclaimed(page: AttachedPage) {
    if (creating > 0) afterMatching(() => refuseUnclaimed(page))
    else if (strays.delete(page.targetInfo.targetId)) refuse(page)
  }

  devtools.on('Target.attachedToTarget', (page) => {
    const { type, url, targetId } = page.targetInfo
    if (type === 'browser') return
    targets.set(page.sessionId, targetId)
    if (url.startsWith('chrome-extension://') && url.endsWith(WORKER_FILE)) workerCame(page)
    else if (type.endsWith('worker')) workers.prepare(page, identity)
    else {
      strays.set(targetId, page)
      if (creating === 0) deps.onCovered()
      matchWindows()
      afterMatching(() => refuseUnclaimed(page))
    }
  })
  devtools.on('Target.detachedFromTarget', ({ sessionId }) => {
    const targetId = targets.get(sessionId) ?? ''
    targets.delete(sessionId)
    workers.forget(sessionId)
    strays.delete(targetId)
    deps.onPageGone(targetId)
    if (storages.has(targetId)) closePage(targetId)
    devtools.drop(sessionId)
    if (targetId === frontId) frontId = ''
    restoreFront()
  })

  async function claim(create: () => Promise<{ targetId: string }>): Promise<AttachedPage> {
    creating++
    try {
      const { targetId } = await create()
      // Pages attach by themselves before the answer comes; developer tools do not.
      if (!strays.has(targetId)) await devtools.send('Target.attachToTarget', { targetId, flatten: true })
      const page = strays.get(targetId)
      if (!page) throw new Error('the page is gone')
      strays.delete(targetId)
      return page
    } finally {
      creating--
      matchWindows()
    }
  }
  const openPage = (background: boolean) =>
    claim(() => devtools.send('Target.createTarget', { url: 'about:blank', background }))

  async function openSealedPage() {
    const { browserContextId } = await devtools.send('Target.createBrowserContext', { disposeOnDetach: true })
    await Promise.all([
      // With an empty list all of them are refused.
      devtools.send('Browser.grantPermissions', { browserContextId, permissions: [] }),
      devtools.send('Browser.setDownloadBehavior', { browserContextId, behavior: 'deny' }),
    ])
    // A sealed page has a window of its own and is in front there: only minimised it rests until it is shown. A hidden
    // page would cost less, but is not held to the rule for calls between browsers.
    const look = { newWindow: true, windowState: 'minimized' } as const
    const page = await claim(() =>
      devtools.send('Target.createTarget', { url: 'about:blank', browserContextId, ...look }),
    )
    storages.set(page.targetInfo.targetId, browserContextId)
    return page
  }

  /** What is attached through it raises no events above, where every page that comes is a new one. */
  let observer: Promise<Session> | undefined
  async function openObserver() {
    const session = devtools.session((await devtools.send('Target.attachToBrowserTarget')).sessionId)
    session.on('Target.detachedFromTarget', ({ sessionId }) => devtools.drop(sessionId))
    return session
  }

  async function openProtocol(targetId: string): Promise<PageProtocol> {
    observer ??= openObserver()
    const browser = await observer
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
    const session = devtools.session(sessionId)
    return {
      ...session,
      send: (...command) => whenAttached(() => session.send(...command)),
      child: devtools.session,
      dropChild: devtools.drop,
      close: () => void browser.send('Target.detachFromTarget', { sessionId }).catch(ignore),
    }
  }

  let helper: Promise<Helper> | undefined
  const forgetHelper = () => {
    helper = undefined
  }
  async function openHiddenPage() {
    const { sessionId, targetInfo } = await claim(() =>
      devtools.send('Target.createTarget', { url: 'about:blank', hidden: true }),
    )
    // No site has this origin: it is never looked up.
    await devtools.send('Browser.grantPermissions', {
      origin: ORIGIN,
      permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
    })
    return { targetId: targetInfo.targetId, session: devtools.session(sessionId) }
  }
  const clipboard = createClipboard(
    () => {
      helper ??= openHelper({ devtools, openHelper: openHiddenPage }, forgetHelper)
      helper.catch(forgetHelper)
      return helper
    },
    async () => false,
  )

  async function changeSites(sites: readonly SiteSettings[]) {
    const { sessionId, targetInfo } = await openPage(true)
    const applied = applySiteSettings(devtools.session(sessionId), sites)
    const refuseLate = () => Promise.reject(new Error('страница настроек не отвечает'))
    await withDeadline(applied, SETTINGS_MS, refuseLate).finally(() => closePage(targetInfo.targetId))
  }

  async function close(patienceMs = CLOSE_MS) {
    devtools.send('Browser.close').catch(ignore)
    await withDeadline(ended, patienceMs, () => child.pid && killBrowser(child.pid))
    await ended
  }

  async function prepare(): Promise<WebProcess> {
    const { userAgent, product } = await devtools.send('Browser.getVersion')
    identity = rules.identity({
      userAgent: userAgent.replace('HeadlessChrome', 'Chrome'),
      version: product.replace(/^.*\//, ''),
    })
    const filters = ['page', 'service_worker', 'shared_worker'].map((type) => ({ type }))
    await devtools.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: filters,
    })
    /** Any event of a tab starts a dead extension again. */
    const wake = () => void blank?.send('Page.reload').catch(ignore)
    const loadTabs = () =>
      devtools
        .send('Extensions.loadUnpacked', { path: extension })
        .then(() => worker)
        .then(({ sessionId }) => connectTabExtension({ devtools, sessionId, onFacts: deps.onFacts, wake }))
    // The extension could not see the storages of sealed pages.
    const tabs = sealed ? Promise.resolve(ignore) : loadTabs()
    const apply = async (network: NetworkSettings) =>
      void (await Promise.all([(await tabs)({ network }), workers.setRules(network.rules)]))
    if (!sealed) reach = createReach({ rules, filterPort: filter.port, devtools, apply, allowed, changeSites })
    const [{ sessionId, targetInfo }] = await Promise.all([
      openPage(false),
      downloads.started,
      // Pages work without it, but have no title, icon and zoom.
      reach.applyRules().catch((error) => console.error('[desktop] расширение вкладок не загрузилось:', error.message)),
    ])
    blankId = targetInfo.targetId
    blank = devtools.session(sessionId)
    await blank.send('Runtime.runIfWaitingForDebugger')

    return {
      devtools,
      identity,
      scaleFactor: deps.scaleFactor,
      clipboard,
      closePage,
      close,
      failureOf: filter.failureOf,
      isDownloading: downloads.isBusy,
      openPage: () => (sealed ? openSealedPage() : openPage(true)),
      openProtocol,
      openDevTools: (targetId) => claim(() => devtools.send('Target.openDevTools', { targetId })),
      tellTab: async (command) => (await tabs)(command),
      reach,
      expectWindow(openerId, take) {
        const wish = { openerId, take }
        wishes.add(wish)
        matchWindows()
        afterMatching(() => wishes.delete(wish))
      },
      setFront(targetId, front) {
        if (front === (frontId === targetId)) return
        frontId = front ? targetId : ''
        restoreFront()
      },
    }
  }

  const died = ended.then(() => Promise.reject(new Error(`${program} сразу завершился.`)))
  died.catch(ignore)
  try {
    return await withDeadline(Promise.race([prepare(), died]), START_MS, () => {
      throw new Error('Браузер не запустился вовремя.')
    })
  } catch (error) {
    await close()
    throw error
  }
}
